// What several people may work on within one record: lists, such as the comments of a video or the rows of a checklist,
// the code of a widget, the colours of a palette. They travel whole, together with what the sender had: so what others did to other entries and
// words at the same moment stays.

import { moved, moves } from './moves.ts';
import { type Fields, fields, isList, isObject, isText, isWithin } from './reading.ts';
import { limits } from './scene.ts';
import { own, same } from './shared.ts';
import { startOf } from './start-of.ts';
import { mergeText, type Stretch, type Work } from './text-merging.ts';

type Entry = Fields & { readonly id: string };

/** The fields that hold them, and the text with its styles. */
export const mergedFields: readonly string[] = [
  ...['videoComments', 'reviewComments', 'checklist', 'widget', 'palette'],
  ...['text', 'textRuns'],
];

/** The texts in them, which are merged word by word, and how long they may be. */
const texts = new Map([
  ['text', limits.rowText],
  ...['html', 'css', 'js'].map((part): [string, number] => [part, limits.widgetPart]),
]);
/** Where words stand in a record. A checklist says its own in its text as well. */
const said = [...texts.keys(), 'widget', 'videoComments', 'reviewComments', 'replies'];

/**
 * Are there words, in a record or in part of one, that weren't there? Blanks and the ticks of a checklist don't count, nor
 * that all words have gone.
 */
export function hasNewWords(before: unknown, after: unknown): boolean {
  if (before === after) return false;
  const words = (text: unknown): string => (isText(text) ? text.replace(/[☐☑\s]/g, '') : '');
  if (isText(after)) return words(after) !== '' && words(before) !== words(after);
  if (!isList(after)) return said.some((field) => hasNewWords(own(fields(before), field), own(fields(after), field)));
  const known = new Map((isList(before) ? before : []).map((entry) => [fields(entry)['id'], entry]));
  return after.some((entry) => hasNewWords(known.get(fields(entry)['id']), entry));
}

const isEntries = (value: unknown): value is readonly Entry[] =>
  Array.isArray(value) && value.every((entry) => isObject(entry) && typeof entry['id'] === 'string');

/**
 * What made `mine` of what I `had`, done to `theirs`. Where both of us changed the same, mine counts; when I only take
 * something back, theirs.
 */
export function merge(had: unknown, mine: unknown, theirs: unknown, how: How): unknown {
  if (same(had, theirs)) return mine;
  if (same(had, mine)) return theirs;
  if (isEntries(had) && isEntries(mine) && isEntries(theirs)) return mergeEntries(had, mine, theirs, how);
  // Such as colours, which have nothing but their places.
  if (isList(had) && isList(mine) && isList(theirs) && had.length === mine.length && had.length === theirs.length)
    return had.map((was, at) => merge(was, mine[at], theirs[at], how));
  if (isObject(had) && isObject(mine) && isObject(theirs)) return mergeFields(had, mine, theirs, how);
  return how.isUndo ? theirs : mine;
}

export type How = {
  readonly isUndo: boolean;
  readonly work: Work;
  /** What I have written since I last saw the words of others: by the row's id, or the part of the code. */
  readonly written?: Fields | undefined;
};

const ownWords = ({ written }: How, had: Fields, field: string): Stretch | undefined => {
  const stretch = own(written, field === 'text' ? String(had['id']) : field);
  return isStretch(stretch) ? stretch : undefined;
};

export const isStretch = (value: unknown): value is Stretch =>
  isList(value) && value.length === 2 && value.every((end) => isWithin(end, 0, Infinity));

/** The texts of rows and of code, as `written` names them. */
export const wordsIn = (record: Fields): ReadonlyMap<string, unknown> => {
  const { items } = fields(record['checklist']);
  const rows = (isList(items) ? items : []).map((row) => [String(fields(row)['id']), fields(row)['text']] as const);
  return new Map([...rows, ...Object.entries(fields(record['widget']))]);
};

function mergeFields(had: Fields, mine: Fields, theirs: Fields, how: How): Fields {
  const result = new Map(Object.entries(theirs));
  for (const field of new Set([...Object.keys(had), ...Object.keys(mine)])) {
    // A first reply brings the list of replies with it.
    const [was, is, now] = [had, mine, theirs].map((record) => own(record, field));
    const lists = [was, is, now].filter(Array.isArray).length > 0;
    const longest = isText(was) && isText(is) && isText(now) && texts.get(field);
    const value = longest
      ? startOf(mergeText(was, is, now, how.isUndo, ownWords(how, had, field), how.work), longest)
      : lists
        ? merge(was ?? [], is ?? [], now ?? [], how)
        : merge(was, is, now, how);
    if (value === undefined) result.delete(field);
    else result.set(field, value);
  }
  return Object.fromEntries(result);
}

function mergeEntries(
  had: readonly Entry[],
  mine: readonly Entry[],
  theirs: readonly Entry[],
  how: How,
): readonly Entry[] {
  const [before, after, now] = [had, mine, theirs].map((list) => new Map(list.map((entry) => [entry.id, entry])));
  const merged = theirs.flatMap((entry) => {
    const [was, is] = [before!.get(entry.id), after!.get(entry.id)];
    if (was && is) return merge(was, is, entry, how) as Entry;
    // Words count for more than removals.
    const isRemoved = was && !(how.isUndo ? !same(was, entry) : hasNewWords(was, entry));
    return isRemoved ? [] : entry;
  });
  const isBack = (entry: Entry): boolean =>
    !how.isUndo && !now!.has(entry.id) && hasNewWords(before!.get(entry.id), entry);
  const added = mine.filter((entry) => !before!.has(entry.id) || isBack(entry));
  const isNew = new Set(added);
  const kept = had.filter(({ id }) => after!.has(id) && !isNew.has(after!.get(id)!));
  const ids = (entries: readonly Entry[]): string[] => entries.map(({ id }) => id);
  return moved([...merged, ...added.filter(({ id }) => !now!.has(id))], moves(ids([...kept, ...added]), ids(mine)));
}
