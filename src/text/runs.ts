// Text runs: styles over stretches of a text, in UTF-16 code units. Where runs of one key overlap, the later
// one wins; what no run covers has the record's own style. What is made here always passes the scene's limits.

import { type Font, limits, type TextRun, type TextStyle } from '../model/scene.ts';

/** A note, a canvas text or a chat draft. */
export type StyledText = TextStyle & { text?: string; color?: string; noteColor?: string };

export type RunValues = {
  bold: boolean;
  italic: boolean;
  underline: boolean;
  strike: boolean;
  fontFamily: Font;
  fontSize: number;
  color: string;
  href: string;
};
export type RunKey = keyof RunValues;
export type Runs = readonly TextRun[];

export const runKeys: readonly RunKey[] = [
  'bold',
  'italic',
  'underline',
  'strike',
  'fontFamily',
  'fontSize',
  'color',
  'href',
];
export const isRunKey = (key: string): key is RunKey => (runKeys as readonly string[]).includes(key);

/** `length` characters stand where [start, end) stood. */
type Splice = { readonly start: number; readonly end: number; readonly length: number };

/** The runs with [start, end) set to `key` = `value`. */
export function formatRange(
  runs: Runs | undefined,
  start: number,
  end: number,
  key: string,
  value: RunValues[RunKey],
): Runs {
  end = Math.min(end, limits.runEnd);
  if (!isRunKey(key) || end <= start) return runs ?? [];
  const cut: TextRun[] = [];
  for (const run of runs ?? []) {
    if (run.key !== key || run.end <= start || run.start >= end) {
      cut.push(run);
      continue;
    }
    if (run.start < start) cut.push({ ...run, end: start });
    if (run.end > end) cut.push({ ...run, start: end });
  }
  return merged([...cut, { start, end, key, value } as TextRun]).slice(-limits.runs);
}

/** A run joins the first earlier one of its kind that ends where it starts. */
function merged(runs: Runs): TextRun[] {
  const all: TextRun[] = [];
  for (const run of runs) {
    const i = all.findIndex((other) => other.end === run.start && other.key === run.key && other.value === run.value);
    if (i < 0) all.push(run);
    else all[i] = { ...all[i]!, end: run.end };
  }
  return all;
}

/** The runs after an edit of the text. What is typed at the end of a run joins it, at its start not. */
export const shiftRuns = (runs: Runs | undefined, before: string, after: string, caret?: number): Runs =>
  spliceRuns(runs, changedPart(before, after, caret));

/**
 * Which stretch an edit replaced. Where a letter is doubled the texts alone can't tell which of the two is new:
 * the caret does, if it is known.
 */
export function changedPart(before: string, after: string, caret?: number): Splice {
  const growth = after.length - before.length;
  const known = caret !== undefined && caret >= growth && before.slice(caret - growth) === after.slice(caret);
  const most = known ? Math.min(caret, caret - growth) : Math.min(before.length, after.length);
  let start = 0;
  while (start < most && before[start] === after[start]) start++;
  let end = known ? caret - growth : before.length;
  if (!known) while (end > start && end + growth > start && before[end - 1] === after[end - 1 + growth]) end--;
  // Two emoji may share one of their halves.
  if (start && (isSecondHalf(before, start) || isSecondHalf(after, start))) start--;
  if (isSecondHalf(before, end)) end++;
  return { start, end, length: end + growth - start };
}

/** Where a caret stands once others have changed the text: right behind what was written before it. */
export function caretAfter(before: string, after: string, caret: number): number {
  const { start, end, length } = changedPart(before, after);
  if (caret <= start) return caret;
  return caret < end ? start : caret + length - (end - start);
}

const isSecondHalf = (text: string, at: number): boolean => (text.charCodeAt(at) & 0xfc00) === 0xdc00;

/** The runs after one stretch of the text was replaced. */
export function spliceRuns(runs: Runs | undefined, { start, end, length }: Splice): Runs {
  const growth = length - (end - start);
  return (runs ?? []).flatMap((run) => {
    const from = run.start >= end ? run.start + growth : Math.min(run.start, start);
    const to = Math.min(run.end >= end ? run.end + growth : Math.min(run.end, start + length), limits.runEnd);
    if (from >= to) return [];
    return from === run.start && to === run.end ? [run] : [{ ...run, start: from, end: to }];
  });
}

/** The runs after typing: as `spliceRuns`, but a link doesn't grow by what is written behind it. */
export function typeOver(runs: Runs | undefined, typed: Splice): Runs {
  const end = typed.start + typed.length;
  return spliceRuns(runs, typed).map((run) =>
    run.key === 'href' && typed.start === typed.end && run.end === end && run.start < typed.start
      ? { ...run, end: typed.start }
      : run,
  );
}
