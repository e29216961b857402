// A new record: it is seen at once, whatever is folded, searched or filtered, and its first field takes the keys.

import { readonlyTypes } from '../../field-types.ts';
import { sectionRecord } from '../../records/row-order.ts';
import { shown } from './records.ts';
import { selectCell } from './selection.ts';
import { isLocked, mutate, table } from './tables.ts';
import { keepInView } from './view.ts';
import { unfold } from './wanted-section.ts';

/** Answers its id; nothing if it wasn't stored. */
export async function addTableRow(sectionId = ''): Promise<string | undefined> {
  if (isLocked()) return undefined;
  const row = sectionRecord(table(), sectionId);
  unfold(sectionId);
  keepInView(row.id);
  const saving = mutate((copy) => void copy.rows.push(row));
  const first = shown().columns.find(({ type }) => !readonlyTypes.has(type));
  if (first) selectCell({ row: row.id, column: first.id }, { editing: true });
  return (await saving) ? row.id : undefined;
}
