// Tables of one board of which another one may read some records and fields. Calculated fields and media never get there.

import type { Store } from '../../service/store.ts';
import type { TableSchema } from '../changes/catalog.ts';
import type { ReferenceSource, SharedTable } from '../changes/requests.ts';
import { holds, shareableTypes } from '../field-types.ts';
import { withCalculationCache } from '../formulas/calculation-scope.ts';
import { type Column, type Row, stored, type Table } from '../table.ts';
import { cellText } from '../values/cell-values.ts';
import { accountName, readable } from './related-tables.ts';
import { currentTable, tableList } from './stored-tables.ts';

/**
 * `records` and `fields` hold JSON arrays of ids, which `grantsOf` parses again. The trigger asks
 * whether the visibility really differs, so writing the same value once more ends no grant. It
 * removes what the board was given, while what it has given to others stays.
 */
export const grantTables = `
  CREATE TABLE table_grants (
    id TEXT PRIMARY KEY, board TEXT NOT NULL REFERENCES boards, project_table TEXT NOT NULL,
    destination TEXT NOT NULL REFERENCES boards, records TEXT NOT NULL, fields TEXT NOT NULL,
    granted_at INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX grants_of ON table_grants (board);
  CREATE INDEX grants_to ON table_grants (destination);
  -- They were given to other people than those who would see the tables now.
  CREATE TRIGGER grants_end AFTER UPDATE OF visibility ON boards WHEN old.visibility <> new.visibility
    BEGIN DELETE FROM table_grants WHERE destination = new.id; END;`;

/**
 * `board` is the one that gives and `destination` the one that reads. `records` and `fields` are
 * ids within `table`.
 */
export type Grant = {
  id: string;
  board: string;
  table: string;
  destination: string;
  records: readonly string[];
  fields: readonly string[];
  grantedAt: number;
};

type GrantRow = Omit<Grant, 'table' | 'records' | 'fields' | 'grantedAt'> & {
  project_table: string;
  records: string;
  fields: string;
  granted_at: number;
};

/** Those that a board has given, or that it was given. */
export const grantsOf = (store: Store, side: 'board' | 'destination', board: string): Grant[] =>
  store
    .all<GrantRow>(`SELECT * FROM table_grants WHERE ${side} = ? ORDER BY granted_at`, board)
    .map(({ project_table: table, records, fields, granted_at: grantedAt, ...grant }) => ({
      ...{ ...grant, table, grantedAt },
      records: JSON.parse(records),
      fields: JSON.parse(fields),
    }));

/** The first field names the records, so it is always shared. */
export const mayShare = ({ columns: [first] }: TableSchema, column: Column): boolean =>
  column.id === first?.id || shareableTypes.has(column.type);

/**
 * The result keeps the order of the table, whatever order the grants name the fields in.
 * `mayShare` is asked again here, because a field may have got another type since it was granted.
 * Granting just `Who` of a table with `Name` and `Who` yields both, with `Name` as a text.
 */
function sharedColumns(table: TableSchema, grants: readonly Grant[]): Column[] {
  const [first] = table.columns;
  const granted = new Set(grants.flatMap(({ fields }) => fields));
  return (
    table.columns
      .filter((column) => column === first || (granted.has(column.id) && mayShare(table, column)))
      // However the names come about, here they are texts.
      .map((column) => (column === first ? { id: column.id, name: column.name, type: 'text' } : column))
  );
}

/** The tables that others share with this board, without their records. */
export function referenceSources(store: Store, destination: string): ReferenceSource[] {
  const grants = grantsOf(store, 'destination', destination);
  // Several grants from one board come down to one pass over its tables, and several for one table
  // to one entry with the fields of them all. A deleted board has no name here and drops out, as
  // does a deleted table, which `tableList` doesn't list.
  return [...new Set(grants.map(({ board }) => board))].flatMap((board) => {
    const name = boardName(store, board);
    if (name === undefined) return [];
    return tableList(store, board).tables.flatMap(({ table }) => {
      const given = grants.filter((grant) => grant.board === board && grant.table === table.id);
      if (given.length === 0) return [];
      const shared = { id: table.id, name: table.name, columns: sharedColumns(table, given) };
      return [{ sourceBoard: board, sourceBoardName: name, sourceTable: table.id, table: shared }];
    });
  });
}

/** A table of `board` as far as it is shared with `destination`. */
export function sharedTable(store: Store, destination: string, board: string, id: string): SharedTable | undefined {
  const grants = grantsOf(store, 'destination', destination).filter(
    (grant) => grant.board === board && grant.table === id,
  );
  const name = boardName(store, board);
  const source = currentTable(store, board, id);
  if (grants.length === 0 || name === undefined || !source) return undefined;
  const { table, revision } = source;
  // This has to come before the rows are made: the name of a record may be calculated or come from
  // linked records, and `cellText` needs those relations attached to this same `table` object.
  readable(store, board, table);
  const columns = sharedColumns(table, grants);
  const rows = withCalculationCache(() =>
    table.rows.flatMap((row) => {
      // Each record gets the fields of those grants that name it, not of them all. If one grant
      // gives r1 with `Who` and another r2 with `Due`, `columns` lists both fields, but r1 comes
      // without its `Due` and r2 without its `Who`.
      const given = grants.filter(({ records }) => records.includes(row.id));
      return given.length > 0 ? [sharedRow(store, table, row, sharedColumns(table, given))] : [];
    }),
  );
  return {
    table: { id, name: table.name, ...(table.timeZone && { timeZone: table.timeZone }), columns, rows, shared: true },
    relatedTables: {},
    revision,
    sourceBoardName: name,
    grantRevision: Math.max(...grants.map(({ grantedAt }) => grantedAt)),
  };
}

/** People are named, and never told by their ids. */
function sharedRow(store: Store, table: Table, row: Row, [first, ...columns]: readonly Column[]): Row {
  // The text is made from the table's own first column, since `first` already claims to be a text
  // and no longer shows how the name comes about.
  const values: Row['values'] = { [first!.id]: cellText(table, row, table.columns[0]!) };
  const displayValues: Record<string, string> = {};
  for (const { id, type } of columns) {
    // Empty cells are left out altogether, whereas 0 and false are values and go along.
    const value = stored(row, id);
    if (value === undefined || value === null || value === '') continue;
    if (holds(type) === 'person')
      displayValues[id] = accountName(store, String(value)) ?? 'Unavailable workspace person';
    else values[id] = value;
  }
  return { id: row.id, values, displayValues };
}

/** Nothing for a deleted board. */
const boardName = (store: Store, id: string): string | undefined =>
  store.get<{ name: string }>('SELECT name FROM boards WHERE id = ? AND deleted_at IS NULL', id)?.name;
