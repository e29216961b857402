// What people read in a cell, in the notation of their country. What is stored, copied or exported goes by `display`.

import { isolated } from '../../../model/isolated.ts';
import { writtenDate } from '../../../page/typed.ts';
import { holds, readonlyTypes } from '../../field-types.ts';
import { compactLink } from '../../records/shared-links.ts';
import { type Column, type Link, type Range, type Row, stored } from '../../table.ts';
import { dateOnly } from '../../values/dates.ts';
import { formatNumber, plainValue } from '../../values/values.ts';
import { display } from './display.ts';

/** `plain` gives what isn't written in any other way. */
export function drawnText(row: Row, column: Column, plain = display): string {
  const value = stored(row, column.id);
  if (!value || readonlyTypes.has(column.type)) return plain(row, column);
  switch (holds(column.type)) {
    case 'day':
      return dateText(value);
    case 'days':
      return rangeText(value);
    case 'number':
      return formatNumber(value, column);
    case 'seconds':
      return formatNumber(value, { separator: false });
    case 'link':
      return compactLink(value as Link).label;
    default:
      return plain(row, column);
  }
}

/** What a tick says in words. */
export const yesOrNo = (value: unknown): string => (value === true || value === 'true' ? 'Yes' : 'No');

/** As the user's country writes it. */
export const dateText = (value: unknown): string =>
  dateOnly(value) ? writtenDate(value) : plainValue(value as string);

export function rangeText(value: unknown): string {
  const { start, end } = Object(value) as Partial<Range>;
  return start && end ? [start, end].map((day) => isolated(dateText(day))).join(' → ') : '';
}
