// Lists within a record, such as the comments of a video or the rows of a checklist. They travel whole, together with
// the list that the sender had: so what others did to other entries at the same moment stays.

import { moved, moves } from './moves.ts';
import { type Fields, isObject } from './reading.ts';
import { own, same } from './shared.ts';

type Entry = Fields & { readonly id: string };

/** The fields that hold such lists, and the text, which is merged letter by letter. */
export const mergedFields: readonly string[] = ['videoComments', 'reviewComments', 'checklist', 'text'];

const isEntries = (value: unknown): value is readonly Entry[] =>
  Array.isArray(value) && value.every((entry) => isObject(entry) && typeof entry['id'] === 'string');

/**
 * What made `mine` of what I `had`, done to `theirs`. Where both of us changed the same, mine counts; when I only take
 * something back, theirs.
 */
export function merge(had: unknown, mine: unknown, theirs: unknown, isUndo: boolean): unknown {
  if (same(had, theirs)) return mine;
  if (same(had, mine)) return theirs;
  if (isEntries(had) && isEntries(mine) && isEntries(theirs)) return mergeEntries(had, mine, theirs, isUndo);
  if (isObject(had) && isObject(mine) && isObject(theirs)) return mergeFields(had, mine, theirs, isUndo);
  return isUndo ? theirs : mine;
}

function mergeFields(had: Fields, mine: Fields, theirs: Fields, isUndo: boolean): Fields {
  const result = new Map(Object.entries(theirs));
  for (const field of new Set([...Object.keys(had), ...Object.keys(mine)])) {
    // A first reply brings the list of replies with it.
    const [was, is, now] = [had, mine, theirs].map((record) => own(record, field));
    const lists = [was, is, now].filter(Array.isArray).length > 0;
    const value = lists ? merge(was ?? [], is ?? [], now ?? [], isUndo) : merge(was, is, now, isUndo);
    if (value === undefined) result.delete(field);
    else result.set(field, value);
  }
  return Object.fromEntries(result);
}

function mergeEntries(
  had: readonly Entry[],
  mine: readonly Entry[],
  theirs: readonly Entry[],
  isUndo: boolean,
): readonly Entry[] {
  const [before, after, now] = [had, mine, theirs].map((list) => new Map(list.map((entry) => [entry.id, entry])));
  const merged = theirs.flatMap((entry) => {
    const [was, is] = [before!.get(entry.id), after!.get(entry.id)];
    if (was && is) return merge(was, is, entry, isUndo) as Entry;
    const isRemoved = was && !(isUndo && !same(was, entry));
    return isRemoved ? [] : entry;
  });
  const added = mine.filter(({ id }) => !before!.has(id));
  const kept = had.filter(({ id }) => after!.has(id));
  const ids = (entries: readonly Entry[]): string[] => entries.map(({ id }) => id);
  return moved([...merged, ...added.filter(({ id }) => !now!.has(id))], moves(ids([...kept, ...added]), ids(mine)));
}
