// A text that several people write in at once. Each change travels with the text that its writer had, so that it can be
// made to what the others have made of it since: nobody's words replace anybody else's.

import type { TextRun } from './scene.ts';

/** `text` stands where [start, end) stood. Both count UTF-16 units. */
type Hunk = { readonly start: number; readonly end: number; readonly text: string };

/** What all changes of one list share while they are carried out. */
export type Work = {
  /**
   * How much comparing texts may take, in steps: those that repeat themselves would else keep everybody waiting. Without
   * any left, texts that differ count as rewritten.
   */
  left: number;
  /** The list may have been carried out before, and its answer lost: words of it that are there already are its own. */
  readonly isAgain: boolean;
};
export const begunWork = (isAgain = false): Work => ({ left: 8_000_000, isAgain });

/**
 * What made `mine` of what I `had`, done to `theirs`. Where both rewrote the same words, both versions stay. `own` is what
 * I have written of `had` since I last saw what others write.
 */
export function mergeText(
  had: string,
  mine: string,
  theirs: string,
  isUndo: boolean,
  own?: Stretch,
  work = begunWork(),
): string {
  if (had === theirs) return mine;
  if (had === mine) return theirs;
  if (work.isAgain && mine === theirs) return mine;
  const onward = own && !isUndo ? writtenOn(had, mine, theirs, own, work) : undefined;
  if (onward !== undefined) return onward;
  const ours = hunks(had, mine, words, work);
  // Two can correct the same mistake. What both say counts for each of them.
  if (mine === theirs && (isUndo || !ours.every((hunk) => isNewWords(had, hunk)))) return mine;
  const others = hunks(had, theirs, words, work);
  let merged = '';
  let at = 0;
  let isMixed = false;
  const add = (text: string, isOfBoth: boolean): void => {
    // What stood around words may have gone.
    merged = isMixed || isOfBoth ? sideBySide(merged, text) : merged + text;
    isMixed = isOfBoth || (isMixed && !text);
  };
  for (const { start, end } of places([...ours, ...others])) {
    const inside = (hunk: Hunk): boolean => hunk.start >= start && hunk.end <= end && isAt(hunk, start, end);
    const [own, other] = [ours.filter(inside), others.filter(inside)];
    add(had.slice(at, start), false);
    add(both(had, { start, end }, own, other, isUndo, work.isAgain), own.length > 0 && other.length > 0);
    at = end;
  }
  add(had.slice(at), false);
  return merged;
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
function writtenOn(had: string, mine: string, theirs: string, [start, end]: Stretch, work: Work): string | undefined {
  const [before, words, after] = [had.slice(0, start), had.slice(start, end).trimEnd(), had.slice(end)];
  const within = (text: string): string | undefined =>
    text.startsWith(before) && text.slice(start).endsWith(after)
      ? text.slice(start, text.length - after.length)
      : undefined;
  const [next, all] = [within(mine), within(theirs)];
  if (!words || next === undefined || all === undefined) return undefined;
  // As long as it may take to find them.
  work.left -= words.length * all.length;
  if (work.left < 0) return undefined;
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

type Place = { readonly start: number; readonly end: number };

/** What stands in a place that one of us has changed, or both. */
function both(text: string, place: Place, ours: Hunk[], others: Hunk[], isUndo: boolean, isAgain: boolean): string {
  const own = replaced(text, ours, place);
  const other = replaced(text, others, place);
  if (!others.length) return own;
  if (!ours.length || (isAgain && other.includes(own))) return other;
  // What is typed stays with the letter before it. Both may have begun with the same blank: it counts once, and would be
  // missing between them.
  if (place.start === place.end) return isUndo ? own + other : sideBySide(own, other);
  // Words that were put among others stay when those go.
  if (ours.every(isRemoval) && others.every(isInsertion)) return others.map((hunk) => hunk.text).join('');
  if (others.every(isRemoval) && ours.every(isInsertion)) return ours.map((hunk) => hunk.text).join('');
  // An undo takes nothing from what somebody else has rewritten.
  if (isUndo || other === own || other.startsWith(`${own} `) || other.endsWith(` ${own}`)) return other;
  return goneOn(text.slice(place.start, place.end), own, other) ?? sideBySide(own, other);
}

/** Two who go on behind the same word: it stands there once, and a full stop of the one ends what the other says. */
function goneOn(word: string, own: string, other: string): string | undefined {
  if (!own.startsWith(word) || !other.startsWith(word)) return undefined;
  const added = [own, other].map((text) => text.slice(word.length));
  const isSign = (text: string): boolean => !/[\p{L}\p{N}]/u.test(text);
  const isOfWord = (text: string): boolean => /^[\p{L}\p{N}]/u.test(text);
  // Letters of both would make one word of two.
  if (added.every(isOfWord)) return undefined;
  const [first, last] = isOfWord(added[1]!) || isSign(added[0]!) ? [added[1]!, added[0]!] : [added[0]!, added[1]!];
  return word + (isSign(last) && first.endsWith(last) ? first : first + last);
}

/** With a blank between them, where words need one. */
const sideBySide = (one: string, next: string): string =>
  one + (!one || !next || words.border.test(one.at(-1)!) || words.border.test(next[0]!) ? '' : ' ') + next;

const isRemoval = ({ text }: Hunk): boolean => !text.length;
const isInsertion = ({ start, end }: Hunk): boolean => start === end;

/** Rather than letters that were missing in a word, or a full stop. */
const isNewWords = (text: string, hunk: Hunk): boolean =>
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

function replaced(text: string, changes: readonly Hunk[], { start, end }: Place): string {
  let result = '';
  let at = start;
  for (const hunk of changes) {
    result += text.slice(at, hunk.start) + hunk.text;
    at = hunk.end;
  }
  return result + text.slice(at, end);
}

/** What counts as one thing when texts are compared. `border` tells units that never stand within one. */
type Parts = { readonly each: RegExp; readonly border: RegExp };

/** Japanese, Chinese, Thai and others put no blanks between words. */
const unspaced = ['Han', 'Hira', 'Kana', 'Thai', 'Laoo', 'Khmr', 'Mymr', 'Tibt']
  .map((name) => `\\p{scx=${name}}`)
  .join('');
/** Half a word, a price or a date of one writer with half of another's says what nobody has written. */
const words: Parts = {
  each: new RegExp(`[\\s${unspaced}]|[^\\s${unspaced}]+`, 'gu'),
  border: new RegExp(`[\\s${unspaced}]`, 'u'),
};
/** Half an emoji is none. */
const letters: Parts = { each: /./gsu, border: /[^\ud800-\udfff]/ };

/** For each letter. */
const stepsToSplit = 10;

/** What makes one text of another, in order: as little as possible. */
function hunks(from: string, to: string, parts: Parts, work: Work): Hunk[] {
  const isWithin = (at: number): boolean => at < from.length && !parts.border.test(from[at]!);
  let start = 0;
  while (start < from.length && start < to.length && from[start] === to[start]) start++;
  while (start > 0 && isWithin(start - 1)) start--;
  let [end, last] = [from.length, to.length];
  while (end > start && last > start && from[end - 1] === to[last - 1]) [end, last] = [end - 1, last - 1];
  while (isWithin(end)) [end, last] = [end + 1, last + 1];
  const [was, is] = [from.slice(start, end), to.slice(start, last)];
  work.left -= stepsToSplit * (was.length + is.length);
  if (work.left < 0) return [{ start, end, text: is }];
  const [old, now] = [was, is].map((text) => text.match(parts.each) ?? []);
  const found: Hunk[] = [];
  let [x, y, at, stayed] = [0, 0, start, ''];
  for (const stretch of [...kept(old!, now!, work), { x: old!.length, y: now!.length, length: 0 }]) {
    const [gone, text] = [old!.slice(x, stretch.x).join(''), now!.slice(y, stretch.y).join('')];
    [x, y] = [stretch.x + stretch.length, stretch.y + stretch.length];
    if (gone || text) {
      const next = { start: at, end: at + gone.length, text };
      // Who has changed one word after the other has written something new.
      const before = parts === words && !stayed.trim() ? found.pop() : undefined;
      found.push(before ? { ...next, start: before.start, text: before.text + stayed + text } : next);
    }
    stayed = old!.slice(stretch.x, x).join('');
    at += gone.length + stayed.length;
  }
  return found;
}

/** Words or letters that stay, by where they begin in both texts. */
type Kept = { readonly x: number; readonly y: number; readonly length: number };

/** Texts that differ in more places count as rewritten. */
const mostDifferences = 1000;

/** The shortest way from one text to the other (Myers 1986). */
function kept(from: readonly string[], to: readonly string[], work: Work): Kept[] {
  if (!from.length || !to.length) return [];
  const reached: Int32Array[] = [];
  // By how much further the way has come in one text than in the other.
  const middle = mostDifferences + 1;
  const furthest = new Int32Array(2 * middle + 1);
  for (let steps = 0; steps <= mostDifferences; steps++) {
    reached.push(furthest.slice(middle - steps - 1, middle + steps + 2));
    for (let k = -steps; k <= steps; k += 2) {
      const first = comesDown(furthest, middle + k, k, steps)
        ? furthest[middle + k + 1]!
        : furthest[middle + k - 1]! + 1;
      let x = first;
      while (x < from.length && x - k < to.length && from[x] === to[x - k]) x++;
      furthest[middle + k] = x;
      if (x >= from.length && x - k >= to.length) return wayBack(reached, from.length, to.length);
      work.left -= x - first + 1;
      if (work.left < 0) return [];
    }
  }
  return [];
}

/** `at` is the place of `k`. */
const comesDown = (furthest: Int32Array, at: number, k: number, steps: number): boolean =>
  k === -steps || (k !== steps && furthest[at - 1]! < furthest[at + 1]!);

function wayBack(reached: readonly Int32Array[], x: number, y: number): Kept[] {
  const found: Kept[] = [];
  for (let steps = reached.length - 1; steps >= 0; steps--) {
    const furthest = reached[steps]!;
    const k = x - y;
    const at = steps + 1 + k;
    const next = comesDown(furthest, at, k, steps) ? 1 : -1;
    const [lastX, lastY] = steps ? [furthest[at + next]!, furthest[at + next]! - k - next] : [0, 0];
    const length = Math.min(x - lastX, y - lastY);
    if (length) found.push({ x: x - length, y: y - length, length });
    [x, y] = [lastX, lastY];
  }
  return found.reverse();
}

/** The styles of a text after it has become another one. */
export function runsAfter(runs: readonly TextRun[], before: string, after: string, work = begunWork()): TextRun[] {
  return hunks(before, after, letters, work)
    .toReversed()
    .reduce<TextRun[]>(
      (styled, { start, end, text: { length } }) => {
        const moved = (at: number): number => (at >= end ? at + length - (end - start) : Math.min(at, start));
        return styled.flatMap((run) => {
          const next = { ...run, start: moved(run.start), end: run.end > start ? moved(run.end) : run.end };
          return next.end > next.start ? next : [];
        });
      },
      [...runs],
    );
}
