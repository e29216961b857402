/*
 * Checks which widget records `validate` accepts, what it keeps of them and with which sentence it
 * refuses the others.
 */
import { expect, test } from 'vitest';
import { validate } from './widget.ts';

const code = (more: object = {}) => ({ version: 1, html: '<p>', css: '', js: '', ...more });

test('a widget record holds its code and how it is shown, and nothing else', () => {
  expect(validate(code({ extra: 1 }))).toEqual(code());
  // Exactly 100,000 characters still pass; the table below has one more and is refused.
  expect(validate(code({ presentation: 'content', js: 'x'.repeat(100_000) })).presentation).toBe('content');
});

// Only a missing appearance counts as none: an empty string and null are refused.
test.each([
  [undefined, 'Unsupported widget.'],
  [code({ version: 2 }), 'Unsupported widget.'],
  [code({ js: 'x'.repeat(100_001) }), 'Widget code must be under 100,000 characters per editor.'],
  [code({ css: null }), 'Widget code must be under 100,000 characters per editor.'],
  [code({ presentation: '' }), 'Invalid widget appearance.'],
  [code({ presentation: null }), 'Invalid widget appearance.'],
])('widget %# is refused', (value, sentence) => {
  expect(() => validate(value)).toThrow(sentence);
});
