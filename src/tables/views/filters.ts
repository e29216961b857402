// Which records a view shows. Conditions on selections look at the ids that a record stores, all others at what its
// cells show.

import { folded } from '../../text/folded.ts';
import { holds, numericTypes, scheduleTypes, timedTypes } from '../field-types.ts';
import { type Column, type Range, type Row, stored, type Table, type Value } from '../table.ts';
import { dateOnly, localTimestamp, toInstant, zonedInstant } from '../values/dates.ts';
import { plainValue, readNumber, withoutNoise } from '../values/values.ts';
import type { ViewFilter, ViewOptions } from './view-config.ts';

type GetValue = (row: Row, column: Column) => Value | undefined;
type Condition = (row: Row) => boolean;

/** The rows that pass, in their order. Conditions on fields that are gone don't count. */
export function filterRows(
  table: Table,
  rows: readonly Row[],
  { filters = [], logic }: ViewOptions,
  getValue: GetValue = (row, column) => stored(row, column.id),
): Row[] {
  const conditions = filters.flatMap((filter): Condition[] => {
    const column = table.columns.find(({ id }) => id === filter.column);
    if (!column) return [];
    if (filter.values) return [(row) => isChosen(stored(row, column.id), filter)];
    const test = valueTest(column, filter, table.timeZone);
    return [(row) => test(getValue(row, column))];
  });
  // With no conditions `some` would be false for every row, so an 'any' view without filters would
  // come out empty.
  if (conditions.length === 0) return [...rows];
  return rows.filter((row) =>
    logic === 'any' ? conditions.some((holds) => holds(row)) : conditions.every((holds) => holds(row)),
  );
}

/**
 * Works on a list of ids, whether the cell holds several, one or none. An empty cell passes
 * 'not-any' but fails 'any-of' and 'all-of' once something is chosen.
 */
function isChosen(value: Value | undefined, { operator, values = [] }: ViewFilter): boolean {
  const ids: readonly unknown[] = isEmpty(value) ? [] : Array.isArray(value) ? value : [value];
  // These two need no chosen ids, so they come before the check for an empty choice, which lets
  // every row through.
  if (operator === 'empty') return ids.length === 0;
  if (operator === 'not-empty') return ids.length > 0;
  // Nothing has been chosen yet.
  if (values.length === 0) return true;
  if (operator === 'not-any') return !values.some((id) => ids.includes(id));
  return operator === 'all-of' ? values.every((id) => ids.includes(id)) : values.some((id) => ids.includes(id));
}

const isEmpty = (value: Value | undefined) =>
  value === undefined || value === null || value === '' || (Array.isArray(value) && value.length === 0);

type Test = (value: Value | undefined) => boolean;

/**
 * Picks the comparison by type: timed fields compare instants for 'before' and 'after', schedule
 * fields check 'equals' against their whole range, and the rest compare text or numbers.
 */
function valueTest(column: Column, { operator, value: wanted = '' }: ViewFilter, zone = 'UTC'): Test {
  const isTimed = timedTypes.has(column.type);
  if (isTimed && (operator === 'before' || operator === 'after')) return timeTest(operator, momentOf(wanted, zone));
  if (operator === 'equals' && scheduleTypes.has(column.type))
    return (value) => isOn(rangeOf(value), wanted, isTimed ? zone : undefined);
  const test = textTest(operator, folded(wanted), numericTypes.has(column.type) ? readNumber(wanted) : undefined);
  if (holds(column.type) !== 'tick') return test;
  // A box that was never ticked looks like one that isn't any more.
  const unticked = operator === 'empty' || operator === 'not-empty' ? '' : false;
  // For the emptiness operators an unticked box becomes '', since false wouldn't count as empty;
  // for others it becomes false, which is compared as the text "false".
  return (value) => test(value === true || unticked);
}

/**
 * Looks at the start of a range alone. A missing start or an unresolved moment fails both
 * operators. Instants are compared as strings, which follows time only while both sides use the
 * same ISO layout.
 */
function timeTest(operator: 'before' | 'after', moment: string | undefined): Test {
  return (value) => {
    const start = toInstant(rangeOf(value).start);
    if (moment === undefined || start === undefined) return false;
    return operator === 'before' ? start < moment : start > moment;
  };
}

/** The instant that a condition names: a day, a reading of the table's clock, or an instant. */
function momentOf(text: string, zone: string): string | undefined {
  // A day stands for its first minute on the table's clock: 2026-03-08 in Berlin is 23:00 UTC on 7
  // March, so a start at 22:00 UTC that evening is before it.
  const reading = dateOnly(text) ? `${text}T00:00` : text;
  if (!/^\d{4}-\d\d-\d\dT\d\d:\d\d$/.test(reading)) return toInstant(text);
  try {
    return zonedInstant(reading, zone);
  } catch {
    // A clock change skips or repeats it.
    return undefined;
  }
}

/** With a zone, the range consists of instants. */
function isOn({ start, end }: Partial<Range>, wanted: string, zone?: string): boolean {
  if (!start || !wanted) return false;
  if (!dateOnly(wanted)) return start === wanted;
  const dayOf = (date: string) => (zone && toInstant(date) ? localTimestamp(date, zone).slice(0, 10) : date);
  // ISO days sort as text. In Berlin, 2026-03-07T22:00Z to 2026-03-09T01:00Z becomes 7 to 9 March,
  // so 8 March matches and 6 March doesn't; a range without an end covers its start day alone.
  return dayOf(start) <= wanted && wanted <= dayOf(end || start);
}

/** A single value is a range that ends where it starts. */
function rangeOf(value: Value | undefined): Partial<Range> {
  if (typeof value === 'object' && value !== null && 'start' in value) return value;
  return typeof value === 'string' ? { start: value, end: value } : {};
}

function numberOf(value: Value | undefined): number | undefined {
  const number = typeof value === 'string' ? readNumber(value) : value;
  return typeof number === 'number' ? withoutNoise(number) : undefined;
}

/** Where a number is asked for, "0.30" is 0.3. */
function textTest(operator: string | undefined, wanted: string, wantedNumber?: number): Test {
  const isWanted = (value: Value | undefined, text: string): boolean => {
    const number = wantedNumber === undefined ? undefined : numberOf(value);
    return number === undefined ? text === wanted : number === withoutNoise(wantedNumber!);
  };
  const isMet = (value: Value | undefined, text: string): boolean => {
    switch (operator) {
      case 'empty':
        return isEmpty(value);
      case 'not-empty':
        return !isEmpty(value);
      case 'equals':
        return isWanted(value, text);
      case 'not-equals':
        return !isWanted(value, text);
      case 'greater':
        // NaN makes either comparison false, so cells without a number pass neither. An empty
        // condition counts as 0: 12 is greater, 0 isn't.
        return (numberOf(value) ?? Number.NaN) > withoutNoise(Number(wanted));
      case 'less':
        return (numberOf(value) ?? Number.NaN) < withoutNoise(Number(wanted));
      case 'before':
        // An empty text sorts before all others and would otherwise pass.
        return text !== '' && text < wanted;
      case 'after':
        return text !== '' && text > wanted;
      // Reached by 'contains' and by a missing operator; an empty wanted text is part of every
      // text, so it passes all rows.
      default:
        return text.includes(wanted);
    }
  };
  return (value) => isMet(value, folded(plainValue(rangeOf(value).start ?? value)));
}
