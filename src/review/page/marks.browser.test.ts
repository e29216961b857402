/*
 * Shows the marks of a timeline in a real page and checks that a press on a second mark opens its
 * picker while that of the first is still open.
 */
import { expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';
import type { Entry } from '../markers.ts';

declare const marks: typeof import('./marks.ts');

const page = await openPage(
  import.meta.url,
  { marks: './marks.ts' },
  { markup: '<main><div id="strip"></div></main>', style: './transport.css', size: { width: 800, height: 600 } },
);

test('from one mark of several moments to the next it takes one press', async () => {
  await page.evaluate(() => {
    const strip = document.getElementById('strip')!;
    Object.assign(strip.style, { position: 'absolute', top: '400px', left: '100px', width: '600px', height: '40px' });
    const entry = (start: number): Entry => ({ kind: 'comment', id: `${start}`, start, text: `At ${start}` });
    const options = { label: String, isChosen: () => false, jumpTo: () => {} };
    // On 600 pixels for 100 seconds, moments 0.1 seconds apart lie 0.6 pixels apart, so four
    // entries become two marks.
    marks.timelineStrip(strip, options).show([10, 10.1, 80, 80.1].map(entry), 100);
  });
  const choice = page.getByRole('menuitem');
  for (const [press, moments] of [
    ['2 comments near 10', ['10 · At 10', '10.1 · At 10.1']],
    ['2 comments near 80', ['80 · At 80', '80.1 · At 80.1']],
  ] as const) {
    // The second press also dismisses the first picker, whose closing must not take the new one
    // along.
    await page.getByTitle(press).click();
    // Whatever the press has closed tells of it only now.
    await page.evaluate(() => new Promise((later) => setTimeout(later)));
    expect(await choice.allTextContents()).toEqual(moments);
  }
});
