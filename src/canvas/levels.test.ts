/*
 * Checks relevel by writing its answers back into a map through `settle`, which also tells how
 * many levels had to change. Random orders, with items leaving and coming back, must end in rising
 * levels within the limit, and a board of 5000 must get by with one change.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { relevel, topLevel } from './levels.ts';

const settle = (order: readonly string[], levels: Map<string, number>): number => {
  const changed = relevel(order, levels);
  for (const [id, level] of changed) levels.set(id, level);
  return changed.size;
};

test('levels rise with the order, whatever happened to it', () => {
  const ids = Array.from({ length: 30 }, (_, i) => `i${i}`);
  const orders = fc.array(fc.shuffledSubarray(ids, { minLength: 1 }), { minLength: 1, maxLength: 20 });
  fc.assert(
    fc.property(orders, (all) => {
      const levels = new Map<string, number>();
      for (const order of all) {
        settle(order, levels);
        for (const id of levels.keys()) if (!order.includes(id)) levels.delete(id);
        const now = order.map((id) => levels.get(id)!);
        expect(now.every((level, i) => level > (now[i - 1] ?? 0) && level <= topLevel)).toBe(true);
      }
    }),
  );
});

test('on a full board a raise and its undo each change one level', () => {
  const order = Array.from({ length: 5000 }, (_, i) => `i${i}`);
  const levels = new Map<string, number>();
  settle(order, levels);
  // i10 goes from level 11 to 5001, the next free one; the undo finds 11 still free between 10 and
  // 12.
  const raised = [...order.slice(0, 10), ...order.slice(11), 'i10'];
  expect(settle(raised, levels)).toBe(1);
  expect(settle(order, levels)).toBe(1);
});
