// What the conversation's page leaves the next one when it moves between the board and its own window.

import { demand, type Fields, isObject } from '../../model/reading.ts';

/** In characters of its JSON. */
const largest = 32_000_000;

export function requireMovable(view: unknown): asserts view is Fields {
  const fits = isObject(view) && JSON.stringify(view).length <= largest;
  demand(fits, 'Assistant view is too large to move. Remove an attachment first.');
}
