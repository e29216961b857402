// Pictures with so many pixels that a page could only show them by taking gigabytes.

import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { serveMedia } from '../../../../tests/media.ts';
import { prepare } from '../../../../tests/page.ts';
import { item } from '../../../../tests/small-scene.ts';
import type { Rect } from '../../../model/scene.ts';

/**
 * These names exist in the page, not in the test's process, so they may be used only inside
 * functions that page.evaluate runs there.
 */
declare const boardScene: typeof import('../board/scene.ts');
declare const budgets: typeof import('./budget.ts');
declare const boardCamera: typeof import('../board/camera.ts');

const board = await openBoard({ budgets: '../src/canvas/page/kinds/budget.ts' });
const { page } = board;
await serveMedia(page);
await prepare(page, () => {
  const url = 'pelmedia://asset/three-colors.gif';
  // The size comes from the record alone: 16,000 × 12,000 pixels shown on 800 × 600 of the board,
  // so 20 of the picture's pixels to each unit.
  boardScene.assets.set('large', {
    id: 'large',
    name: 'Scan.png',
    type: 'image',
    url,
    large: { w: 16_000, h: 12_000 },
  });
});
/**
 * Gathers the query strings of the media requests from here on. It isn't emptied between tests, so
 * the count of one below holds only in the first.
 */
const asked: string[] = [];
page.on('request', (request) => {
  const { host, search } = new URL(request.url());
  if (host === 'pelmedia.localhost') asked.push(search);
});

const scan = item('a', { type: 'image', name: 'Scan.png', assetId: 'large', x: 200, y: 150, w: 800, h: 600 });

/** The part that shows, in the picture's pixels, and where the page shows it. */
async function shownPart(): Promise<{ part: number[]; fit: number; box: Rect } | undefined> {
  // The sides are copied into a plain object, since the result has to be serialized on its way out
  // of the page.
  const shown = await page.evaluate(() => {
    const picture = document.querySelector('.part-in-view image');
    const { x, y, width: w, height: h } = picture?.getBoundingClientRect() ?? new DOMRect();
    return picture && { source: picture.getAttribute('href')!, box: { x, y, w, h } };
  });
  // The polls wait with toBeDefined, which null would satisfy at once, so a picture that isn't
  // there has to become undefined.
  if (!shown) return undefined;
  const { searchParams } = new URL(shown.source);
  const part = searchParams.get('part')!.split(',').map(Number);
  return { part, fit: Number(searchParams.get('fit')), box: shown.box };
}

test('a board with one picture of that size shows a still, and from close by the part in view', async () => {
  await board.show({ items: [scan] });
  await expect.poll(() => asked).toHaveLength(1);
  expect(asked[0]).toMatch('fit=800');
  // At zoom 10 the picture is 8000 × 6000 on the screen, and its corner lies at 200 · 10 - 4000 =
  // -2000 and 150 · 10 - 3000 = -1500, so the view falls well inside it.
  await page.evaluate(() => boardCamera.moveCamera({ x: -4000, y: -3000, z: 10 }));
  await expect.poll(shownPart).toBeDefined();
  const { part, fit, box } = (await shownPart())!;
  const [x, y, w, h] = part as [number, number, number, number];
  // Ten pixels of the screen for each of the board's, and two of the picture's for each of the screen's.
  const { w: width, h: height } = await page.evaluate(() => boardCamera.viewport);
  expect([box.x <= 0, box.y <= 0, box.x + box.w >= width, box.y + box.h >= height]).toEqual([true, true, true, true]);
  // The longer side is asked for at half its pixels: a part 3000 wide would come with fit=1500.
  expect(fit).toBe(Math.ceil(Math.max(w, h) / 2));
  expect(asked.every((search) => search.includes('fit='))).toBe(true);
  const offset = await page.evaluate(() => boardCamera.viewport);
  // Picture pixels are halved and moved by the corner of the item. A part that begins at x = 4000
  // is thus expected at 2000 + 2000 - 4000 = 0, the left edge of the view.
  for (const [seen, expected] of [
    [box.x - offset.x, x / 2 + 2000 - 4000],
    [box.y - offset.y, y / 2 + 1500 - 3000],
    [box.w, w / 2],
    [box.h, h / 2],
  ] as const)
    expect(Math.abs(seen - expected)).toBeLessThan(1);

  // From afar the still is enough.
  await page.evaluate(() => boardCamera.moveCamera({ x: 0, y: 0, z: 1 }));
  await expect.poll(shownPart).toBeUndefined();
});

test('on a full board each picture that is seen larger than a still has its part in view, selected or not', async () => {
  const others = Array.from({ length: 24 }, (_, at) => item(`n${at}`, { type: 'note', x: 9000 + at }));
  await board.show({ items: [scan, { ...scan, id: 'b' }, ...others] });
  // Zoom 2 brings both scans to the view's corner, 1600 × 1200 in size and so twice as wide as a
  // still of 800.
  await page.evaluate(() => boardCamera.moveCamera({ x: -400, y: -300, z: 2 }));
  await expect.poll(shownPart).toBeDefined();
  // The one below it is hidden: all parts together are as large as the view.
  expect(await page.evaluate(() => document.querySelector('[data-id=b] .part-in-view') !== null)).toBe(true);
  expect(await page.locator('.part-in-view').count()).toBe(1);
  await page.evaluate(() => budgets.budget.setActive(false));
  await board.frame();
  expect(await page.locator('.part-in-view').count()).toBe(1);
  // The page is shared, so the budget has to be active again for the tests that follow.
  await page.evaluate(() => budgets.budget.setActive(true));
});

test('a picture is no longer said to load when another still of it came first', async () => {
  // A handler that does nothing leaves the request for the 800 still open for good; stills of
  // other sizes don't match the pattern.
  await page.route('**/slow/*fit=800', () => {});
  await page.evaluate(() => {
    boardScene.assets.get('large')!.url = 'pelmedia://asset/slow/three-colors.gif';
  });
  await board.show({ items: [scan] });
  await expect.poll(() => page.textContent('[data-id=a]')).toBe('Loading preview…');
  // At zoom 1.5 the picture is 1200 wide, which calls for a still of another size, and that one
  // gets its answer.
  await page.evaluate(() => boardCamera.moveCamera({ x: -200, y: -100, z: 1.5 }));
  await expect.poll(() => page.textContent('[data-id=a]')).toBe('');
});

test('a picture that no still can be made of says how large it is', async () => {
  await page.evaluate(() => {
    boardScene.assets.get('large')!.url = 'pelmedia://asset/gone.png';
  });
  await board.show({ items: [scan] });
  await expect
    .poll(() => page.textContent('[data-id=a]'))
    .toMatch('This image could not be loaded. It has 16000 × 12000 pixels.');
});
