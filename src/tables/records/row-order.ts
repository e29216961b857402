// New records in a section, and records moved: never made anew, so what is linked to them stays.

import { holds } from '../field-types.ts';
import { copyTable, fullTable, type Row, rowLimit, type Table, type Value } from '../table.ts';
import { hasSection } from './sections.ts';

/** A new record, not yet in the table, with the defaults of the fields. */
export function sectionRecord(table: Table, sectionId = '', newId: () => string = () => crypto.randomUUID()): Row {
  if (table.rows.length >= rowLimit) throw new Error(fullTable);
  if (sectionId && !hasSection(table, sectionId)) throw new Error('This section no longer exists.');
  const defaults = table.columns.flatMap(({ id, type, default: value }): [string, Value][] =>
    value ? [[id, holds(type) === 'choices' ? [value] : value]] : [],
  );
  return { id: newId(), ...(sectionId && { sectionId }), values: Object.fromEntries(defaults) };
}

/** A copy with the records moved beside another one, into its section, or to the end of a section. */
export function moveTableRows(
  table: Table,
  ids: readonly string[],
  { beforeId, afterId, sectionId }: { beforeId?: string; afterId?: string; sectionId?: string },
): Table {
  const copy = copyTable(table);
  const chosen = new Set(ids);
  const moved = copy.rows.filter(({ id }) => chosen.has(id));
  if (ids.length === 0 || moved.length !== ids.length) throw new Error('Select current records before moving them.');
  if (beforeId && afterId) throw new Error('Choose one insertion position.');
  const anchorId = beforeId || afterId;
  const anchor = copy.rows.find(({ id }) => id === anchorId);
  if (anchorId && !anchor) throw new Error('The destination record no longer exists.');
  if (anchor && chosen.has(anchor.id)) return copy;
  const destination = (anchor ? anchor.sectionId : sectionId) || '';
  if (destination && !hasSection(table, destination)) throw new Error('The destination section no longer exists.');

  for (const row of moved)
    if (destination) row.sectionId = destination;
    else delete row.sectionId;
  const rest = copy.rows.filter(({ id }) => !chosen.has(id));
  const neighbour = anchor ? rest.indexOf(anchor) : rest.findLastIndex((row) => (row.sectionId || '') === destination);
  // With nobody of the section to follow, they go to the end.
  const place = neighbour < 0 ? rest.length : beforeId ? neighbour : neighbour + 1;
  copy.rows = rest.toSpliced(place, 0, ...moved);
  return copy;
}
