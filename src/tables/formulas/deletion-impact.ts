// What removing records, fields or a whole table does to the other tables of the board.

import type { TableSchema } from '../changes/catalog.ts';
import { holds } from '../field-types.ts';
import { type Column, copyTable, linkedIds, type Table } from '../table.ts';

export type DeletionImpact = {
  table: string;
  removedRecords: number;
  removedFields: string[];
  deletedTable: boolean;
  effects: DeletionEffect[];
};
export type DeletionEffect = {
  tableId: string;
  table: string;
  field: string;
  /** Links to clear, a value to check, or a rollup without its source. */
  kind: 'links' | 'calculation-check' | 'missing-table';
  records?: number;
};

/** The other tables that link to this one or roll it up. */
export function incomingTables(catalog: readonly TableSchema[], id: string): string[] {
  return catalog.flatMap((table) => {
    const reads = table.columns.some((column) => linksTo(column, id) || rollsUp(column, id));
    return table.id && table.id !== id && reads ? table.id : [];
  });
}

/** What changes for others when `before` becomes `after`, or goes. */
export function deletionImpact(
  before: Table,
  after: Table | undefined,
  catalog: readonly TableSchema[],
): DeletionImpact {
  const keptRows = new Set(after?.rows.map(({ id }) => id));
  const keptColumns = new Set(after?.columns.map(({ id }) => id));
  const removedRecords = before.rows.filter(({ id }) => !keptRows.has(id)).length;
  const removedFields = before.columns.filter(({ id }) => !keptColumns.has(id)).map(({ name }) => name);
  const deletedTable = !after;
  const effects: DeletionEffect[] = [];
  for (const table of catalog)
    for (const column of table.columns) {
      const place = { tableId: table.id!, table: table.name, field: column.name };
      const isCalculated = column.type === 'lookup' || column.type === 'rollup' || column.type === 'formula';
      if (linksTo(column, before.id) && (deletedTable || removedRecords > 0))
        effects.push({ ...place, kind: 'links', records: removedRecords });
      if (isCalculated && removedFields.length > 0) effects.push({ ...place, kind: 'calculation-check' });
      if (rollsUp(column, before.id) && deletedTable) effects.push({ ...place, kind: 'missing-table' });
    }
  return { table: before.name, removedRecords, removedFields, deletedTable, effects };
}

/** A copy without links to the removed records of the table `id`, and how many those were. */
export function clearDeletedLinks(
  table: Table,
  id: string,
  removed: ReadonlySet<string>,
): { table: Table; count: number } {
  const copy = copyTable(table);
  let count = 0;
  for (const column of copy.columns) {
    if (holds(column.type) !== 'records' || column.targetBoard || (column.targetTable || table.id) !== id) continue;
    for (const row of copy.rows) {
      const links = linkedIds(row, column);
      const kept = links.filter((link) => !removed.has(link));
      count += links.length - kept.length;
      if (kept.length < links.length) row.values[column.id] = kept;
    }
  }
  return { table: copy, count };
}

function linksTo({ type, targetBoard, targetTable }: Column, id: string | undefined): boolean {
  return holds(type) === 'records' && !targetBoard && targetTable === id;
}

function rollsUp({ type, sourceTable }: Column, id: string | undefined): boolean {
  return type === 'rollup' && sourceTable === id;
}
