// For tests: plans as a confused or malicious model could write them.

import fc from 'fast-check';

/** Mostly what fits, and else anything that JSON can say. */
export const mostly = (...fitting: unknown[]): fc.Arbitrary<unknown> =>
  fc.oneof(
    { weight: 6, arbitrary: fc.constantFrom(...fitting) },
    { weight: 1, arbitrary: fc.constantFrom(undefined, null, '', 'x', '__proto__', 5, -1, 0.5, true, [], {}, [null]) },
  );

/** Ids that are there, if there are any. */
export const idsAt = (records: readonly { readonly id: string }[] = [], places: readonly number[]): string[] => [
  ...new Set(places.map((place) => records[place % records.length]?.id ?? 'gone')),
];

/**
 * Tries each plan on what is given, which must stay as it is. The result passes, or it is refused in a sentence
 * meant for the reader. Answers how many passed.
 */
export function attempt(given: unknown, plans: readonly (() => unknown)[]): number {
  const before = JSON.stringify(given);
  let passed = 0;
  for (const plan of plans)
    try {
      plan();
      passed++;
    } catch (error) {
      if ((error as Error).name !== 'Error') throw error;
    }
  if (JSON.stringify(given) !== before) throw new Error('What was given has changed.');
  return passed;
}
