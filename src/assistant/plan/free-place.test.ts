/*
 * Checks where new things land on a board and which part of the view panels leave over. An empty
 * scene gives exact places; a crowded one only has to give a clear spot not too far off.
 */
import { expect, test } from 'vitest';
import { scene } from '../../../tests/notation.ts';
import { freePlaces, uncovered } from './free-place.ts';

const view = { x: 0, y: 0, w: 1200, h: 800 };
const note = { w: 320, h: 220 };

test('one thing lies in the middle, several in a grid around it', () => {
  expect(freePlaces(scene(''), [note], view)).toEqual([{ x: 440, y: 290 }]);
  expect(freePlaces(scene(''), [note, note, note, note], view)).toEqual([
    { x: 260, y: 160 },
    { x: 620, y: 160 },
    { x: 260, y: 420 },
    { x: 620, y: 420 },
  ]);
});

test('where all that is seen is full, the next free place is taken', () => {
  const full = scene('');
  // It reaches past the left edge only, so it does not contain the view and counts as an obstacle.
  full.items.push({ ...scene('a0,0').items[0]!, x: -100, y: 10, w: 1280, h: 780 });
  const [place] = freePlaces(full, [note], view);
  const isClear = place!.x >= 1180 || place!.x + note.w <= -100 || place!.y >= 790 || place!.y + note.h <= 10;
  expect(isClear).toBe(true);
  expect(Math.hypot(place!.x - 440, place!.y - 290)).toBeLessThan(900);
});

test('of a view the part counts that panels leave free', () => {
  // Left of it 620 * 800 = 496000 stay free, above it 1200 * 370 = 444000, so the left part wins.
  const conversation = { x: 620, y: 370, w: 560, h: 410 };
  expect(uncovered(view, [conversation])).toEqual({ x: 0, y: 0, w: 620, h: 800 });
  expect(uncovered(view, [{ x: 0, y: 0, w: 0, h: 0 }])).toEqual(view);
});
