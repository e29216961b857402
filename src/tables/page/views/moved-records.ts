// Which records a drag takes along: all selected ones, if the one that is held is among them.

import { shown } from '../state/records.ts';
import { selectedRows } from '../state/selection.ts';

export function movedRecords(id: string): readonly string[] {
  if (!selectedRows.has(id)) return [id];
  return shown().rows.flatMap((row) => (selectedRows.has(row.id) ? [row.id] : []));
}
