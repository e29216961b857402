// What each field type accepts in a stored cell. Every cell of a table meets its rule at every save, so a
// rule is made once per field and takes the usual value along the shortest way.

import { isObject, isText } from '../../model/reading.ts';
import { holds, readonlyTypes } from '../field-types.ts';
import { isSharedLink, isWebAddress } from '../records/shared-links.ts';
import { type Column, cellTextLimit, type Range, type Source, type Value, validId } from '../table.ts';
import { dateOnly, toInstant } from '../values/dates.ts';
import { isFilled, isSet } from './refusal.ts';

export type CellRule = {
  /** The value as the table keeps it, or nothing when the field refuses it. */
  readonly read: (value: unknown) => Value | undefined;
  /** What a refusal names, where that says more than the usual sentence. */
  readonly property?: string;
  readonly reason?: string;
};

export const textRule: CellRule = keep((value) => isText(value, cellTextLimit));

/** The rule of a field. `members` are the people whom person fields may name. */
export function cellRule(column: Column, members: ReadonlySet<string>): CellRule {
  if (readonlyTypes.has(column.type)) return keep(() => false);
  switch (holds(column.type)) {
    case 'choice':
      return keep(isOptionOf(column));
    case 'choices':
      return keep((value) => isSet(value, 50, isOptionOf(column)));
    case 'person':
      return keep((value) => isText(value, cellTextLimit) && members.has(value));
    case 'records':
      return keep((value) => isSet(value, column.multiple === false ? 1 : 100, validId));
    case 'pictures':
      return keep((value) => isSet(value, 30, validId));
    case 'asset':
      return keep(validId);
    case 'tick':
      return keep((value) => typeof value === 'boolean');
    case 'link':
      return keep(isLink);
    case 'source':
      return { read: readSource };
    case 'day':
      return keep(dateOnly);
    case 'days':
      return keep(
        (value) => isObject(value) && dateOnly(value.start) && dateOnly(value.end) && value.start <= value.end,
      );
    case 'timecode':
      return keep((value) => isTimecode(value, column.fps));
    case 'number':
      return { ...keep(Number.isFinite), property: 'values', reason: 'Use a finite number.' };
    case 'seconds':
      return {
        ...keep((value) => Number.isFinite(value) && Number(value) >= 0),
        property: 'values',
        reason: 'Use a finite number of zero or more seconds.',
      };
    case 'moment':
      return { read: toInstant, property: 'value', reason: 'Use an ISO date/time with a timezone offset.' };
    case 'moments':
      return { read: readInstants };
    case 'text':
      return textRule;
    case 'result':
      return keep(() => false);
  }
}

/** "HH:MM:SS:FF" with frames below the rounded frame rate. */
export function isTimecode(value: unknown, fps = 24): value is string {
  return (
    typeof value === 'string' &&
    /^\d\d:[0-5]\d:[0-5]\d:\d{2,3}$/.test(value) &&
    Number(value.slice(9)) < Math.round(fps)
  );
}

/** A source value with what belongs to it and nothing else. */
export function readSource(value: unknown): Source | undefined {
  if (!isObject(value)) return undefined;
  const { provider, url, itemId, assetId, name } = value;
  if (provider === 'quillfen')
    return url === undefined && validId(itemId) && validId(assetId) && isFilled(name, 300)
      ? { provider, itemId, assetId, name }
      : undefined;
  return isWebAddress(url) && isSharedLink(provider, url) ? ({ provider, url } as Source) : undefined;
}

function keep(accepts: (value: unknown) => boolean): CellRule {
  return { read: (value) => (accepts(value) ? (value as Value) : undefined) };
}

function isOptionOf({ options = [] }: Column): (value: unknown) => value is string {
  const known = new Set<unknown>(options);
  return (value): value is string => known.has(value);
}

function isLink(value: unknown): boolean {
  return isObject(value) ? isWebAddress(value['url']) && isText(value['label'], 300) : isWebAddress(value);
}

function readInstants(value: unknown): Range | undefined {
  if (!isObject(value)) return undefined;
  const start = toInstant(value['start']);
  const end = toInstant(value['end']);
  if (start === undefined || end === undefined || start > end) return undefined;
  return { start, end };
}
