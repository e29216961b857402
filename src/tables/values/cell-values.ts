// The value of any cell, stored or worked out. A cell that can't be worked out fails with a sentence, and so does
// every cell that reads it.

import { isolated } from '../../model/isolated.ts';
import { holds, linkReadingTypes } from '../field-types.ts';
import { Failure, openScope, withCalculationCache } from '../formulas/calculation-scope.ts';
import { parseFormula } from '../formulas/formula.ts';
import { evaluateFormula, wholeFailures } from '../formulas/formula-evaluation.ts';
import { namesFor, recordLinkValue, relationName } from '../formulas/relations.ts';
import { type Column, linkedIds, own, type PrimaryCell, type Row, stored, type Table, type Value } from '../table.ts';
import { instantText } from './dates.ts';
import { isList, plainValue, readText, withoutNoise } from './values.ts';

/**
 * A step is a cell, or so many letters of what was made of others: such texts and lists could grow without end. To read
 * long ones over and over takes time as well, though less for a text.
 */
const stepLimit = 100_000;
const lettersPerStep = 200;
const lettersReadPerStep = 2000;
const unknownPerson = 'Unavailable workspace person';
const circular = new Failure(new Error(wholeFailures.circular));
const overBudget = new Failure(new Error(wholeFailures.budget));

/** The cell's value, or its failure. */
export function cellValue(table: Table, row: Row, column: Column): Value {
  const result = cellResult(table, row, column);
  if (result instanceof Failure) throw result.error;
  return result;
}

/** As `cellValue`, with the failure as an answer. */
export function cellResult(table: Table, row: Row, column: Column): Value | Failure {
  const scope = openScope();
  if (!scope) return withCalculationCache(() => cellResult(table, row, column));
  const tableScope = scope.of(table);
  const cells = tableScope.cellsOf(row);
  const place = tableScope.placeOf(column);
  const known = cells[place];
  if (known !== undefined) return known;
  // Not remembered, so that cells read before keep their values.
  if (++scope.steps > stepLimit) return overBudget;
  // Whoever meets this cell while it is being worked out has gone round in a circle.
  cells[place] = circular;
  try {
    const value = calculate(table, row, column);
    const more = value === stored(row, column.id) ? 0 : Math.floor(letters(value) / lettersPerStep);
    scope.steps += more;
    return (cells[place] = more && scope.steps > stepLimit ? overBudget : value);
  } catch (error) {
    return (cells[place] = failureOf(error));
  }
}

/** The value of a cell that another one is made of: what people see there, whatever is stored. */
function partValue(table: Table, row: Row, column: Column): Value {
  const value = exact(namedValue(table, row, column, cellValue(table, row, column)));
  const scope = openScope()!;
  scope.steps += Math.floor(letters(value) / (isList(value) ? lettersPerStep : lettersReadPerStep));
  if (scope.steps > stepLimit) throw overBudget.error;
  return value;
}

/** The cell's value, with names in place of ids. */
export function namedValue(table: Table, row: Row, { type }: Column, value: Value): Value {
  const names = namesFor(table);
  switch (holds(type)) {
    case 'person':
      return (!table.shared && value && names.person?.(value as string)) || value;
    case 'asset':
      return (value && names.object?.({ id: value as string, kind: 'item' })) || '';
  }
  switch (type) {
    case 'linked':
      return (row.links ?? []).map((link) => names.object?.(link) ?? 'Unavailable');
    case 'filename':
      return value || (names.file?.(row) ?? '');
    case 'notes':
      return names.notes?.(row) ?? '';
    case 'group':
      return table.sections?.find(({ id }) => id === row.sectionId)?.name ?? '';
    case 'created':
    case 'modified':
      return (value && instantText(new Date(value as string | number).getTime())) || value;
    default:
      return value;
  }
}

/** The cell's value as a text; none if there is no value. */
export function cellText(table: Table, row: Row, column: Column): string {
  const result = cellResult(table, row, column);
  return result instanceof Failure ? '' : valueText(table, row, column, namedValue(table, row, column, result));
}

/** How the cell's value reads. What somebody has written stays as it is. */
export const valueText = (table: Table, row: Row, column: Column, value: Value): string =>
  typeof value !== 'object' && value === stored(row, column.id) && holds(column.type) !== 'moment'
    ? plainValue(value)
    : readText(exact(value), table.timeZone);

function exact(value: Value): Value {
  if (isList(value)) return value.map(exact);
  return typeof value === 'number' ? withoutNoise(value) : value;
}

const letters = (value: Value): number =>
  typeof value === 'string' ? value.length : isList(value) ? value.reduce(addLetters, 0) : 0;
/** What isn't a text has its place in the list too. */
const addLetters = (sum: number, value: Value): number => sum + 10 + letters(value);

/** A chain of linked cells can be longer than the stack is deep. */
function failureOf(error: unknown): Failure {
  return error instanceof RangeError ? overBudget : new Failure(error as Error);
}

function calculate(table: Table, row: Row, column: Column): Value {
  if (linkReadingTypes.has(column.type)) return recordLinkValue(table, row, column, partValue);
  switch (holds(column.type)) {
    case 'records':
      return linkedIds(row, column).map((id) => relationName(table, column, id, partValue));
    case 'pictures': {
      const count = linkedIds(row, column).length;
      return count ? `${count} photo(s)` : '';
    }
    case 'person':
      // The service names everybody, also those whom it doesn't know any more.
      if (table.shared) return row.displayValues ? (own(row.displayValues, column.id) ?? '') : unknownPerson;
  }
  switch (column.type) {
    case 'filename':
      return fileName(table, row);
    case 'created':
    case 'modified':
    case 'createdBy':
    case 'modifiedBy':
      return row.audit?.[column.type] ?? '';
  }
  const mode = column.id === table.columns[0]?.id ? row.primaryCell : undefined;
  if (mode?.mode === 'builder') return builtName(table, row, mode);
  if (mode?.mode === 'formula' || (column.type === 'formula' && !mode))
    return formula(
      mode?.formula ?? column.formula!,
      (name) => {
        const part = fieldNamed(table, name);
        const value = partValue(table, row, part);
        return value === '' ? emptyValue(part) : value;
      },
      table.timeZone,
    );
  return stored(row, column.id) ?? '';
}

/** What a formula reads in an empty cell of this field. A text would join what comes after it: nothing, 5 and 3 would be 53. */
function emptyValue({ type }: Column): Value {
  // A box that was never ticked looks like one that isn't any more.
  if (holds(type) === 'tick') return false;
  return ['number', 'seconds'].includes(holds(type)) || type === 'rollup' ? null : '';
}

/** The value of a formula, which is parsed once per scope. */
export function formula(text: string, lookup: (field: string) => Value, zone?: string): Value {
  const known = openScope()?.formulas;
  let parsed = known?.get(text);
  if (!parsed) {
    try {
      parsed = parseFormula(text);
    } catch (error) {
      parsed = failureOf(error);
    }
    known?.set(text, parsed);
  }
  if (parsed instanceof Failure) throw parsed.error;
  return evaluateFormula(parsed, lookup, zone);
}

function fieldNamed(table: Table, name: string): Column {
  const column = openScope()!.of(table).columns.get(name);
  if (!column) throw new Error(`Unknown or ambiguous field: ${isolated(name)}`);
  return column;
}

/** What file systems refuse in names; everything before the space is a control character. */
const unsafeInNames = /[<>:"/\\|?*]|[^ -\uffff]/g;

/** A name made of other fields that any file may have. */
function builtName(table: Table, row: Row, { columns, separator = '_' }: PrimaryCell & { mode: 'builder' }): string {
  const name = columns
    .flatMap((id) => table.columns.find((column) => column.id === id) ?? [])
    .map((column) =>
      readText(partValue(table, row, column), table.timeZone)
        .replace(unsafeInNames, '')
        .trim(),
    )
    .filter(Boolean)
    .join(separator);
  let end = name.length;
  while (end > 0 && /[.\s]/.test(name[end - 1]!)) end--;
  return name.slice(0, end);
}

function fileName(table: Table, row: Row): string {
  const name = row.versions?.at(-1)?.name;
  if (name) return name;
  for (const { id, type } of table.columns) {
    const source = holds(type) === 'source' && stored(row, id);
    if (source && typeof source === 'object' && 'name' in source && source.name) return source.name;
  }
  return '';
}
