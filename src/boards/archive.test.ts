/*
 * Checks `portableSceneName` against pairs of a board's name and the stem it must give.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { portableSceneName } from './archive.ts';

test('a board of any name gets a file name that every system takes', () => {
  // ".pelliton" passes as a stem, then loses its ending and is empty: hence "Untitled". "console"
  // only begins like a device's name.
  const names = [
    ['', 'Untitled'],
    ['con', 'Untitled'],
    ['LPT1.old', 'Untitled'],
    ['console', 'console'],
    ['.pelliton', 'Untitled'],
    ['Trip: "Norway"?', 'Trip- -Norway--'],
    ['Trip.PELLITON', 'Trip'],
    ['Trip. . ', 'Trip'],
    ['x'.repeat(200), 'x'.repeat(120)],
  ] as const;
  for (const [name, stem] of names) assert.equal(portableSceneName(name), `${stem}.pelliton`);
  assert.equal(portableSceneName(), 'Untitled.pelliton');
});
