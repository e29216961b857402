/*
 * Checks how many columns growing numbers of people get in a wide and in a narrow window.
 */
import { expect, test } from 'vitest';
import { columnsFor } from './tile-grid.ts';

test('people are seen as large as the window allows', () => {
  const window = { w: 858, h: 500 };
  const narrow = { w: 300, h: 500 };
  const counts = [1, 2, 3, 4, 6, 9, 12];
  // Two people here: one column gives tiles 328 wide (246 high, times 4/3), two columns give 425,
  // so two win.
  expect(counts.map((people) => columnsFor(people, window))).toEqual([1, 2, 2, 2, 3, 3, 4]);
  expect(counts.map((people) => columnsFor(people, narrow))).toEqual([1, 1, 1, 1, 2, 2, 2]);
});
