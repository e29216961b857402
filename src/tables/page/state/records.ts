// The records that the view shows, in their order: searched, filtered, sorted and grouped once for each state of the
// table and the view, however often they are asked for.

import { sameMembers } from '../../../model/shared.ts';
import { holds, scheduleTypes } from '../../field-types.ts';
import { Failure, withCalculationCache } from '../../formulas/calculation-scope.ts';
import { type Column, type Row, stored, type Table, type Value } from '../../table.ts';
import { compareCells } from '../../values/cell-order.ts';
import { cellResult } from '../../values/cell-values.ts';
import { filterRows } from '../../views/filters.ts';
import { groupRows, type RecordGroup } from '../../views/record-groups.ts';
import { boardNow } from '../board/objects.ts';
import { display } from '../cells/display.ts';
import { drawnText, yesOrNo } from '../cells/drawn-text.ts';
import { found } from './search.ts';
import { place, state, table } from './tables.ts';
import { newRows, type View, view } from './view.ts';

export type Shown = {
  readonly groups: readonly RecordGroup[];
  /** Those of all groups, one after the other, also of collapsed ones. */
  readonly rows: readonly Row[];
  /** Those that aren't folded away. */
  readonly unfolded: readonly Row[];
  /** Where a record stands among the unfolded ones, by its id. */
  readonly places: ReadonlyMap<string, number>;
  readonly columns: readonly Column[];
};

let last: { readonly home: string; readonly from: readonly unknown[]; view: View; readonly shown: Shown } | undefined;

/** The records that the user is at, as they were when he came to them. */
let held: ReadonlyMap<string, Row> = new Map();
let heldFor = '';

/**
 * Whatever is changed in these, they stay in view and where they are until the user is at other `cells`, or the view has
 * other settings. Only another section counts at once.
 */
export function holdRecords(cells: string, ids: readonly string[]): void {
  const { unfolded, places } = shown();
  const rowOf = (id: string): Row | undefined => unfolded[places.get(id) ?? -1];
  const next = new Map(cells === heldFor ? held : []);
  for (const id of ids) {
    const row = held.get(id) ?? rowOf(id);
    if (row) next.set(id, row);
  }
  // One that was changed goes where it belongs: the list is worked out anew.
  if ([...held].some(([id, row]) => !next.has(id) && rowOf(id) !== row)) last = { ...last!, from: [undefined] };
  held = next;
  heldFor = cells;
}

/** Another object whenever a record or a field is another one, or what they are calculated from. */
export function shown(): Shown {
  const { rows, columns, sections, timeZone } = table();
  const { members, relatedTables = {} } = state!;
  const read = columns.some(({ type }) => holds(type) === 'records') ? Object.values(relatedTables) : [];
  const board =
    [table(), ...read].some(({ columns }) =>
      columns.some(({ type }) => ofBoard.has(type) || holds(type) === 'asset'),
    ) && boardNow();
  const from = [rows, columns, sections, timeZone, members, relatedTables, board];
  // Copies of a board have the same records.
  const home = `${place!.key} ${table().id}`;
  const isAlike = last?.home === home && showAlike(last.view, view);
  if (isAlike) last!.view = view;
  else held = new Map();
  const isSame = isAlike && last!.from.every((part, at) => part === from[at]);
  if (!isSame) last = { home, from, view, shown: withCalculationCache(() => work(table(), view)) };
  return last!.shown;
}

/** These show names and notes of the board. */
const ofBoard: ReadonlySet<Column['type']> = new Set<Column['type']>(['filename', 'linked', 'notes']);

/** What settles which records and fields are shown, and where. */
const telling = [
  ...(['query', 'filters', 'logic', 'assignees', 'sortColumn', 'sortDirection'] as const),
  ...(['groupBy', 'sections', 'collapsed', 'hidden', 'view'] as const),
];

/** Whether two views show the same records and fields, if in other sizes. */
export const showAlike = (a: View, b: View): boolean =>
  a === b || telling.every((key) => a[key] === b[key] || JSON.stringify(a[key]) === JSON.stringify(b[key]));

function work(table: Table, view: View): Shown {
  const { query, sortColumn, sortDirection = 1, hidden } = view;
  /** Records by what the view takes in their place. */
  const now = new Map<Row, Row>();
  const all = table.rows.map((row) => {
    const before = held.get(row.id);
    if (!before || before === row || before.sectionId !== row.sectionId) return row;
    now.set(before, row);
    return before;
  });
  let rows = found(table, all, query);
  const sorted = table.columns.find(({ id }) => id === sortColumn);
  if (sorted) rows = rows.toSorted((a, b) => compareCells(table, a, b, sorted, display) * sortDirection);
  rows = filterRows(table, rows, view, (row, column) => filteredBy(row, column));
  const { assignees = [] } = view;
  const people = table.columns.filter(({ type }) => holds(type) === 'person');
  // Without such a field, nothing would show how to see the records again.
  if (view.view === 'schedule' && assignees.length && people.length)
    rows = rows.filter((row) => people.some(({ id }) => assignees.includes(stored(row, id) as string)));
  const present = new Set(rows);
  const added = all.filter((row) => newRows.has(row.id) && !present.has(row));
  const groups = groupRows(table, [...rows, ...added], view);
  const grouped = view.sections ? undefined : table.columns.find(({ id }) => id === view.groupBy);
  if (grouped) for (const group of groups) group.name = headingOf(group, grouped);
  if (now.size) for (const group of groups) group.rows = group.rows.map((row) => now.get(row) ?? row);
  const columns = kept(table.columns.filter(({ id }) => !hidden.includes(id)));
  const collapsed = new Set(view.collapsed);
  const open = groups.filter(({ key, hidden: isHidden }) => !isHidden && !collapsed.has(key));
  const unfolded = open.flatMap((group) => group.rows);
  return {
    ...{ groups, columns, unfolded },
    rows: groups.flatMap((group) => group.rows),
    places: new Map(unfolded.map(({ id }, at) => [id, at])),
  };
}

const headingOf = ({ key, name, rows }: RecordGroup, column: Column): string => {
  if (holds(column.type) === 'tick') return yesOrNo(key);
  return (key && drawnText(rows[0]!, column)) || name;
};

/** The last list of fields, if it is still the same: the header needs no drawing then. */
function kept(columns: Column[]): readonly Column[] {
  const before = last?.shown.columns;
  return before && sameMembers(before, columns) ? before : columns;
}

/** Filters compare numbers, ticks and dates as values, everything else as what its cells show. */
function filteredBy(row: Row, column: Column): Value {
  const value = cellResult(table(), row, column);
  const isCompared = typeof value === 'number' || typeof value === 'boolean' || scheduleTypes.has(column.type);
  return isCompared && !(value instanceof Failure) ? value : display(row, column);
}
