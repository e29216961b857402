// What a filter can ask of each type of field, and how its conditions read.

import { holds, optionTypes } from '../field-types.ts';
import { Failure } from '../formulas/calculation-scope.ts';
import { relationTarget } from '../formulas/relations.ts';
import type { Column, Member, Row, Table } from '../table.ts';
import { cellResult, valueText } from '../values/cell-values.ts';
import type { ViewFilter } from './view-config.ts';

export const conditionLimit = 20;

/**
 * Filters store the id, and `conditionText` looks it up here to find the label.
 */
export type Operator = readonly [id: string, label: string];
export type FilterChoice = { readonly id: string; readonly name: string };

const emptiness: readonly Operator[] = [
  ['empty', 'Is empty'],
  ['not-empty', 'Is not empty'],
];
const equality: readonly Operator[] = [
  ['equals', 'Is'],
  ['not-equals', 'Is not'],
];
const sizes: readonly Operator[] = [
  ['greater', 'Greater than'],
  ['less', 'Less than'],
];
const contains: Operator = ['contains', 'Contains'];

/** Whether the values of a field are picked from a list. */
export const isSelectionField = ({ type }: Column): boolean =>
  optionTypes.has(type) || holds(type) === 'person' || holds(type) === 'records';

/** In the order in which they are offered. */
export function filterOperators({ type, multiple }: Column): readonly Operator[] {
  // Shared by the fields whose values are picked. 'Contains all of' is offered only where a cell
  // can hold several values.
  const picked = (takesSeveral: boolean): readonly Operator[] => {
    const all: readonly Operator[] = takesSeveral ? [['all-of', 'Contains all of']] : [];
    return [['any-of', 'Contains any of'], ...all, ['not-any', 'Contains none of'], ...emptiness];
  };
  // Decided by what the type holds, not by the type itself, so types that hold the same kind of
  // value share their operators.
  switch (holds(type)) {
    case 'choice':
    case 'person':
      return picked(false);
    case 'choices':
      return picked(true);
    case 'records':
      // A relation without the setting counts as multiple; only an explicit `false` takes
      // 'Contains all of' away.
      return picked(multiple !== false);
    case 'day':
    case 'days':
    case 'moment':
    case 'moments':
      return [['equals', 'Is'], ['before', 'Before'], ['after', 'After'], ...emptiness];
    case 'number':
    case 'seconds':
      return [...equality, ...sizes, ...emptiness];
    case 'tick':
      return [['equals', 'Is'], ...emptiness];
    case 'result':
      // A result may turn out as text or as a number, so it gets the operators of both, but a
      // rollup goes without 'Contains'.
      return [...(type === 'rollup' ? [] : [contains]), ...equality, ...sizes, ...emptiness];
    case 'text':
    case 'timecode':
    case 'link':
    case 'asset':
    case 'source':
    case 'pictures':
      return [contains, ...equality, ...emptiness];
  }
}

/**
 * The short label is for a condition in words, as `conditionText` uses it; the long one also says
 * that the filter compares names.
 */
const namedOperators: Readonly<Record<string, readonly [short: string, long: string]>> = {
  contains: ['Contains', 'Contains name text (existing filter)'],
  equals: ['Is', 'Name is (existing filter)'],
  'not-equals': ['Is not', 'Name is not (existing filter)'],
};

/** Conditions from before values could be picked compare the names of what is selected. */
export function namedOperator(column: Column, { operator = '', value, values }: ViewFilter) {
  // A list in `values`, even an empty one, marks a condition on picked ids. An empty text in
  // `value` still counts as a comparison of names.
  if (!isSelectionField(column) || values || value === undefined) return undefined;
  // The operator comes from a stored filter, and a plain lookup would also find inherited keys
  // such as `constructor`.
  return Object.hasOwn(namedOperators, operator) ? namedOperators[operator] : undefined;
}

/**
 * An operator that is undefined or unknown counts as taking a value.
 */
export const takesValue = (operator: string | undefined): boolean => operator !== 'empty' && operator !== 'not-empty';

/** What can be picked. Of another table's records, those that are known here. */
export function filterChoices(table: Table, column: Column, members: readonly Member[] = []): FilterChoice[] {
  // The order matters: people come from `members` and records from the related table, so only what
  // remains reads the column's own options, where the option text is both id and name.
  if (holds(column.type) === 'person') return members.map(({ id, name }) => ({ id, name }));
  if (holds(column.type) !== 'records') return (column.options ?? []).map((option) => ({ id: option, name: option }));
  const target = relationTarget(table, column);
  return target ? recordChoices(target) : [];
}

/** `failed` names a record whose first field can't be worked out. */
export function recordChoices(table: Table, failed = (_: Row) => '#ERROR'): FilterChoice[] {
  const [primary] = table.columns;
  // The id identifies a choice, so records with equal names stay separate choices. A failed
  // calculation gets the text from `failed` and doesn't stop the list.
  return table.rows.map((row) => {
    const value = primary ? cellResult(table, row, primary) : '';
    return {
      id: row.id,
      name: (value instanceof Failure ? failed(row) : valueText(table, row, primary!, value)) || 'Untitled',
    };
  });
}

export const unavailable = 'Unavailable selection';

/** A condition in words; nothing for one on a field that is gone. */
export function conditionText(table: Table, filter: ViewFilter, members: readonly Member[] = []) {
  const column = table.columns.find(({ id }) => id === filter.column);
  if (!column) return undefined;
  const { operator = '', value = '', values } = filter;
  // Names are tried first because the operators for picked values include none of those three ids.
  // An id found in neither place is shown as it stands.
  const label =
    namedOperator(column, filter)?.[0] ?? filterOperators(column).find(([id]) => id === operator)?.[1] ?? operator;
  if (!takesValue(operator)) return { field: column.name, operator: label, value: '' };
  // Built only for picked values, as listing another table's records means working out each one's
  // first field. With r1 named Alpha and r9 gone, the ids r1 and r9 read 'Alpha, Unavailable
  // selection'.
  const names = values && new Map(filterChoices(table, column, members).map(({ id, name }) => [id, name]));
  return {
    field: column.name,
    operator: label,
    value: values ? values.map((id) => names!.get(id) ?? unavailable).join(', ') : value,
  };
}
