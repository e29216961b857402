// The one text form of a cell. It is what people search for, sort by, copy and export. Never fails.

import { holds } from '../../field-types.ts';
import { Failure } from '../../formulas/calculation-scope.ts';
import type { Column, Row } from '../../table.ts';
import { cellResult, namedValue, valueText } from '../../values/cell-values.ts';
import { table } from '../state/tables.ts';

export function display(row: Row, column: Column): string {
  const value = cellResult(table(), row, column);
  if (value instanceof Failure) return `#ERROR: ${value.error.message}`;
  if (value && holds(column.type) === 'moment')
    return `${valueText(table(), row, column, value)} ${table().timeZone ?? 'UTC'}`;
  switch (column.type) {
    case 'created':
    case 'modified':
      return value ? new Date(value as string | number).toLocaleString() : '';
    default:
      return valueText(table(), row, column, namedValue(table(), row, column, value));
  }
}
