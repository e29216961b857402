// The ids of long lists of records, and which records of two lists belong together. Two moments of a board are
// mostly the same, so the lists are walked side by side and only what is out of step is looked up.

const idLists = new WeakMap<readonly object[], readonly string[]>();

/** The ids in order. Undo steps are full of these lists, so those of one moment share one. */
export function idsOf(records: readonly { readonly id?: unknown }[]): readonly string[] {
  const known = idLists.get(records);
  if (known) return known;
  const ids = records.map((record) => record.id as string);
  // Only a frozen list is certain to keep its ids.
  if (Object.isFrozen(records)) idLists.set(records, ids);
  return ids;
}

/** Drawings of old boards can share an id, and edits tell records apart by nothing else: all but the first get a new one. */
export function renewRepeatedIds(records: readonly { id: string }[], newId: () => string): void {
  const seen = new Set<string>();
  for (const record of records) {
    if (seen.has(record.id)) record.id = newId();
    seen.add(record.id);
  }
}

/** A layer made for an item is named after it, and many items may show the same file. */
const repeated = ['id', 'groupId', 'layerId', 'parentId', 'parent', 'owner', 'name', 'assetId'];

/** Makes each of them one text in memory, however many records have it. Then it is also compared in no time. */
export function shareTexts(records: Iterable<object>): void {
  const known = new Map<unknown, unknown>();
  for (const record of records as Iterable<Record<string, unknown>>)
    for (const field of repeated) {
      const text = record[field];
      if (!text) continue;
      if (known.has(text)) record[field] = known.get(text);
      else known.set(text, text);
    }
}

const lookahead = 8;

/** For each id its place among the others, or -1. Where an id repeats, each is matched to another place. */
export function placesOf(ids: readonly string[], others: readonly string[]): Int32Array {
  const places = new Int32Array(ids.length).fill(-1);
  if (!others.length) return places;
  const open = new Map<string, number>();
  const passed: number[] = [];
  let next = 0;
  for (let at = 0; at < ids.length; at++) {
    const id = ids[at]!;
    if (id !== others[next] || next === others.length) {
      const ahead = next < others.length ? others.slice(next, next + lookahead).indexOf(id) : -1;
      if (ahead < 0) {
        open.set(id, at);
        // Unless this one was just put in here, the other list has something else in its place.
        if (next < others.length && !ids.slice(at + 1, at + 1 + lookahead).includes(others[next]!)) passed.push(next++);
        continue;
      }
      for (const end = next + ahead; next < end; next++) passed.push(next);
    }
    places[at] = next++;
  }
  if (!open.size) return places;
  while (next < others.length) passed.push(next++);
  for (const place of passed) {
    const at = open.get(others[place]!);
    if (at === undefined) continue;
    places[at] = place;
    open.delete(others[place]!);
  }
  return places;
}
