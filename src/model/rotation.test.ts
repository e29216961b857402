/*
 * Checks the box around a turned box, and the angle of an object turned by the pointer, against
 * numbers worked out by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { rotationAngle, rotationStart, turnedBounds } from './rotation.ts';

test('a turned box needs the room that its corners reach', () => {
  const box = { x: 0, y: 0, w: 40, h: 20 };
  assert.deepEqual(turnedBounds(box), box);
  // A quarter turn swaps 40 and 20 about the centre (20, 10), so x is 20 - 10.
  const { x, y, w, h } = turnedBounds(box, 90);
  assert.deepEqual([x, y, w, h].map(Math.round), [10, -10, 20, 40]);
});

test('an object follows the pointer round its centre, or comes to rest on an eighth of a turn', () => {
  const start = rotationStart({ x: -10, y: -10, w: 20, h: 20, rotation: 30 }, { x: 50, y: 0 });
  // The pointer goes from 0 to 20 degrees: 30 + 20 = 50, which snaps to 45.
  const pointer = { x: 50 * Math.cos(Math.PI / 9), y: 50 * Math.sin(Math.PI / 9) };
  assert.equal(Math.round(rotationAngle(start, start.center, pointer)), 50);
  assert.equal(rotationAngle(start, start.center, pointer, true), 45);
});
