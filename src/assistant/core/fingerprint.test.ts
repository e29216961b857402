/*
 * Compares digests of calls that differ in one respect at a time: key order must not matter, tool
 * and values must.
 */
import { expect, test } from 'vitest';
import { fingerprint } from './fingerprint.ts';

test('a call is the same in whatever order its keys stand', () => {
  const call = fingerprint('edit_board', { a: 1, b: { c: [1, 2], d: null } });
  expect(call).toMatch(/^[\da-f]{64}$/);
  expect(fingerprint('edit_board', { b: { d: null, c: [1, 2] }, a: 1 })).toBe(call);
  // Order inside an array is part of the value.
  expect(fingerprint('edit_board', { a: 1, b: { c: [2, 1], d: null } })).not.toBe(call);
  expect(fingerprint('query_board', { a: 1, b: { c: [1, 2], d: null } })).not.toBe(call);
});
