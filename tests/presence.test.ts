// People on a team board see each other, where they point and what they hold.

import { fileURLToPath } from 'node:url';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import { type App, startApp } from './app.ts';
import { startTestService, type TestMember, type TestService } from './service.ts';

vi.setConfig({ testTimeout: 180_000 });

let service: TestService;
let people: TestMember[];
const apps: App[] = [];
beforeAll(async () => {
  // Clocks differ: this one is a minute slow.
  service = await startTestService({ now: () => Date.now() - 60_000 });
  people = ['Mara Lind', 'Ilse Verhoeven'].map((name) => service.member(name));
});
afterEach(async () => {
  for (const app of apps.splice(0)) await app.stop();
});
afterAll(() => service.stop());

test('a colleague shows by name, pointer and selection, and leads to her view', async () => {
  const { board: made } = await ask(people[0]!, boardRoutes.createBoard, {
    body: { name: 'Chairs', visibility: 'team' },
  });
  const open = async (member: TestMember): Promise<App> => {
    const app = await startApp({ member });
    apps.push(app);
    await app.page.evaluate((id) => board.openLinkedBoard(id), made.id);
    return app;
  };
  const mara = await open(people[0]!);
  await mara.setClipboard({ formats: { 'text/plain': 'Oak' } });
  await mara.page.keyboard.press('Control+v');

  const ilse = await open(people[1]!);
  const face = ilse.page.getByRole('button', { name: 'Mara Lind - Show me their view' });
  await expect.poll(() => face.textContent()).toBe('ML');
  await mara.page.mouse.move(500, 400);
  await expect.poll(() => ilse.page.locator('.pointer-of-others').textContent()).toBe('Mara Lind');
  const held = ilse.page.locator('.held-by-others');
  await expect.poll(() => held.count()).toBe(1);
  const note = (await ilse.page.locator('.reference').boundingBox())!;
  expect((await held.boundingBox())!.x).toBeCloseTo(note.x, 0);

  // Nothing of the board lies on a table.
  await ilse.page.mouse.move(600, 1);
  await ilse.page.click('#organize-tab');
  await expect.poll(() => held.isVisible()).toBe(false);
  await ilse.page.getByRole('tab', { name: 'Board' }).click();
  await expect.poll(() => held.isVisible()).toBe(true);

  // Far away, and back where Mara is.
  await ilse.page.mouse.move(600, 500);
  for (let turns = 0; turns < 8; turns++) await ilse.page.mouse.wheel(0, -300);
  const placeOf = async ({ page }: App) => (await page.locator('.reference').boundingBox())?.x;
  const place = await placeOf(mara);
  const jump = async () => {
    await face.click();
    return placeOf(ilse);
  };
  // The last turns of the wheel may reach the page after a click.
  await expect.poll(jump).toBeCloseTo(place!, 0);
  // The menu leads to the faces, for the keys.
  await ilse.page.mouse.move(600, 1);
  await ilse.page.click('#header-more');
  await ilse.page.getByRole('menuitem', { name: 'People on this board' }).click();
  await expect.poll(() => face.evaluate((each) => each === document.activeElement)).toBe(true);
  if (process.env['SHOT']) await ilse.page.screenshot({ path: process.env['SHOT'] });

  // What she writes in a review is signed, for those who read it.
  mara.answerDialog([fileURLToPath(new URL('media/three-colors.gif', import.meta.url))]);
  await mara.page.keyboard.press('Control+i');
  // From close by: so small a picture has no room for the button.
  const review = mara.page.getByRole('button', { name: /^Review/ });
  await mara.page.mouse.move(680, 450);
  await expect
    .poll(async () => {
      await mara.page.mouse.wheel(0, -300);
      return review.isVisible();
    })
    .toBe(true);
  await review.click();
  await mara.page.fill('#review-text', 'Warmer');
  await mara.page.click('#review-add');
  await expect.poll(() => mara.page.textContent('#review-feed')).toContain('Mara Lind');

  await mara.stop();
  apps.shift();
  await expect.poll(() => ilse.page.locator('#people').isVisible(), { timeout: 40_000 }).toBe(false);
  await expect.poll(() => ilse.page.locator('#presence > *').count()).toBe(0);
});
