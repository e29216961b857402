// What must be right about a change of tables before it is kept. Whatever is wrong is refused in a sentence, and nothing
// has happened. Faults that were there before don't stand in the way of other edits.

import { isolated, pathOf } from '../../../model/isolated.ts';
import { assertAllowed, assertValid } from '../../changes/allowed.ts';
import { audited } from '../../changes/audit.ts';
import type { TableSchema } from '../../changes/catalog.ts';
import type { Catalog } from '../../changes/requests.ts';
import { holds, linkReadingTypes } from '../../field-types.ts';
import { calculationIssues, issueKey } from '../../formulas/calculation-issues.ts';
import { assertColumnRemoval } from '../../formulas/column-delete.ts';
import { type Column, linkedIds, type Row, TABLE_LIMIT, type Table } from '../../table.ts';
import { refuse, TableValidationError } from '../../validation/refusal.ts';
import { assertTableSize } from '../../validation/sizes.ts';
import { mergeViews } from '../../views/saved-views.ts';
import type { Versions } from './drafts.ts';

/**
 * In `changes`, `null` stands for a table that is removed. A table that `before` lacks, or has as
 * `null`, is new.
 */
export type Change = { readonly changes: Versions; readonly before: Versions; readonly order?: readonly string[] };

export type BoardContext = {
  readonly catalog: Catalog;
  /** A table of this board with its records, unsent ones included. */
  recordsOf(tableId: string): Promise<Table | null>;
  sharedRecordsOf(boardId: string, tableId: string): Promise<Table>;
};

/**
 * Checks against the board as it will be, so tables of one change may link to each other in
 * whatever order they come. The first fault throws. Removed tables skip `assertTable`, but the
 * second loop still hands them to `assertColumnRemoval`, with `undefined` as what is left.
 */
export async function assertChange(change: Change, context: BoardContext): Promise<void> {
  const { catalog } = context;
  assertAllowed(change, catalog);
  const schemas = schemasAfter(change, catalog);
  for (const [id, table] of change.changes)
    if (table) await assertTable(table, change.before.get(id), schemas, context);
  for (const [id, table] of change.changes) {
    const before = change.before.get(id);
    if (before) assertColumnRemoval(before, table ?? undefined, schemas);
  }
  // Issues are compared by key before and after. If the board had issue A and the change leaves A
  // and brings B, only B is refused.
  const known = new Set(calculationIssues(catalog.tables).map(issueKey));
  const issue = calculationIssues(schemas).find((issue) => !known.has(issueKey(issue)));
  if (issue) throw new TableValidationError(400, issue.message);
}

/** Two who add something at the same time both had room for it. */
export function assertRoom({ changes, before }: Change, { tables, members, me }: Catalog): void {
  // Two new tables and one removed give 1 + 1 - 1 = 1; an edited table adds 0. A change that
  // doesn't grow the board passes even if the board is over the limit.
  const grown = [...changes].reduce((sum, [id, table]) => sum + Number(!!table) - Number(!!before.get(id)), 0);
  if (grown > 0 && tables.length + grown > TABLE_LIMIT)
    throw new TableValidationError(400, `Use at most ${TABLE_LIMIT} tables.`);
  const change = { name: members.find(({ id }) => id === me)?.name ?? '', time: Date.now() };
  for (const [id, table] of changes) {
    if (!table) continue;
    const stored = before.get(id);
    mergeViews(stored?.savedViews, table.savedViews, me);
    const old = new Map(stored?.rows.map((row) => [row.id, row]));
    // The size is taken of the rows as `audited` returns them, not as they came in. For a new
    // table `old` is empty, so each row goes in without an earlier version.
    assertTableSize({ ...table, rows: table.rows.map((row) => audited(row, old.get(row.id), change)) }, stored);
  }
}

/** All tables of the board as they will be. */
function schemasAfter({ changes }: Change, { tables }: Catalog): TableSchema[] {
  // Changed tables come in whole, with their rows. `recordsOf` relies on that to tell them from
  // mere list entries. Removed ones fall out, so links to them find no target.
  return [...tables.filter(({ id }) => !changes.has(id)), ...[...changes.values()].flatMap((table) => table ?? [])];
}

async function assertTable(
  table: Table,
  before: Table | null | undefined,
  schemas: readonly TableSchema[],
  context: BoardContext,
): Promise<void> {
  assertValid(table, before, context.catalog.members);
  for (const column of table.columns) {
    const old = before?.columns.find(({ id }) => id === column.id);
    // Compares text, so the same settings in another order count as changed. That only leads to a
    // fuller check, never to a skipped one.
    const isKept = old !== undefined && JSON.stringify(old) === JSON.stringify(column);
    const place = { table, column, schemas, location: pathOf(table.name, column.name) };
    // Without `before`, all links of the field count as new. So a field that now points to another
    // table has its old links looked up there too.
    if (holds(column.type) === 'records') await assertLinks(place, isKept ? before! : undefined, context);
    else if (!isKept) assertReads(place, context.catalog);
  }
}

type Place = { table: Table; column: Column; schemas: readonly TableSchema[]; location: string };

/** Records that are newly linked have to exist. `before` is the table in which the field was the same. */
async function assertLinks(place: Place, before: Table | undefined, context: BoardContext): Promise<void> {
  const { table, column, schemas, location } = place;
  const { targetBoard, targetTable } = column;
  const added = addedLinks(table, column, before);
  // A field that stayed the same and got no new links passes, even if its target is gone by now. A
  // new or changed field needs a target even while it is empty.
  if (before && added.size === 0) return;
  const target = targetBoard
    ? sharedTable(context.catalog, column)
    : targetTable
      ? schemas.find(({ id }) => id === targetTable)
      : table;
  if (!target)
    refuse(location, 'targetTable', 'Target is unavailable. Choose a current table or an explicitly shared source.');
  if (added.size === 0) return;
  const records = await recordsOf(target, column, context);
  // If no records could be had, this set is empty, and the first added link is refused.
  const existing = new Set(records?.rows.map(({ id }) => id));
  for (const id of added)
    if (!existing.has(id))
      refuse(
        location,
        'values',
        `Record ${id} is unavailable in ${isolated(target.name)}. Inspect current record IDs.`,
      );
}

/**
 * Compares row by row: if a row linked a and b and now links b and c, only c is added. A link that
 * moves to another row counts as added there, and a new row adds all it has.
 */
function addedLinks(table: Table, column: Column, before: Table | undefined): Set<string> {
  const rows = new Map<string, Row>(before?.rows.map((row) => [row.id, row]));
  const added = new Set<string>();
  for (const row of table.rows) {
    const old = rows.get(row.id);
    const known = old ? linkedIds(old, column) : [];
    for (const id of linkedIds(row, column)) if (!known.includes(id)) added.add(id);
  }
  return added;
}

/**
 * Finds nothing unless both board and table match a shared source; both callers then refuse the
 * field.
 */
const sharedTable = ({ referenceSources = [] }: Catalog, { targetBoard, targetTable }: Column) =>
  referenceSources.find((source) => source.sourceBoard === targetBoard && source.sourceTable === targetTable)?.table;

/** Those of the change itself, if it holds the table. */
function recordsOf(target: TableSchema, { targetBoard }: Column, context: BoardContext): Promise<Table | null> {
  // This way a record can be linked in the same change that creates it, before storage knows it.
  if ('rows' in target) return Promise.resolve(target as Table);
  return targetBoard ? context.sharedRecordsOf(targetBoard, target.id!) : context.recordsOf(target.id!);
}

/** What a lookup, count or rollup reads has to be there. */
function assertReads({ table, column, schemas, location }: Place, catalog: Catalog): void {
  // The source is found in one of two ways: `sourceTable` names it outright, or the field
  // `linkColumn` of this table leads to it. Only the second way needs a link field here; the first
  // needs one in the source that points back.
  const { type, linkColumn, lookupColumn, sourceTable, sourceLinkColumn } = column;
  if (!linkReadingTypes.has(type)) return;
  const link = table.columns.find(({ id }) => id === linkColumn);
  // No id means the table itself, as with links that name no target.
  const named = (id: string | undefined) => (id ? schemas.find((schema) => schema.id === id) : table);
  const source = sourceTable
    ? named(sourceTable)
    : link?.targetBoard
      ? sharedTable(catalog, link)
      : named(link?.targetTable);
  if (!source || (!sourceTable && (!link || holds(link.type) !== 'records')))
    refuse(location, 'linkColumn', 'Choose a record-link field and available source table.');
  if (lookupColumn && !source.columns.some(({ id }) => id === lookupColumn))
    refuse(location, 'lookupColumn', `Choose a current field in ${isolated(source.name)}.`);
  if (!sourceTable) return;
  const back = source.columns.find(({ id }) => id === sourceLinkColumn);
  // A link without `targetTable` points into its own table. So if the source is `orders` and its
  // link names no target, it leads to `orders` and is refused for a field in `plan`.
  if (!back || holds(back.type) !== 'records' || (back.targetTable || source.id) !== table.id)
    refuse(
      location,
      'sourceLinkColumn',
      `Choose a record field linking ${isolated(source.name)} back to ${isolated(table.name)}.`,
    );
}
