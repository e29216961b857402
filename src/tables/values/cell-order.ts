// How the grid sorts records by a field: numbers as numbers, moments by time, everything else as people read it.

import { Failure } from '../formulas/calculation-scope.ts';
import type { Column, Range, Row, Table, Value } from '../table.ts';
import { cellResult } from './cell-values.ts';
import { plainValue } from './values.ts';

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
  const left = cellResult(table, a, column);
  const right = cellResult(table, b, column);
  const asShown = () => natural.compare(display(a, column), display(b, column));
  if (left instanceof Failure || right instanceof Failure) return asShown();
  if (isEmpty(left) || isEmpty(right)) return Number(isEmpty(left)) - Number(isEmpty(right));
  return compareValues(left, right, column) ?? asShown();
}

function isEmpty(value: Value): boolean {
  return value === null || value === '';
}

/** Nothing where the values have no order but that of their texts. */
function compareValues(left: Value, right: Value, { type, fps = 24 }: Column): number | undefined {
  switch (type) {
    case 'number':
    case 'duration':
    case 'count':
    case 'created':
    case 'modified':
    case 'formula':
      return typeof left === 'number' && typeof right === 'number' ? left - right : undefined;
    case 'rollup':
      if (typeof left === 'number' && typeof right === 'number') return left - right;
      return plain.compare(plainValue(left), plainValue(right));
    case 'checkbox':
      return Number(left) - Number(right);
    case 'datetime':
      return Date.parse(left as string) - Date.parse(right as string);
    case 'daterange':
    case 'datetimerange': {
      const [a, b] = [left, right] as [Range, Range];
      return plain.compare(a.start, b.start) || plain.compare(a.end, b.end);
    }
    case 'timecode':
      return framesOf(left as string, fps) - framesOf(right as string, fps);
    default:
      return undefined;
  }
}

function framesOf(timecode: string, fps: number): number {
  const [hours, minutes, seconds, frames] = timecode.split(':').map(Number) as [number, number, number, number];
  return ((hours * 60 + minutes) * 60 + seconds) * Math.round(fps) + frames;
}
