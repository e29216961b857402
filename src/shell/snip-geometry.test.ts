/*
 * Checks pixelCrop against crops worked out by hand, then its two refusals, for size and for
 * unusable numbers.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { pixelCrop } from './snip-geometry.ts';

test('a selection on a screen cuts out the pixels under it, however it was drawn', () => {
  const screen = { w: 1000, h: 500 };
  const capture = { w: 2000, h: 1000 };
  const crop = { x: 200, y: 100, width: 200, height: 100 };
  assert.deepEqual(pixelCrop({ x: 100, y: 50, w: 100, h: 50 }, screen, capture), crop);
  assert.deepEqual(pixelCrop({ x: 200, y: 100, w: -100, h: -50 }, screen, capture), crop);
  // Held within the view, y runs from 490.2 to 500; at 1.5 pixels per unit, 735.3 rounds down to
  // 735.
  assert.deepEqual(pixelCrop({ x: -50, y: 490.2, w: 60, h: 90 }, screen, { w: 1500, h: 750 }), {
    x: 0,
    y: 735,
    width: 15,
    height: 15,
  });
  const small = { message: 'Drag a larger area to capture.' };
  assert.throws(() => pixelCrop({ x: 0, y: 0, w: 2.9, h: 50 }, screen, capture), small);
  // Size counts after clipping to the screen: 999 to 1049 leaves 1, below 3.
  assert.throws(() => pixelCrop({ x: 999, y: 0, w: 50, h: 50 }, screen, capture), small);
  const invalid = { message: 'Invalid capture selection.' };
  assert.throws(() => pixelCrop({ x: Number.NaN, y: 0, w: 50, h: 50 }, screen, capture), invalid);
  assert.throws(() => pixelCrop({ x: 0, y: 0, w: 50, h: 50 }, screen, { w: 0, h: 9 }), invalid);
});
