// All that the assistant can do with tables: one row for each kind of action says everything that others need to know of
// it. Who carries them out has a function for each kind of a sort, and doesn't compile without.

import { type Fields, fields, isList } from '../model/reading.ts';
import type { Column, Table } from './table.ts';

export type ActionTraits = {
  /** What the user reads: a sentence, or what is done to how many of what. */
  readonly says: string | readonly [verb: string, thing: string];
  /** What the user is asked each time: others see or change more afterwards. */
  readonly asks?: string;
  /** No step of undo takes it back. */
  readonly lasts?: true;
  /** Done twice, it is as if it had been done once. */
  readonly sets?: true;
};

/** Each of a sort of its own: those of records may come together, of all others there is one at a time. */
type Sort = 'records' | 'tables' | 'batch' | 'security' | 'views' | 'view' | 'templates' | 'history';
type Row = ActionTraits & {
  readonly sort: Sort;
  /** Of one table: the open one, if the action names none. */
  readonly ofTable?: true;
  /** What it writes over or deletes, which may be nothing but what the assistant has seen. */
  readonly overwrites?: (table: Table, action: Fields) => unknown;
};

const columnOf = ({ columns }: Table, key: unknown): Column | undefined =>
  columns.find(({ id, name }) => id === key || name === key);
const chosen = <R extends { id: string }>(records: readonly R[] = [], ids: unknown): (R | undefined)[] =>
  (isList(ids) ? ids : []).map((id) => records.find((record) => record.id === id));
const picked = (record: object | undefined, keys: object): unknown =>
  record && Object.keys(keys).map((key) => fields(record)[key]);

export const tableActions = {
  'table-column': { sort: 'records', ofTable: true, says: ['Add', 'field'] },
  'table-row': { sort: 'records', ofTable: true, says: ['Add', 'record'] },
  'table-update-row': {
    sort: 'records',
    sets: true,
    ofTable: true,
    says: ['Change', 'record'],
    overwrites(table, { id, values, sectionId }) {
      const [row] = chosen(table.rows, [id]);
      const cells = Object.keys(fields(values)).map((key) => row?.values[columnOf(table, key)?.id ?? '']);
      return row && [cells, sectionId !== undefined && (row.sectionId ?? '')];
    },
  },
  'table-move-rows': { sort: 'records', sets: true, ofTable: true, says: ['Move', 'record'] },
  'table-reorder-sections': { sort: 'records', sets: true, ofTable: true, says: 'Put named groups into another order' },
  'table-delete-row': {
    sort: 'records',
    ofTable: true,
    says: ['Delete', 'record'],
    overwrites: ({ rows }, { ids }) => chosen(rows, ids).map((row) => row?.values),
  },
  'table-update-column': {
    sort: 'records',
    sets: true,
    ofTable: true,
    says: ['Change', 'field'],
    overwrites: (table, { id, column }) => picked(columnOf(table, id), fields(column)),
  },
  'table-delete-column': {
    sort: 'records',
    ofTable: true,
    says: ['Delete', 'field'],
    overwrites(table, { id, ids = [id] }) {
      const columns = (isList(ids) ? ids : []).map((key) => columnOf(table, key));
      return [columns, table.rows.map(({ values }) => columns.map((column) => values[column?.id ?? '']))];
    },
  },
  'table-section': { sort: 'records', ofTable: true, says: ['Add', 'named group'] },
  'table-update-section': {
    sort: 'records',
    sets: true,
    ofTable: true,
    says: ['Change', 'named group'],
    overwrites: ({ sections }, { id, patch }) => picked(chosen(sections, [id])[0], fields(patch)),
  },
  'table-delete-section': {
    sort: 'records',
    ofTable: true,
    says: ['Delete', 'named group'],
    overwrites: ({ sections }, { ids }) => chosen(sections, ids),
  },
  'table-settings': {
    sort: 'records',
    sets: true,
    ofTable: true,
    says: 'Change the settings of a table',
    overwrites: (table, { name, timeZone }) => [name && table.name, timeZone && table.timeZone],
  },
  'table-work-policy': {
    sort: 'security',
    ofTable: true,
    says: 'Change who may edit these records',
    asks: 'Change who may edit these records?',
    lasts: true,
  },
  'table-share-records': {
    sort: 'security',
    says: 'Let another board read these records',
    asks: 'Let another board read these records?',
    lasts: true,
  },
  'table-revoke-sharing': { sort: 'security', says: 'Let another board no longer read these records', lasts: true },
  'table-create': { sort: 'tables', says: ['Add', 'table'] },
  'table-select': { sort: 'tables', sets: true, says: 'Open another table', lasts: true },
  'table-reorder': { sort: 'tables', sets: true, says: 'Put tables into another order' },
  'table-delete': {
    sort: 'tables',
    says: ['Delete', 'table'],
    overwrites: ({ columns, rows }) => [columns, rows.map(({ values }) => values)],
  },
  'table-batch': { sort: 'batch', says: 'Add tables' },
  'table-view-save': { sort: 'views', ofTable: true, says: ['Save', 'view'] },
  'table-view-delete': { sort: 'views', ofTable: true, says: ['Delete', 'view'] },
  'table-view-apply': { sort: 'view', sets: true, ofTable: true, says: 'Show a table by another view' },
  'table-view-settings': { sort: 'view', sets: true, ofTable: true, says: 'Show a table otherwise' },
  'table-template-save': { sort: 'templates', ofTable: true, says: ['Save', 'template'] },
  'table-template-apply': { sort: 'templates', ofTable: true, says: 'Set a table up by a template' },
  'table-template-delete': { sort: 'templates', says: ['Delete', 'template'] },
  'table-undo': { sort: 'history', says: 'Undo the last change of the tables', lasts: true },
  'table-redo': { sort: 'history', says: 'Redo the last change of the tables', lasts: true },
} as const satisfies Record<`table-${string}`, Row>;

export type TableActionKind = keyof typeof tableActions;
/** Those of some sorts. */
export type TableKind<Of extends Sort> = {
  [Kind in TableActionKind]: (typeof tableActions)[Kind]['sort'] extends Of ? Kind : never;
}[TableActionKind];

export const tableActionRow = (kind: string): Row => tableActions[kind as TableActionKind];
