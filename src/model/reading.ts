// Small questions to values that come from files, peers and other processes and can be anything.

export type Fields = Readonly<Record<string, unknown>>;

const none: Fields = {};

/** The fields of a record; none if it isn't one. */
export const fields = (value: unknown): Fields =>
  typeof value === 'object' && value !== null ? (value as Fields) : none;

/** A record that is no list. */
export const isObject = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const isList = (value: unknown, longest = Infinity): value is readonly unknown[] =>
  Array.isArray(value) && value.length <= longest;

/** The texts in a list; none if it isn't one. */
export const textsIn = (value: unknown): string[] => (isList(value) ? value.filter((each) => isText(each)) : []);

/** Lengths of texts count UTF-16 units. */
export const isText = (value: unknown, longest = Infinity): value is string =>
  typeof value === 'string' && value.length <= longest;

/** A finite number, from `least` to `most`. */
export const isWithin = (value: unknown, least: number, most: number): value is number =>
  Number.isFinite(value) && (value as number) >= least && (value as number) <= most;

export const isFlag = (value: unknown): value is boolean => typeof value === 'boolean';

export const isOneOf = <Known>(value: unknown, known: readonly Known[]): value is Known =>
  known.includes(value as Known);

/** What a JSON text says; `undefined` if it is none. */
export function readJson(text: unknown): unknown {
  try {
    return isText(text) ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

/** Refuses with the sentence unless it holds. */
export function demand(holds: boolean, sentence: string): asserts holds {
  if (!holds) throw new Error(sentence);
}

/**
 * Signs that can't be seen, and those that turn around what follows: by them a program reads like a picture, and a name
 * reverses the sentence that it stands in.
 */
export const misleading = /[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu;
