/*
 * Runs the snip page with a bridge that notes what it is told, and drives it with a real mouse and
 * keyboard. All tests share one page that is never loaded again, so the one that sends a selection
 * has to come last: after it the page takes no more drags.
 */
import { readFileSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';

type Told = { told: unknown[] };

/**
 * Only what is inside the body; the `s` flag lets the dot match line breaks.
 */
const markup = /<body>(.*)<\/body>/s.exec(readFileSync(new URL('snip.html', import.meta.url), 'utf8'))?.[1] ?? '';
const page = await openPage(
  import.meta.url,
  { overlay: './snip.ts' },
  {
    markup,
    style: './snip.css',
    size: { width: 1000, height: 500 },
    before: () => {
      const told: unknown[] = [];
      // Twice the view of 1000 × 500 in each direction, so that sizes in picture pixels differ
      // from those on the page.
      const canvas = new OffscreenCanvas(2000, 1000);
      canvas.getContext('2d')?.fillRect(0, 0, 9, 9);
      const frame = async () => {
        const reader = new FileReader();
        reader.readAsDataURL(await canvas.convertToBlob());
        // Set after reading began, but in time: the load event comes in a later task.
        await new Promise((resolve) => (reader.onload = resolve));
        return { url: reader.result, width: 2000, height: 1000, view: { w: 1000, h: 500 } };
      };
      // `finish` notes the area it gets; `cancel` gets nothing and notes its own word.
      const tell = (what: string) => (value?: unknown) => void told.push(value ?? what);
      const ready = () => void (document.title = 'ready');
      Object.assign(window, { told, snip: { frame, ready, finish: tell('finish'), cancel: tell('cancel') } });
    },
  },
);
/**
 * Empties the list as it reads it, so each look finds only what is new.
 */
const told = () => page.evaluate(() => (window as unknown as Told).told.splice(0));
/**
 * Leaves the button down, so that a test can look at the page in the middle of a drag.
 */
async function drag(...points: [number, number][]): Promise<void> {
  await page.mouse.move(...points[0]!);
  await page.mouse.down();
  for (const point of points.slice(1)) await page.mouse.move(...point);
}

beforeEach(() => expect.poll(() => page.title()).toBe('ready'));

test('Escape, a right click and the button cancel', async () => {
  await page.keyboard.press('Escape');
  await page.mouse.click(500, 300, { button: 'right' });
  await page.click('#cancel');
  expect(await told()).toEqual(['cancel', 'cancel', 'cancel']);
});

test('a drag selects an area, once, and a click does not', async () => {
  // One pixel each way is less than the 3 that a selection needs.
  await drag([300, 200], [301, 201]);
  await page.mouse.up();
  expect(await page.isVisible('#panel')).toBe(true);
  await drag([300, 200], [200, 150]);
  // 100 × 50 on the page, doubled.
  expect([await page.textContent('#size'), await page.isVisible('#panel')]).toEqual(['200 × 100 px', false]);
  // Outside the view, so the corner is held at 0, 500: from 300, 200 that makes 300 × 300.
  await page.mouse.move(-50, 600);
  await page.mouse.up();
  expect(await told()).toEqual([{ x: 0, y: 200, w: 300, h: 300 }]);
  // The page let go of its picture with the first selection, so this drag begins nothing.
  await drag([300, 200], [200, 150]);
  await page.mouse.up();
  expect(await told()).toEqual([]);
});
