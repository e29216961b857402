// What people type and paste, turned into what a field stores.

import { isolated } from '../../model/isolated.ts';
import { holds, readonlyTypes } from '../field-types.ts';
import { isWebAddress } from '../records/shared-links.ts';
import { type Column, cellTextLimit, type Member, type Value } from '../table.ts';
import { isTimecode } from '../validation/cell-rules.ts';
import { isSet } from '../validation/refusal.ts';
import { dateOnly, dateRange, instant } from './dates.ts';
import { readNumber } from './values.ts';

/** The stored form of an input; '' is the empty cell. */
export function coerce(column: Column, input: unknown, members: readonly Member[] = []): Value {
  const name = isolated(column.name);
  // Comes before the test for blank text, so a read-only field can't be emptied either.
  if (readonlyTypes.has(column.type)) throw new Error(`${name} is read only.`);
  // Null, undefined and an empty list all end up as '', the empty cell, whereas 0 becomes '0' and
  // goes on to its field type.
  const text = String(input ?? '').trim();
  if (text === '') return '';
  switch (holds(column.type)) {
    case 'pictures':
      return listOf(input, 30) ?? fail('Use completion photo uploads for this record.');
    case 'records':
      return (
        listOf(input, column.multiple === false ? 1 : 100) ??
        fail('Use the linked-record picker and stable record IDs.')
      );
    case 'source':
    case 'asset':
      return fail('Use the source/asset picker to link media.');
    case 'number':
      // The sign is dropped without dividing: 50% is stored as 50. In other number fields the sign
      // stays and the text is refused.
      return readNumber(column.format === 'percent' ? text.replace(/%$/, '') : text) ?? fail(`Invalid ${name}`);
    case 'seconds':
      return readDuration(text) ?? fail(`Invalid ${name}`);
    case 'tick':
      if (/^(?:true|yes|1)$/i.test(text)) return true;
      return /^(?:false|no|0)$/i.test(text) ? false : fail(`Use true/false for ${name}`);
    case 'choice':
      return optionOf(column, text) ?? fail(`Unknown option for ${name}: ${isolated(text)}`);
    case 'choices': {
      const options = column.options ?? [];
      // In a list each entry is one tag, even with a comma in it; only text is split. Repeats are
      // removed after the lookup, so two spellings of one option count once.
      const tags = Array.isArray(input)
        ? input.map((tag) => String(tag).trim()).filter(Boolean)
        : namesIn(text, options);
      return [...new Set(tags.map((tag) => optionOf(column, tag) ?? fail(`Unknown tag for ${name}`)))];
    }
    case 'person': {
      // An id goes before a name, and a name counts only when exactly one member has it.
      if (members.some(({ id }) => id === text)) return text;
      const named = members.filter((member) => member.name === text);
      return named.length === 1 ? named[0]!.id : fail(`Choose a board member for ${name}`);
    }
    case 'day':
      return dateOnly(text) ? text : fail(`Use YYYY-MM-DD for ${name}`);
    case 'days': {
      // Null is also of type 'object', but it has already left as blank text.
      if (typeof input === 'object') return dateRange(input);
      const ends = splitRange(text) ?? fail('Use YYYY-MM-DD → YYYY-MM-DD.');
      if (!dateOnly(ends.start) || !dateOnly(ends.end)) fail(`Use YYYY-MM-DD for ${name}`);
      // Dates written YYYY-MM-DD sort as text in calendar order, so comparing strings is enough. A
      // range of one day passes.
      return ends.start <= ends.end ? ends : fail('End date precedes start.');
    }
    case 'moment':
      return instant(text);
    case 'moments':
      return dateRange(typeof input === 'object' ? input : (splitRange(text) ?? {}), true);
    case 'timecode':
      return isTimecode(text, column.fps) ? text : fail('Use HH:MM:SS:FF at the column frame rate.');
    case 'link':
      return { url: webAddress(text), label: '' };
    case 'text':
    case 'result':
      return text.length <= cellTextLimit ? text : fail('Cell text is too long.');
  }
}

/**
 * The return type `never` lets this stand after `??` where a value is expected.
 */
function fail(message: string): never {
  throw new Error(message);
}

/** The option that a trimmed text means: options may begin or end with blanks. */
function optionOf({ options = [] }: Column, text: string): string | undefined {
  // An exact match goes first. What is returned is the option as the column has it, blanks
  // included, so 'Blue' can yield ' Blue'.
  return options.includes(text) ? text : options.find((option) => option.trim() === text);
}

/**
 * The names that stand in a text with commas between them, without blanks around them. A name may have commas itself: the
 * longest known one is meant.
 */
export function namesIn(text: string, known: Iterable<string>): string[] {
  const all = new Set([...known].map((name) => name.trim()));
  // The most pieces that a known name splits into, and at least 1, so that the loop below moves on
  // even when no names are known.
  const most = Math.max(1, ...[...all].map((name) => name.split(',').length));
  const pieces = text.split(',');
  const names: string[] = [];
  // With 'Red, dark' known, `most` is 2. 'Blue, Red, dark, Red' then tries 'Blue, Red', falls back
  // to 'Blue', takes 'Red, dark' whole and ends with 'Red'.
  for (let from = 0; from < pieces.length; ) {
    let length = Math.min(most, pieces.length - from);
    const name = () =>
      pieces
        .slice(from, from + length)
        .join(',')
        .trim();
    // A single piece is taken whether known or not; refusing unknown names is left to the caller.
    while (length > 1 && !all.has(name())) length--;
    if (name()) names.push(name());
    from += length;
  }
  return names;
}

function listOf(input: unknown, longest: number): readonly string[] | undefined {
  return isSet(input, longest, (entry): entry is string => typeof entry === 'string') ? [...input] : undefined;
}

/** Seconds, or minutes and seconds, or hours, minutes and seconds. */
function readDuration(text: string): number | undefined {
  // A blank part is 0, so 1::30 is 3630 seconds. An unreadable part becomes NaN, which fails `>=
  // 0` below just as a negative one does.
  const parts = text.split(':').map((part) => (part.trim() === '' ? 0 : (readNumber(part) ?? Number.NaN)));
  if (parts.length > 3 || !parts.every((part) => part >= 0)) return undefined;
  // Each part moves the total up by a factor of 60: 1:30 is 1 × 60 + 30 = 90. Parts may exceed 59,
  // so 1:90 is 150.
  return parts.reduce((total, part) => total * 60 + part, 0);
}

/**
 * Anything but exactly two parts gives undefined. The parts may be blank, so the callers still
 * have to check them as dates.
 */
function splitRange(text: string): { start: string; end: string } | undefined {
  const parts = text.split(/[→|]/).map((part) => part.trim());
  return parts.length === 2 ? { start: parts[0]!, end: parts[1]! } : undefined;
}

/**
 * `URL` is used only to read the protocol; the text is returned as typed, not in the parser's
 * normalised form.
 */
function webAddress(text: string): string {
  let protocol: string;
  try {
    ({ protocol } = new URL(text));
  } catch (cause) {
    throw new Error('Invalid link.', { cause });
  }
  if (protocol !== 'http:' && protocol !== 'https:') fail('Use an HTTP(S) link.');
  return isWebAddress(text) ? text : fail('Invalid link.');
}
