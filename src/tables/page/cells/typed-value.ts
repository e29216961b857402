// Values of cells as people write them. Files and the clipboard have their plain form.

import { typedDate, typedNumber, writtenDate, writtenNumber } from '../../../page/typed.ts';
import { holds } from '../../field-types.ts';
import type { Column, Value } from '../../table.ts';
import { dateOnly } from '../../values/dates.ts';
import { plainValue } from '../../values/values.ts';

/** What was typed into a field, or copied elsewhere, as `coerce` reads it. */
export function typedValue({ type }: Column, typed: string): string {
  switch (holds(type)) {
    case 'number':
    case 'seconds':
      return typedNumber(typed);
    case 'day':
      return typedDate(typed);
    case 'days':
      return typed
        .split(/([→|])/)
        .map((part) => typedDate(part))
        .join('');
    default:
      return typed;
  }
}

/** The value, to be changed in a field. */
export function writtenValue({ type }: Column, value: Value | undefined): string {
  const plain = plainValue(value);
  switch (holds(type)) {
    case 'number':
    case 'seconds':
      return writtenNumber(plain);
    case 'day':
      return dateOnly(plain) ? writtenDate(plain) : plain;
    default:
      return plain;
  }
}
