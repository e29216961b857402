/*
 * Checks that the short notation for boards survives being read, validated and written again, and
 * that a word it can't read is refused.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { scene, text } from '../../tests/notation.ts';
import { validateScene } from './scene-validation.ts';

test('a board is read from a line and written as the same line', () => {
  const line = 'a0 !b200,50 c-1.5@h ~s10 !~t0,5@g #g #h40@g';
  assert.equal(text(validateScene(scene(line))), line);
  assert.deepEqual(scene('!b200,50').items[0], {
    id: 'b',
    type: 'image',
    name: 'b',
    x: 200,
    y: 50,
    w: 100,
    h: 100,
    locked: true,
  });
  // The message names only the word that failed, not the whole line.
  assert.throws(() => scene('a0 b:5'), { message: 'No board can be read from "b:5".' });
});
