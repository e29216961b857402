// What an edit makes of a record that others may have changed since. Fields replace each other, but what several people write
// in, with its styles, becomes one.

import { isStretch, merge } from './merging.ts';
import { type Fields, fields, isList, isText } from './reading.ts';
import { checklistName, checklistText, inRoom } from './rows.ts';
import { type Checklist, limits, type TextRun } from './scene.ts';
import { own, same } from './shared.ts';
import { mergeText, runsAfter, type Stretch, type Work } from './text-merging.ts';

export type RecordEdit = {
  readonly set?: Fields;
  readonly unset?: readonly string[];
  /**
   * By field, the list or the text in it that the sender had. What others did to other entries or words of it stays; a
   * guard of such a field holds for each of them by itself.
   */
  readonly had?: Fields;
  /** What the sender has written of the text that he had since he last saw the words of others. */
  readonly written?: Stretch;
  /** The same of its rows and its code. */
  readonly writtenIn?: Fields;
  /** By field, what an edit expects there. A field that holds something else stays as it is. */
  readonly expected?: Readonly<Record<string, { readonly value: unknown } | { readonly absent: true }>>;
};

const forbidden = new Set(['__proto__', 'prototype', 'constructor', 'id']);

/** The record with the fields written whose guards hold; the same record if that changes nothing. */
export function edited(record: Fields, change: RecordEdit, work: Work): Fields {
  const { set = {}, unset = [], expected, had, written, writtenIn } = change;
  if (typeof set !== 'object' || !Array.isArray(unset) || !(written === undefined || isStretch(written)))
    throw new Error('Invalid board change.');
  let next: Record<string, unknown> | undefined;
  /** The rows of several people. */
  let rows: unknown;
  /** Several people have written the text. */
  let isMixed = false;
  /** Without a value the field goes. */
  const write = (field: string, value?: unknown): void => {
    const guard = own(expected, field) as { value?: unknown; absent?: true } | undefined;
    const now = next ?? record;
    const before = own(now, field);
    const base = own(had, field);
    const isWritten = field === 'text' && isText(base) && isText(value) && isText(before);
    const isMerged = isWritten || (field !== 'text' && base !== undefined && before !== undefined);
    if (guard && !isMerged && !(guard.absent ? !Object.hasOwn(now, field) : same(before, guard.value))) return;
    if (forbidden.has(field)) throw new Error('Invalid field.');
    const how = { isUndo: !!guard, work, written: writtenIn };
    const result = isWritten
      ? mergeText(base, value, before, how.isUndo, written, work)
      : isMerged
        ? merge(base, value ?? [], before, how)
        : value;
    isMixed ||= isWritten;
    if (field === 'checklist' && !same(result, value)) rows = result;
    if (value === undefined && (!isMerged || same(result, []))) {
      if (Object.hasOwn(now, field)) delete (next ??= { ...record })[field];
    } else if (!same(before, result)) (next ??= { ...record })[field] = result;
  };
  for (const [field, value] of Object.entries(set ?? {})) write(field, value);
  for (const field of unset) write(field);
  // The sender made the text and the name after his own rows.
  if (isChecklist(rows)) {
    const checklist = inRoom(rows);
    next = { ...(next ?? record), checklist, text: checklistText({ checklist }), name: checklistName(checklist) };
  } else if (isMixed || own(had, 'textRuns') !== undefined) {
    const textRuns = stylesIn(next ?? record, record, change, work);
    if (textRuns && !same(textRuns, (next ?? record)['textRuns'])) next = { ...(next ?? record), textRuns };
  }
  return next ?? record;
}

/** The styles that I have set, and those that others have set meanwhile, where their words stand in the text by `now`. */
function stylesIn(
  now: Fields,
  record: Fields,
  { set, unset, had }: RecordEdit,
  work: Work,
): readonly TextRun[] | undefined {
  const { text } = now;
  const along = (runs: unknown, from: unknown): readonly TextRun[] => {
    if (!isStyles(runs)) return [];
    return isText(from) && isText(text) && from !== text ? runsAfter(runs, from, text, work) : runs;
  };
  const [was, is, theirs] = [had, set, record].map((fields) => own(fields, 'textRuns'));
  if (!isStyles(now['textRuns'])) return undefined;
  if (is === undefined && !unset?.includes('textRuns')) return along(theirs, record['text']);
  const mine = along(is, own(set, 'text') ?? own(had, 'text'));
  if (was === undefined || same(was, theirs)) return mine;
  const [before, others] = [along(was, own(had, 'text')), along(theirs, record['text'])];
  const isIn = (runs: readonly TextRun[]) => {
    const all = new Set(runs.map((run) => JSON.stringify(run)));
    return (run: TextRun): boolean => all.has(JSON.stringify(run));
  };
  const [wasThere, isMine, isTheirs] = [isIn(before), isIn(mine), isIn(others)];
  const left = others.filter((run) => isMine(run) || !wasThere(run));
  return [...left, ...mine.filter((run) => !wasThere(run) && !isTheirs(run))].slice(-limits.runs);
}

const isStyles = (value: unknown): value is readonly TextRun[] =>
  isList(value) && value.every((run) => ['start', 'end'].every((end) => Number.isFinite(fields(run)[end])));

const isChecklist = (value: unknown): value is Checklist => {
  const { items } = fields(value);
  return isList(items) && items.every((row) => isText(fields(row)['text']));
};
