/*
 * Replaces the core with a stub that notes which ids each call asks for, to show that a picture
 * out of sight rests in the queue while the user is busy and that the visible ones share a single
 * call.
 */
import { expect, test, vi } from 'vitest';
import type { Asset } from '../../model/scene.ts';
import { stillAddress } from './small-stills.ts';

test('what the user doesn’t see waits while he needs the computer, and what he sees comes at once', async () => {
  const asked: string[][] = [];
  vi.stubGlobal('window', globalThis);
  vi.stubGlobal('board', {
    stills: async (list: [string, number][]) => {
      asked.push(list.map(([id]) => id));
      return { ok: true, value: list.map(([id]) => `data:${id}`) };
    },
  });
  let isMoving = true;
  const wish = (id: string, isSeen: boolean) =>
    stillAddress({ id, url: id } as Asset, 200, { isWanted: () => true, mayWait: () => isMoving && !isSeen });
  const all = [wish('oak', true), wish('ash', false), wish('elm', true)];
  expect(await Promise.all([all[0], all[2]])).toEqual(['data:oak', 'data:elm']);
  expect(asked).toEqual([['oak', 'elm']]);
  // The queue's own timer looks at 'ash' again, so nothing has to be called here.
  isMoving = false;
  expect(await all[1]).toBe('data:ash');
});
