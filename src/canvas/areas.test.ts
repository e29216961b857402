/*
 * Compares `Areas` with a plain search through all boxes, after random series of putting, moving
 * and dropping up to ten records.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import type { Rect } from '../model/scene.ts';
import { Areas } from './areas.ts';

const touches = (a: Rect, b: Rect): boolean =>
  a.x <= b.x + b.w && b.x <= a.x + a.w && a.y <= b.y + b.h && b.y <= a.y + a.h;

test('finds everything that an area touches, wherever it has been before', () => {
  const place = fc.integer({ min: -5000, max: 5000 });
  // All sides stay below 4096, so every box lands in the same grid; the places spread over its
  // cells from -2 to 1.
  const side = fc.integer({ min: 0, max: 3000 });
  const box = fc.record({ x: place, y: place, w: side, h: side });
  // Each record lies where it was put last, or nowhere.
  const puts = fc.array(fc.tuple(fc.nat(9), fc.option(box)), { maxLength: 30 });
  fc.assert(
    fc.property(puts, box, (puts, area) => {
      const areas = new Areas<number>();
      const boxes = new Map<number, Rect>();
      for (const [id, box] of puts)
        if (box) {
          areas.put(id, box);
          boxes.set(id, box);
        } else {
          areas.drop(id);
          boxes.delete(id);
        }
      const found = areas.in(area);
      const wanted = [...boxes].filter(([, box]) => touches(box, area)).map(([id]) => id);
      // `in` may find too much, so what merely lies close is filtered out first. A record found
      // twice would still fail, and so would one that has been dropped.
      expect(found.filter((id) => wanted.includes(id)).sort()).toEqual(wanted.sort());
      expect(found.every((id) => boxes.has(id))).toBe(true);
    }),
  );
});
