/*
 * Checks which of two stacked items a click selects when the upper one shows a half-transparent
 * picture. The picture is made here, served to the page from a made-up address and entered among
 * the board's assets; each case then shows both items, clicks and reads the selected ids.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { prepare } from '../../../../tests/page.ts';
import { item } from '../../../../tests/small-scene.ts';

declare const boardScene: typeof import('../board/scene.ts');

const board = await openBoard();
const { page } = board;

/** A red picture of 1000 × 500 whose right half is clear. */
const half = await sharp({ create: { width: 500, height: 500, channels: 4, background: '#ff0000' } })
  .extend({ right: 500, background: '#00000000' })
  .png()
  .toBuffer();
const address = 'http://pelmedia.localhost/half.png';
// Answered here, so no server is needed. The header allows a page from another origin to read the
// pixels, which a canvas would otherwise refuse.
await page.route(address, (route) =>
  route.fulfill({ body: half, contentType: 'image/png', headers: { 'Access-Control-Allow-Origin': '*' } }),
);
await prepare(
  page,
  (url) => boardScene.assets.set('half', { id: 'half', name: 'half.png', type: 'image', url, hasAlpha: true }),
  address,
);

/**
 * The ids are joined with commas, so a single name also proves that nothing else is selected, and
 * an empty string means no selection.
 */
const selected = () =>
  page
    .locator('.reference.selected')
    .evaluateAll((all) => all.map((each) => (each as HTMLElement).dataset['id']).join());
const click = async (x: number, y: number): Promise<string> => {
  await page.mouse.click(x, y);
  await board.frame();
  return selected();
};

test('clicks reach what lies below the clear part of a locked picture, and only of a locked one', async () => {
  // Spans 300 to 700 across, so red turns to clear at 500: 350 hits the red half and 600 the clear
  // one.
  const above = item('above', { assetId: 'half', x: 300, y: 200, w: 400, h: 200, locked: true });
  const below = item('below', { x: 300, y: 200, w: 400, h: 200 });
  await board.show({ items: [below, above] });
  await page.locator('.clicks-through').waitFor({ state: 'attached' });
  expect(await click(350, 300)).toBe('above');
  expect(await click(600, 300)).toBe('below');
  // The press went through the locked picture, which therefore stays on top.
  expect((await board.scene()).items.map(({ id }) => id)).toEqual(['below', 'above']);

  // Upside down, the clear half is on the left.
  await board.show({ items: [below, { ...above, rotation: 180 }] });
  await page.locator('.clicks-through').waitFor({ state: 'attached' });
  expect(await click(350, 300)).toBe('below');

  await board.show({ items: [below, { ...above, locked: false }] });
  // The same point that reached the lower item before now selects the upper one, clear or not, as
  // it is no longer locked.
  expect(await click(600, 300)).toBe('above');
  expect(await page.locator('.clicks-through').count()).toBe(0);
});
