// Removing fields, and refusing to while anything still computes from them. The check looks at the fields as they
// will be, so one change may remove a field together with those that read it.

import { pathOf } from '../../model/isolated.ts';
import type { TableSchema } from '../changes/catalog.ts';
import { holds, linkReadingTypes } from '../field-types.ts';
import { type Column, columnLimit, copyTable, type Table } from '../table.ts';
import { parseFormula } from './formula.ts';

export type ColumnRequest = { ids?: unknown; id?: unknown; tableId?: string };

/** The ids of the fields that a request means. It may name fields by id or by a unique name. */
export function resolveColumnTargets(table: Table, { ids, id, tableId }: ColumnRequest): Set<string> {
  const place = `"${table.name}" [${table.id}]`;
  const targets = ids ?? [id];
  if (!isTargetList(targets)) throw new Error(`Choose column IDs in ids (or one id) from ${place}.`);
  if (tableId && tableId !== table.id)
    throw new Error(
      `Column deletion targets table [${tableId}], but the inspected table is ${place}. Select and inspect the intended table.`,
    );
  const resolve = (target: string): string => {
    if (table.columns.some((column) => column.id === target)) return target;
    const named = table.columns.filter(({ name }) => name === target);
    if (named.length > 1)
      throw new Error(`Column name "${target}" is ambiguous in "${table.name}". Use its exact column ID.`);
    if (named.length === 0)
      throw new Error(`Column "${target}" is not in ${place}. Inspect its current columns before deleting.`);
    return named[0]!.id;
  };
  const resolved = new Set(targets.map(resolve));
  if (ids && id && !(resolved.size === 1 && resolved.has(resolve(String(id)))))
    throw new Error('Conflicting id and ids column targets. Specify the intended column IDs once.');
  return resolved;
}

function isTargetList(targets: unknown): targets is string[] {
  const isTarget = (target: unknown) => typeof target === 'string' && target.trim() !== '';
  return Array.isArray(targets) && targets.length > 0 && targets.length <= columnLimit && targets.every(isTarget);
}

/** A copy of the table without the fields and their values. */
export function deleteColumns(table: Table, request: ColumnRequest, catalog: readonly TableSchema[] = []): Table {
  const removed = resolveColumnTargets(table, request);
  const copy = copyTable(table);
  copy.columns = copy.columns.filter(({ id }) => !removed.has(id));
  for (const row of copy.rows) {
    for (const id of removed) delete row.values[id];
    if (row.primaryCell?.mode === 'builder')
      row.primaryCell = { ...row.primaryCell, columns: row.primaryCell.columns.filter((id) => !removed.has(id)) };
  }
  assertColumnRemoval(table, copy, catalog);
  return copy;
}

/** Fails when a field that goes is the primary one, or is still read by any table of the board. */
export function assertColumnRemoval(
  before: Table,
  after: Table | undefined,
  catalog: readonly TableSchema[] = [],
): void {
  const removed = before.columns.filter(({ id }) => after && !after.columns.some((column) => column.id === id));
  if (!after || removed.length === 0) return;
  const primary = before.columns[0]!;
  if (removed.includes(primary))
    throw new Error(
      `Cannot delete primary column ${label(before, primary)}. Keep this field and edit its settings instead.`,
    );
  const blockers = new Set<string>();
  const block = (dependent: string, reason: string, source: Column) =>
    blockers.add(`${dependent} (${reason}; uses ${label(before, source)})`);
  for (const column of after.columns)
    if (column.type === 'formula')
      for (const source of namedIn(column.formula, removed)) block(label(after, column), 'formula', source);
  for (const table of [...catalog.filter(({ id }) => id !== before.id), after])
    for (const column of table.columns)
      for (const [reason, id] of sourcesOf(table, column, before.id)) {
        const source = removed.find((column) => column.id === id);
        if (source) block(label(table, column), reason, source);
      }
  for (const { id, primaryCell } of after.rows)
    if (primaryCell?.mode === 'formula')
      for (const source of namedIn(primaryCell.formula, removed))
        block(
          label(after, { ...after.columns[0]!, name: `${after.columns[0]!.name} (record ${id})` }),
          'record formula',
          source,
        );
  if (blockers.size > 0)
    throw new Error(
      `Cannot delete ${removed.map((column) => label(before, column)).join(', ')}. Remove or reconfigure dependent fields first: ${[...blockers].join('; ')}.`,
    );
}

function label(table: TableSchema, { id, name }: Column): string {
  return `${pathOf(table.name, name)} [${id}]`;
}

/** Those of the fields that the formula names. One that can't be read names none. */
function namedIn(formula: string | undefined, columns: readonly Column[]): Column[] {
  try {
    const { refs } = parseFormula(formula);
    return columns.filter(({ name }) => refs.includes(name));
  } catch {
    return [];
  }
}

/** The ids of the fields of table `id` that a lookup, count or rollup reads, each with what it is to it. */
function sourcesOf(table: TableSchema, column: Column, id: string | undefined): [string, string | undefined][] {
  const { type, linkColumn, lookupColumn, sourceTable, sourceLinkColumn } = column;
  if (!linkReadingTypes.has(type)) return [];
  const value = type === 'count' || column.aggregate === 'count' ? undefined : lookupColumn;
  if (sourceTable)
    return sourceTable === id
      ? [
          ['rollup source link', sourceLinkColumn],
          ['rollup value', value],
        ]
      : [];
  const link = table.columns.find((other) => other.id === linkColumn);
  const isHere = !!link && holds(link.type) === 'records' && !link.targetBoard && (link.targetTable || table.id) === id;
  return [
    ['linked-record field', table.id === id ? linkColumn : undefined],
    [`${type} value`, isHere ? value : undefined],
  ];
}
