/*
 * Checks with worked numbers how an item is fitted into the stage and how a guide of another ratio
 * is centred.
 */
import { expect, test } from 'vitest';
import { guideBox, stageCamera } from './stage.ts';

// Less 12, the stage leaves 800 by 500. 800 / 1600 = 0.5 is below 500 / 900, so the width decides.
test('an item fills the stage, or stands in its middle at the chosen zoom', () => {
  const stage = { x: 100, y: 50, w: 812, h: 512 };
  const box = { x: 1000, y: 1000, w: 1600, h: 900 };
  expect(stageCamera(box, stage)).toEqual({ x: 506 - 900, y: 306 - 725, z: 0.5 });
  expect(stageCamera(box, stage, 2)).toEqual({ x: 506 - 3600, y: 306 - 2900, z: 2 });
});

test('a guide lies in the middle of its item', () => {
  const size = { w: 1600, h: 900 };
  expect(guideBox(size, 1)).toEqual({ x: 350, y: 0, w: 900, h: 900 });
  const wide = guideBox(size, 2.35);
  expect([wide.h, wide.y].map((value) => value.toFixed(2))).toEqual(['680.85', '109.57']);
});
