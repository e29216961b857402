// Linked records, and the fields that read through links: lookups, counts and rollups. The tables that a table
// may read stand beside it, never in it, so that they aren't saved with it. Values of other cells come from the
// `evaluate` that callers pass on (cell-values.ts builds on this file).

import { isolated } from '../../model/isolated.ts';
import { endTypes, holds } from '../field-types.ts';
import {
  type Aggregate,
  type BoardLink,
  type Column,
  linkedIds,
  type Row,
  stored,
  type Table,
  type Value,
} from '../table.ts';
import { dateOnly, toInstant } from '../values/dates.ts';
import { flattened, readText } from '../values/values.ts';
import { openScope } from './calculation-scope.ts';

type Evaluate = (table: Table, row: Row, column: Column) => Value;

/** What people, and what lies on the board, are called: cells store ids. Nothing for whoever isn't known. */
export type Names = {
  person?(id: string): string | undefined;
  object?(link: BoardLink): string | undefined;
  /** The file that a record without versions belongs to. */
  file?(row: Row): string | undefined;
  /** What reviewers said about the record's media. */
  notes?(row: Row): string;
};

type Relations = { readonly inReach: ReadonlyMap<string, Table>; readonly names: Names };

/** By table object: the tables in reach, those of other boards as "<board id>:<table id>". */
const relations = new WeakMap<Table, Relations>();

/** Lets the table and every related one read each other, and whatever has a name. */
export function attachRelations(
  table: Table,
  related: Readonly<Record<string, Table>> = {},
  boardId?: string,
  names: Names = {},
): Table {
  const inReach = new Map(Object.entries(related));
  if (boardId) inReach.set(boardId, table);
  if (table.id) inReach.set(table.id, table);
  for (const each of [table, ...inReach.values()]) relations.set(each, { inReach, names });
  return table;
}

export const namesFor = (table: Table): Names => relations.get(table)?.names ?? {};

/** The table whose records the field reads; nothing when it is out of reach. */
export function relationTarget(
  table: Table,
  { targetBoard, targetTable, sourceTable }: Partial<Column>,
): Table | undefined {
  const id = targetTable || sourceTable;
  const key = targetBoard ? [targetBoard, targetTable].filter(Boolean).join(':') : id;
  if (!key) return table;
  return relations.get(table)?.inReach.get(key) ?? (key === table.id ? table : undefined);
}

export type LinkedRecord = { readonly id: string; readonly row: Row | undefined; readonly table: Table | undefined };

function linkedRecords(table: Table, row: Row, field: Column): LinkedRecord[] {
  const target = relationTarget(table, field);
  const rows = target && rowsById(target);
  return linkedIds(row, field).map((id) => ({ id, row: rows?.get(id), table: target }));
}

/** What a linked record is called; without `evaluate`, by what is stored. */
export function relationName(table: Table, field: Column, id: string, evaluate?: Evaluate): string {
  const target = relationTarget(table, field);
  const row = target && rowsById(target).get(id);
  const primary = target?.columns[0];
  if (!row || !primary) return unavailable;
  return readText(evaluate ? evaluate(target, row, primary) : stored(row, primary.id), target.timeZone) || 'Untitled';
}
const unavailable = 'Unavailable record';

/** The value of a lookup, count or rollup field. */
export function recordLinkValue(table: Table, row: Row, field: Column, evaluate: Evaluate): Value {
  if (field.type === 'rollup' && field.sourceTable) {
    const { source, link } = reverseLink(table, field);
    return aggregate(source, linkingRows(source, link).get(row.id) ?? [], field, evaluate);
  }
  const link = columnOf(table, field.linkColumn);
  if (!link || holds(link.type) !== 'records') throw new Error('Linked-record field unavailable.');
  const ids = linkedIds(row, link);
  const target = relationTarget(table, link);
  if (field.type === 'lookup') {
    if (ids.length === 0) return [];
    const column = target && columnOf(target, field.lookupColumn);
    if (!column) throw new Error('Lookup field unavailable.');
    const rows = rowsById(target);
    return flattened(
      ids.map((id) => {
        const linked = rows.get(id);
        return linked ? evaluate(target, linked, column) : unavailable;
      }),
    );
  }
  if (field.type === 'count' && !table.id) return ids.length;
  if (field.type === 'count' && ids.length > 0 && !target)
    throw new Error('Linked source unavailable. Ask its owner to review sharing.');
  if (field.type === 'rollup' && !target)
    throw new Error(`Rollup target table unavailable. Edit ${isolated(field.name)}.`);
  const rows = linkedRecords(table, row, link).flatMap((linked) => linked.row ?? []);
  return field.type === 'count' ? rows.length : aggregate(target!, rows, field, evaluate);
}

/** The table whose records are rolled up because they link here, and the field by which they do. */
function reverseLink(table: Table, field: Column): { source: Table; link: Column } {
  const source = relationTarget(table, { sourceTable: field.sourceTable! });
  if (!source) throw new Error('Rollup table unavailable. Choose its replacement in field settings.');
  const link = columnOf(source, field.sourceLinkColumn);
  if (!link || holds(link.type) !== 'records' || link.targetBoard || (link.targetTable || source.id) !== table.id)
    throw new Error(`Rollup source link unavailable. Edit ${isolated(field.name)}.`);
  return { source, link };
}

function aggregate(target: Table, rows: readonly Row[], field: Column, evaluate: Evaluate): Value {
  if (field.aggregate === 'count') return rows.length;
  const column = columnOf(target, field.lookupColumn);
  if (!column) throw new Error(`Rollup field unavailable. Edit ${isolated(field.name)}.`);
  const values = flattened(rows.map((row) => evaluate(target, row, column))).filter(
    (value) => value !== '' && value !== null,
  );
  if (field.aggregate === 'minimum' || field.aggregate === 'maximum') {
    const type = lookedUpType(target, column);
    if (endTypes.has(type) || type === 'created' || type === 'modified') return extremeDate(values, field);
  }
  if (!values.every(Number.isFinite))
    throw new Error(
      `Rollup ${field.aggregate} needs numeric values. Choose a number, duration or numeric formula field.`,
    );
  const numbers = values as number[];
  const { none, of } = numeric[field.aggregate ?? 'sum'];
  return numbers.length ? of(numbers) : none;
}

const total = (numbers: readonly number[]): number => numbers.reduce((sum, number) => sum + number, 0);

/** What each makes of numbers, and of none. */
const numeric: Record<Exclude<Aggregate, 'count'>, { none: Value; of(numbers: readonly number[]): number }> = {
  sum: { none: 0, of: total },
  minimum: { none: '', of: (numbers) => numbers.reduce((least, number) => Math.min(least, number)) },
  maximum: { none: '', of: (numbers) => numbers.reduce((most, number) => Math.max(most, number)) },
  average: { none: '', of: (numbers) => total(numbers) / numbers.length },
};

/** The type of what a field shows: a lookup of dates holds dates. */
function lookedUpType(table: Table, column: Column, passed = new Set<Column>()): Column['type'] {
  if (column.type !== 'lookup' || passed.has(column)) return column.type;
  const link = columnOf(table, column.linkColumn);
  const target = link && relationTarget(table, link);
  const source = target && columnOf(target, column.lookupColumn);
  return source ? lookedUpType(target, source, passed.add(column)) : column.type;
}

function extremeDate(values: readonly Value[], field: Column): Value {
  const sign = field.aggregate === 'minimum' ? -1 : 1;
  let found: Value = '';
  let latest = Number.NEGATIVE_INFINITY;
  for (const value of values) {
    if (!dateOnly(value) && toInstant(value) === undefined)
      throw new Error(`Choose valid date values for ${isolated(field.name)}.`);
    const time = sign * Date.parse(value as string);
    if (time >= latest) [found, latest] = [value, time];
  }
  return found;
}

function columnOf(table: Table, id: string | undefined): Column | undefined {
  return table.columns.find((column) => column.id === id);
}

/** The records of `source` by the ids that they link to, in their order. */
function linkingRows(source: Table, link: Column): ReadonlyMap<string, Row[]> {
  const known = openScope()?.of(source).backlinks;
  let found = known?.get(link);
  if (!found) {
    found = new Map<string, Row[]>();
    known?.set(link, found);
    for (const row of source.rows)
      for (const id of linkedIds(row, link)) {
        const linking = found.get(id);
        if (linking) linking.push(row);
        else found.set(id, [row]);
      }
  }
  return found;
}

/** By table object. Rebuilt once its list of records is another one or has another length. */
const rowIndexes = new WeakMap<Table, { rows: readonly Row[]; length: number; byId: ReadonlyMap<string, Row> }>();
function rowsById(table: Table): ReadonlyMap<string, Row> {
  let index = rowIndexes.get(table);
  if (index?.rows !== table.rows || index.length !== table.rows.length) {
    index = { rows: table.rows, length: table.rows.length, byId: new Map(table.rows.map((row) => [row.id, row])) };
    rowIndexes.set(table, index);
  }
  return index.byId;
}
