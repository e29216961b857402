// How the grid sorts records by a field: numbers as numbers, moments by time, everything else as people read it.

import { holds } from '../field-types.ts';
import { Failure } from '../formulas/calculation-scope.ts';
import { type Column, type Range, type Row, stored, type Table, type Value } from '../table.ts';
import { cellResult } from './cell-values.ts';
import { isList, plainValue, withoutNoise } from './values.ts';

/** In a reader's order, with runs of digits by their number. One for all: making it is slow, comparing isn't. */
const natural = new Intl.Collator(undefined, { numeric: true });
const plain = new Intl.Collator();

/** Below 0 when `a` comes first. `display` gives the text that a cell shows. */
export function compareCells(
  table: Table,
  a: Row,
  b: Row,
  column: Column,
  display: (row: Row, column: Column) => string,
): number {
  if (holds(column.type) === 'tick') return Number(isTicked(a, column)) - Number(isTicked(b, column));
  const left = cellResult(table, a, column);
  const right = cellResult(table, b, column);
  const asShown = () => natural.compare(display(a, column), display(b, column));
  if (left instanceof Failure || right instanceof Failure) return asShown();
  if (isEmpty(left) || isEmpty(right)) return Number(isEmpty(left)) - Number(isEmpty(right));
  return compareValues(left, right, column) ?? asShown();
}

/** A box that was never ticked looks like one that isn't any more. */
const isTicked = (row: Row, { id }: Column): boolean => stored(row, id) === true;

function isEmpty(value: Value): boolean {
  return value === null || value === '' || (isList(value) && value.length === 0);
}

/** Nothing where the values have no order but that of their texts. */
function compareValues(left: Value, right: Value, { type, fps = 24 }: Column): number | undefined {
  if (typeof left === 'number' && typeof right === 'number') return withoutNoise(left) - withoutNoise(right);
  switch (holds(type)) {
    case 'result':
      return isList(left) && isList(right) ? compareLists(left, right) : undefined;
    case 'moment':
      return Date.parse(left as string) - Date.parse(right as string);
    case 'days':
    case 'moments': {
      const [a, b] = [left, right] as [Range, Range];
      return plain.compare(a.start, b.start) || plain.compare(a.end, b.end);
    }
    case 'timecode':
      return framesOf(left as string, fps) - framesOf(right as string, fps);
    default:
      return undefined;
  }
}

/** By the first values that differ. */
function compareLists(left: readonly Value[], right: readonly Value[]): number {
  for (const [at, a] of left.entries()) {
    const b = right[at];
    if (b === undefined) return 1;
    const order =
      typeof a === 'number' && typeof b === 'number'
        ? withoutNoise(a) - withoutNoise(b)
        : natural.compare(plainValue(a), plainValue(b));
    if (order) return order;
  }
  return left.length - right.length;
}

function framesOf(timecode: string, fps: number): number {
  const [hours, minutes, seconds, frames] = timecode.split(':').map(Number) as [number, number, number, number];
  return ((hours * 60 + minutes) * 60 + seconds) * Math.round(fps) + frames;
}
