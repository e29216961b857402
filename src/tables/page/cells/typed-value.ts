// Values of cells as people write them. Files and the clipboard have their plain form.

import { typedDate, typedNumber, writtenDate, writtenNumber } from '../../../page/typed.ts';
import { holds } from '../../field-types.ts';
import type { Column, Value } from '../../table.ts';
import { dateOnly } from '../../values/dates.ts';
import { plainValue } from '../../values/values.ts';

/** What was typed into a field, or copied elsewhere, as `coerce` reads it. */
export function typedValue(column: Column, typed: string): string {
  switch (holds(column.type)) {
    case 'number':
      return typedNumber(amountIn(typed, column));
    case 'seconds':
      return typedNumber(typed);
    case 'day':
      return typedDate(typed);
    case 'days':
      return typed
        .split(/([→|])/)
        .map((part) => typedDate(part))
        .join('');
    case 'tick':
      // Spreadsheets speak their user's language.
      return typed
        .replace(/^(wahr|vrai|vero|verdadero|waar)$/i, 'true')
        .replace(/^(falsch|faux|falso|onwaar)$/i, 'false');
    default:
      return typed;
  }
}

/** Without its currency. Spreadsheets put what is owed in brackets, and a dash with blanks for nothing. */
function amountIn(typed: string, { format, currency = 'USD' }: Column): string {
  const own = format === 'currency' ? [...currencyMarks(currency), currency] : [];
  const bare = [...own, /\p{Sc}/u].reduce<string>((text, mark) => text.replace(mark, ''), typed);
  if (/^\s*-\s+$/.test(bare)) return '0';
  const amount = bare.trim().replace(/^\((.*)\)$/, '-$1');
  return /\d/.test(amount) ? amount : typed;
}

const currencyMarks = (currency: string): string[] =>
  new Intl.NumberFormat(undefined, { style: 'currency', currency })
    .formatToParts(0)
    .flatMap(({ type, value }) => (type === 'currency' ? value : []));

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
