/*
 * Holds the names in icons.ts to the symbols in icons.svg, in the same order and without gaps or
 * doubles.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { iconNames } from './icons.ts';

test('every icon that can be named has one drawing', () => {
  const drawings = readFileSync(new URL('icons.svg', import.meta.url), 'utf8').matchAll(/<symbol id="icon-(\w+)"/g);
  expect([...drawings].map(([, name]) => name)).toEqual(iconNames.join(' ').split(' '));
});
