// Edits of a styled text that change several places at once, with the runs following each.

import type { TextRun } from '../model/scene.ts';
import { formatRange, type Runs, spliceRuns } from './runs.ts';

export type Edit = { readonly start: number; readonly end: number; readonly text: string };

/** Several edits at once, in the order of the text and none touching another's stretch; runs follow each. */
export function editText(
  text: string,
  runs: Runs | undefined,
  edits: readonly Edit[],
): { text: string; runs: Runs; moved(offset: number): number } {
  let styled: Runs = runs ?? [];
  const parts: string[] = [];
  let at = 0;
  for (const edit of edits) {
    parts.push(text.slice(at, edit.start), edit.text);
    at = edit.end;
  }
  parts.push(text.slice(at));
  for (const { start, end, text } of edits.toReversed())
    if (styled.length) styled = spliceRuns(styled, { start, end, length: text.length });
  const moved = (offset: number): number => {
    let shift = 0;
    for (const edit of edits) {
      if (edit.start >= offset) break;
      if (edit.end > offset) return Math.min(offset, edit.start + edit.text.length) + shift;
      shift += edit.text.length - (edit.end - edit.start);
    }
    return offset + shift;
  };
  return { text: parts.join(''), runs: styled, moved };
}

/** Moves [start, end) to another place, with its styles. Answers where it begins there. */
export function moveText(
  text: string,
  runs: Runs | undefined,
  { start, end }: { start: number; end: number },
  to: number,
): { text: string; runs: Runs; start: number } {
  const part = text.slice(start, end);
  const removed: Edit = { start, end, text: '' };
  const put: Edit = { start: to, end: to, text: part };
  const edited = editText(text, runs, to <= start ? [put, removed] : [removed, put]);
  const shift = (to <= start ? to : to - part.length) - start;
  const at = start + shift;
  // Right behind a link or a bold word it isn't part of that.
  const joined = (run: TextRun): boolean => run.start < at && run.end === at + part.length;
  let styled: Runs = edited.runs.map((run) => (joined(run) ? { ...run, end: at } : run));
  for (const run of runs ?? []) {
    const [from, upTo] = [Math.max(run.start, start), Math.min(run.end, end)];
    if (from < upTo) styled = formatRange(styled, from + shift, upTo + shift, run.key, run.value);
  }
  return { text: edited.text, runs: styled, start: at };
}
