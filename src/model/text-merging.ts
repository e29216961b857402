// A text that several people write in at once. Each change travels with the text that its writer had, so that it can be
// made to what the others have made of it since: nobody's words replace anybody else's.

import type { TextRun } from './scene.ts';

/** `text` stands where [start, end) stood. */
type Hunk = { readonly start: number; readonly end: number; readonly text: readonly string[] };

/** What made `mine` of what I `had`, done to `theirs`. Where both rewrote the same words, both versions stay. */
export function mergeText(had: string, mine: string, theirs: string, isUndo: boolean): string {
  if (had === theirs || mine === theirs) return mine;
  if (had === mine) return theirs;
  const before = [...had];
  const [ours, others] = [hunks(before, [...mine]), hunks(before, [...theirs])];
  const merged: string[] = [];
  let at = 0;
  for (const { start, end } of places([...ours, ...others])) {
    const inside = (hunk: Hunk): boolean => hunk.start >= start && hunk.end <= end && isAt(hunk, start, end);
    merged.push(...before.slice(at, start));
    merged.push(...both(before, { start, end }, ours.filter(inside), others.filter(inside), isUndo));
    at = end;
  }
  return [...merged, ...before.slice(at)].join('');
}

type Place = { readonly start: number; readonly end: number };

/** What stands in a place that one of us has changed, or both. */
function both(text: readonly string[], place: Place, ours: Hunk[], others: Hunk[], isUndo: boolean): string[] {
  const [own, other] = [ours, others].map((changes) => replaced(text, changes, place));
  if (!others.length) return own!;
  if (!ours.length) return other!;
  // What is typed stays with the letter before it.
  if (place.start === place.end) return [...own!, ...other!];
  // Words that were put among others stay when those go.
  if (ours.every(isRemoval) && others.every(isInsertion)) return others.flatMap((hunk) => hunk.text);
  if (others.every(isRemoval) && ours.every(isInsertion)) return ours.flatMap((hunk) => hunk.text);
  // An undo takes nothing from what somebody else has rewritten.
  return isUndo || own!.join('') === other!.join('') ? other! : [...own!, ...other!];
}

const isRemoval = ({ text }: Hunk): boolean => !text.length;
const isInsertion = ({ start, end }: Hunk): boolean => start === end;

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

function replaced(text: readonly string[], changes: readonly Hunk[], { start, end }: Place): string[] {
  const result: string[] = [];
  let at = start;
  for (const hunk of changes) {
    result.push(...text.slice(at, hunk.start), ...hunk.text);
    at = hunk.end;
  }
  return [...result, ...text.slice(at, end)];
}

/** Texts that differ in more letters count as rewritten. */
const mostSteps = 400;

/** What makes one text of another, in order: as little as possible. */
function hunks(from: readonly string[], to: readonly string[]): Hunk[] {
  let start = 0;
  while (start < from.length && start < to.length && from[start] === to[start]) start++;
  let [end, last] = [from.length, to.length];
  while (end > start && last > start && from[end - 1] === to[last - 1]) [end, last] = [end - 1, last - 1];
  if (end === start && last === start) return [];
  const pairs = start < end && start < last ? kept(from.slice(start, end), to.slice(start, last)) : [];
  const found: Hunk[] = [];
  let [x, y] = [start, start];
  for (const [i, j] of [...pairs.map(([i, j]) => [i + start, j + start] as const), [end, last] as const]) {
    if (i > x || j > y) found.push({ start: x, end: i, text: to.slice(y, j) });
    [x, y] = [i + 1, j + 1];
  }
  return found;
}

/** The places of the letters that stay, in both texts: the shortest way from one to the other (Myers 1986). */
function kept(from: readonly string[], to: readonly string[]): (readonly [number, number])[] {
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

function wayBack(reached: readonly Map<number, number>[], x: number, y: number): (readonly [number, number])[] {
  const pairs: (readonly [number, number])[] = [];
  for (let steps = reached.length - 1; steps >= 0; steps--) {
    const furthest = reached[steps]!;
    const k = x - y;
    const from = comesDown(furthest, k, steps) ? k + 1 : k - 1;
    const [lastX, lastY] = steps ? [furthest.get(from)!, furthest.get(from)! - from] : [0, 0];
    while (x > lastX && y > lastY) pairs.push([--x, --y]);
    [x, y] = [lastX, lastY];
  }
  return pairs.reverse();
}

/** The styles of a text after it has become another one. */
export function runsAfter(runs: readonly TextRun[], before: string, after: string): TextRun[] {
  const changes = hunks([...before], [...after]);
  // Runs count UTF-16 units.
  const letters = [...before];
  const units = (at: number): number => letters.slice(0, at).join('').length;
  return changes.toReversed().reduce<TextRun[]>(
    (styled, { start: first, end: last, text }) => {
      const [start, end, length] = [units(first), units(last), text.join('').length];
      const moved = (at: number): number => (at >= end ? at + length - (end - start) : Math.min(at, start));
      return styled.flatMap((run) => {
        const next = { ...run, start: moved(run.start), end: run.end > start ? moved(run.end) : run.end };
        return next.end > next.start ? next : [];
      });
    },
    [...runs],
  );
}
