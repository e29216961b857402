// What a search looks through: all that the cells of a record show. The texts of a record that stayed the same are kept,
// but for those that depend on other records, on the board or on people.

import { folded } from '../../../text/folded.ts';
import { type FieldType, readonlyTypes, referenceTypes } from '../../field-types.ts';
import type { Column, Row, Table } from '../../table.ts';
import { boardNow } from '../board/objects.ts';
import { display } from '../cells/display.ts';
import { drawnText } from '../cells/drawn-text.ts';

/** Between two cells, where nobody's search reaches across. */
const between = '\n';
const elsewhere: ReadonlySet<FieldType> = new Set([...referenceTypes, ...readonlyTypes]);

let own = new WeakMap<Row, string>();
/** The others, as long as the table and the board are the same. */
let now = new WeakMap<Row, string>();
let searched: Table | undefined;
let board: unknown;
let fields: readonly Column[] = [];
let zone: string | undefined;

export function found(table: Table, rows: Row[], query: string): Row[] {
  const wanted = folded(query);
  if (!wanted) return rows;
  if (searched !== table || board !== boardNow()) now = new WeakMap();
  searched = table;
  board = boardNow();
  if (fields !== table.columns || zone !== table.timeZone) own = new WeakMap();
  fields = table.columns;
  zone = table.timeZone;
  // The primary field may be worked out for some records only.
  const [primary, ...others] = table.columns;
  const kept = others.filter(({ type }) => !elsewhere.has(type));
  const read = [primary!, ...others.filter(({ type }) => elsewhere.has(type))];
  const has = (texts: WeakMap<Row, string>, columns: readonly Column[]) => (row: Row) => {
    let text = texts.get(row);
    if (text === undefined) texts.set(row, (text = textOf(row, columns)));
    return text.includes(wanted);
  };
  const [isIn, isShown] = [has(own, kept), has(now, read)];
  return rows.filter((row) => isIn(row) || isShown(row));
}

const textOf = (row: Row, columns: readonly Column[]): string => folded(columns.flatMap(textsOf(row)).join(between));

/** As it is copied, and as it is drawn. */
const textsOf = (row: Row) => (column: Column) => [...new Set([display(row, column), drawnText(row, column)])];
