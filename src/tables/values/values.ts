// What can be said of any value of a cell, whatever its type.

import type { Column, Value } from '../table.ts';
import { clockText } from './dates.ts';

/** How the value reads: in cells, in names built from other fields, when copied. */
export function plainValue(value: Value | undefined): string {
  if (value === undefined || value === null) return '';
  if (typeof value !== 'object') return String(value);
  if (isList(value)) return value.map(plainValue).join(', ');
  const { name, url, start, end } = value as { name?: string; url?: string; start?: string; end?: string };
  return name || url || [start, end].filter(Boolean).join(' → ');
}

/** As `plainValue`, with moments as the clocks of the zone show them. */
export function readText(value: Value | undefined, zone?: string): string {
  if (typeof value === 'string') return clockText(value, zone) ?? value;
  if (isList(value)) return value.map((each) => readText(each, zone)).join(', ');
  if (typeof value !== 'object' || value === null || !('start' in value)) return plainValue(value);
  return plainValue({ start: readText(value.start, zone), end: readText(value.end, zone) });
}

/** Sums of fractions end in digits that mean nothing. */
export const withoutNoise = (number: number): number =>
  Number.isInteger(number) || !Number.isFinite(number) ? number : Number(number.toPrecision(15));

/** `Array.isArray`, which doesn't tell readonly lists from records. */
export function isList(value: Value | undefined): value is readonly Value[] {
  return Array.isArray(value);
}

/** The values, with those of a list in its place. */
export function flattened(values: readonly Value[]): Value[] {
  const flat: Value[] = [];
  for (const value of values)
    if (isList(value)) for (const each of value) flat.push(each);
    else flat.push(value);
  return flat;
}

/** The number that a text as a whole spells. */
export function readNumber(text: string): number | undefined {
  // `Number` reads white space as 0.
  const number = text.trim() === '' ? Number.NaN : Number(text);
  return Number.isFinite(number) ? number : undefined;
}

/** A number as its field shows it to this user. Everything else reads as it is. */
export function formatNumber(
  value: Value | undefined,
  { format, decimals, separator, currency = 'USD' }: Partial<Column>,
): string {
  if (typeof value !== 'number' || !Number.isFinite(value)) return plainValue(value);
  const key = [format === 'currency' && currency, decimals, separator].join();
  let shown = numberFormats.get(key);
  if (!shown) {
    const digits = Number.isInteger(decimals) ? decimals : undefined;
    shown = new Intl.NumberFormat(undefined, {
      useGrouping: separator !== false,
      minimumFractionDigits: digits,
      maximumFractionDigits: digits ?? 10,
      ...(format === 'currency' && { style: 'currency', currency }),
    });
    numberFormats.set(key, shown);
  }
  return `${shown.format(value)}${format === 'percent' ? '%' : ''}`;
}
/** Making one takes longer than using it a hundred times. */
const numberFormats = new Map<string, Intl.NumberFormat>();
