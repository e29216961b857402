/*
 * Runs the placement arithmetic by itself, without a page: each case lays a few changes over one
 * empty window of 1280 by 720.
 */
import { expect, test } from 'vitest';
import { type Around, dockPlace } from './dock-place.ts';

const window: Around = { width: 1280, height: 720, table: false, taken: 0 };
/**
 * Ends below 640, the height less 80, so it pushes the dock aside; ending at exactly 640 it
 * doesn't.
 */
const rail = { left: 12, right: 60, bottom: 702 };

// The bar that ends at 410 leaves 600 - 12 - 410 - 12 = 166 beside it, under 180, so the dock goes
// above it: 720 - 664 + 12 = 68.
test.each<[string, Partial<Around>, [left: number, right: number, bottom: number, isConstrained: boolean]]>([
  ['nothing beside it', {}, [24, 24, 20, false]],
  ['tools that reach down to it', { side: rail }, [72, 24, 20, false]],
  ['tools that end above it', { side: { ...rail, bottom: 640 } }, [24, 24, 20, false]],
  [
    'tables at the left, however short',
    { table: true, side: { left: 0, right: 180, bottom: 300 } },
    [192, 24, 20, false],
  ],
  ['a table with a scroll bar', { table: true, records: { bottom: 688, scrollbar: 12 } }, [24, 24, 64, false]],
  ['the chat', { taken: 352 }, [24, 364, 20, false]],
  ['hardly any window beside the chat', { width: 500, taken: 480 }, [12, 432, 16, true]],
  ['a bar in the middle', { bars: [{ top: 664, right: 750 }] }, [762, 24, 20, false]],
  ['a bar in the middle of a narrow window', { width: 600, bars: [{ top: 664, right: 410 }] }, [24, 12, 68, false]],
])('%s', (_, around, [left, right, bottom, isConstrained]) => {
  expect(dockPlace({ ...window, ...around })).toEqual({ left, right, bottom, isConstrained });
});
