// A text that several people write in at once. Each change travels with the text that its writer had, so that it can be
// made to what the others have made of it since: nobody's words replace anybody else's.

import type { TextRun } from './scene.ts';

/** `text` stands where [start, end) stood. */
type Hunk = { readonly start: number; readonly end: number; readonly text: string };

/**
 * What made `mine` of what I `had`, done to `theirs`. Where both rewrote the same words, both versions stay. `own` is what
 * I have written of `had` since I last saw what others write.
 */
export function mergeText(had: string, mine: string, theirs: string, isUndo: boolean, own?: Stretch): string {
  if (had === theirs) return mine;
  if (had === mine) return theirs;
  const onward = own && !isUndo ? writtenOn(had, mine, theirs, own) : undefined;
  if (onward !== undefined) return onward;
  const before = [...had];
  const ours = hunks(before, [...mine]);
  // Two can correct the same mistake. What both say counts for each of them.
  if (mine === theirs && (isUndo || !ours.every((hunk) => isNewWords(before, hunk)))) return mine;
  const others = hunks(before, [...theirs]);
  let merged = '';
  let at = 0;
  for (const { start, end } of places([...ours, ...others])) {
    const inside = (hunk: Hunk): boolean => hunk.start >= start && hunk.end <= end && isAt(hunk, start, end);
    merged += part(before, at, start);
    merged += both(before, { start, end }, ours.filter(inside), others.filter(inside), isUndo);
    at = end;
  }
  return merged + part(before, at);
}

/** Part of a text, in UTF-16 units. */
export type Stretch = readonly [start: number, end: number];

/** What has been put into a text, or has taken the place of something. */
export function newIn(before: string, after: string): Stretch {
  let [start, end] = [0, after.length];
  while (start < before.length && before[start] === after[start]) start++;
  while (
    end > start &&
    before.length - after.length + end > start &&
    before.at(end - after.length - 1) === after[end - 1]
  )
    end--;
  return [start, end];
}

/** More of them are a text that repeats itself. */
const mostPlaces = 100;

/**
 * Goes on with my own words where they stand in `theirs`, although others may have begun alike at the same place. Nothing
 * if more has changed than what is written there.
 */
function writtenOn(had: string, mine: string, theirs: string, [start, end]: Stretch): string | undefined {
  const [before, words, after] = [had.slice(0, start), had.slice(start, end).trimEnd(), had.slice(end)];
  const within = (text: string): string | undefined =>
    text.startsWith(before) && text.slice(start).endsWith(after)
      ? text.slice(start, text.length - after.length)
      : undefined;
  const [next, all] = [within(mine), within(theirs)];
  if (!words || next === undefined || all === undefined) return undefined;
  const found: { at: number; rest: string }[] = [];
  for (let at = all.indexOf(words); at >= 0 && found.length < mostPlaces; at = all.indexOf(words, at + 1))
    found.push({ at, rest: all.slice(at + words.length) });
  // Nobody has gone on with mine, so a blank follows, and then nothing or the same words of somebody else.
  const ends = found.filter(({ rest }) => !/^\S/.test(rest));
  const isMine = ({ rest }: { rest: string }): boolean =>
    !rest.trim() || rest.trimStart().startsWith(words.trimStart());
  const place = ends.find(isMine) ?? ends.at(-1) ?? found.at(-1);
  if (!place) return undefined;
  // One blank is enough between my words and another's.
  const rest = place.rest.replace(/^ +/, '');
  const gap = rest && rest !== place.rest && !/\s$/.test(next) ? ' ' : '';
  return before + all.slice(0, place.at) + next + gap + rest + after;
}

/** Letters are whole characters here: half an emoji is none. */
type Letters = readonly string[];
const part = (letters: Letters, start: number, end?: number): string => letters.slice(start, end).join('');

type Place = { readonly start: number; readonly end: number };

/** What stands in a place that one of us has changed, or both. */
function both(text: Letters, place: Place, ours: Hunk[], others: Hunk[], isUndo: boolean): string {
  const [own, other] = [ours, others].map((changes) => replaced(text, changes, place));
  if (!others.length) return own!;
  if (!ours.length) return other!;
  // What is typed stays with the letter before it. Both may have begun with the same blank: it counts once, and would be
  // missing between them.
  if (place.start === place.end) return own! + (isUndo || /\s$/.test(own!) || /^\s/.test(other!) ? '' : ' ') + other!;
  // Words that were put among others stay when those go.
  if (ours.every(isRemoval) && others.every(isInsertion)) return others.map((hunk) => hunk.text).join('');
  if (others.every(isRemoval) && ours.every(isInsertion)) return ours.map((hunk) => hunk.text).join('');
  // An undo takes nothing from what somebody else has rewritten.
  return isUndo || own === other ? other! : own! + other!;
}

const isRemoval = ({ text }: Hunk): boolean => !text.length;
const isInsertion = ({ start, end }: Hunk): boolean => start === end;

/** Rather than letters that were missing in a word, or a full stop. */
const isNewWords = (text: Letters, hunk: Hunk): boolean =>
  isInsertion(hunk) && /\p{L}/u.test(hunk.text) && !/^\p{L}{2}/u.test((text[hunk.start - 1] ?? ' ') + hunk.text);

/** What is put in right before or behind rewritten words isn't part of them. */
const isAt = (hunk: Hunk, start: number, end: number): boolean =>
  start === end || hunk.end > hunk.start || (hunk.start > start && hunk.start < end);

/** The stretches that were changed. Those that overlap are one. */
function places(all: readonly Hunk[]): Place[] {
  const found: { start: number; end: number }[] = [];
  for (const { start, end } of all.toSorted((a, b) => a.start - b.start || a.end - b.end)) {
    const last = found.at(-1);
    if (last && (start < last.end || (start === end && start === last.start && end === last.end)))
      last.end = Math.max(last.end, end);
    else found.push({ start, end });
  }
  return found;
}

function replaced(text: Letters, changes: readonly Hunk[], { start, end }: Place): string {
  let result = '';
  let at = start;
  for (const hunk of changes) {
    result += part(text, at, hunk.start) + hunk.text;
    at = hunk.end;
  }
  return result + part(text, at, end);
}

/** Texts that differ in more letters count as rewritten. */
const mostSteps = 1000;

/** What makes one text of another, in order: as little as possible. */
function hunks(from: Letters, to: Letters): Hunk[] {
  let start = 0;
  while (start < from.length && start < to.length && from[start] === to[start]) start++;
  let [end, last] = [from.length, to.length];
  while (end > start && last > start && from[end - 1] === to[last - 1]) [end, last] = [end - 1, last - 1];
  const stays = start < end && start < last ? kept(from.slice(start, end), to.slice(start, last)) : [];
  const found: Hunk[] = [];
  let [x, y] = [start, start];
  for (const stretch of [...stays, { x: end - start, y: last - start, length: 0 }]) {
    const [nextX, nextY] = [stretch.x + start, stretch.y + start];
    if (nextX > x || nextY > y) found.push({ start: x, end: nextX, text: part(to, y, nextY) });
    [x, y] = [nextX + stretch.length, nextY + stretch.length];
  }
  return found;
}

/** Letters that stay, by where they begin in both texts. */
type Kept = { readonly x: number; readonly y: number; readonly length: number };

/** The shortest way from one text to the other (Myers 1986). */
function kept(from: Letters, to: Letters): Kept[] {
  const reached: Map<number, number>[] = [];
  let furthest = new Map([[1, 0]]);
  for (let steps = 0; steps <= mostSteps; steps++) {
    reached.push(furthest);
    furthest = new Map(furthest);
    for (let k = -steps; k <= steps; k += 2) {
      let x = comesDown(furthest, k, steps) ? furthest.get(k + 1)! : furthest.get(k - 1)! + 1;
      while (x < from.length && x - k < to.length && from[x] === to[x - k]) x++;
      furthest.set(k, x);
      if (x >= from.length && x - k >= to.length) return wayBack(reached, from.length, to.length);
    }
  }
  return [];
}

const comesDown = (furthest: ReadonlyMap<number, number>, k: number, steps: number): boolean =>
  k === -steps || (k !== steps && furthest.get(k - 1)! < furthest.get(k + 1)!);

function wayBack(reached: readonly Map<number, number>[], x: number, y: number): Kept[] {
  const found: Kept[] = [];
  for (let steps = reached.length - 1; steps >= 0; steps--) {
    const furthest = reached[steps]!;
    const k = x - y;
    const from = comesDown(furthest, k, steps) ? k + 1 : k - 1;
    const [lastX, lastY] = steps ? [furthest.get(from)!, furthest.get(from)! - from] : [0, 0];
    const length = Math.min(x - lastX, y - lastY);
    if (length) found.push({ x: x - length, y: y - length, length });
    [x, y] = [lastX, lastY];
  }
  return found.reverse();
}

/** The styles of a text after it has become another one. */
export function runsAfter(runs: readonly TextRun[], before: string, after: string): TextRun[] {
  const changes = hunks([...before], [...after]);
  // Runs count UTF-16 units.
  const letters = [...before];
  const units = (at: number): number => part(letters, 0, at).length;
  return changes.toReversed().reduce<TextRun[]>(
    (styled, { start: first, end: last, text }) => {
      const [start, end, length] = [units(first), units(last), text.length];
      const moved = (at: number): number => (at >= end ? at + length - (end - start) : Math.min(at, start));
      return styled.flatMap((run) => {
        const next = { ...run, start: moved(run.start), end: run.end > start ? moved(run.end) : run.end };
        return next.end > next.start ? next : [];
      });
    },
    [...runs],
  );
}
