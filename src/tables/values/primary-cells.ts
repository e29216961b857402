// How records fill their primary field, fixed before a save.

import { copyTable, type Table } from '../table.ts';

/**
 * A copy in which a record that had a mode of its own before the change still has one, so that Undo can bring the
 * old one back. Records that never had one keep none, as storage expects.
 */
export function explicitPrimaryCells(table: Table, previous?: Table): Table {
  const copy = copyTable(table);
  const primary = copy.columns[0];
  const explicit = new Set(previous?.rows.filter((row) => row.primaryCell).map((row) => row.id));
  for (const row of copy.rows)
    if (!row.primaryCell && (!previous || explicit.has(row.id)))
      row.primaryCell = primary?.type === 'formula' ? { mode: 'formula', formula: primary.formula! } : { mode: 'text' };
  return copy;
}
