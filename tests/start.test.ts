// The application as a whole: how it starts, what a page may do, and how it ends.

import { afterAll, beforeAll, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';

let app: App;
beforeAll(async () => {
  app = await startApp();
});
afterAll(() => app.stop());

test('the board window opens with its bridge', async () => {
  expect(await app.page.title()).toContain('Quillfen');
  expect(await app.page.evaluate(() => board.memory())).toMatchObject({ total: expect.any(Number) });
});
