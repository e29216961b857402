/*
 * Checks initials for names with brackets, quotes, Japanese letters, and signs alone.
 */
import { expect, test } from 'vitest';
import { initials } from './initials.ts';

test.each([
  ['Odile Brandt (Salt & Clay)', 'OB'],
  ['(Ilse) “Ana”', 'IA'],
  ['田中 太郎', '田太'],
  ['& -', ''],
])('%s', (name, letters) => expect(initials(name)).toBe(letters));
