// The Home window: it shows what there is to open, and gives way as soon as the canvas has it.

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { boardLibrary } from '../src/boards/core/local-boards.ts';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import { board, item } from '../src/model/small-scene.ts';
import { type App, startApp } from './app.ts';

let app: App;
const profile = mkdtempSync(join(tmpdir(), 'quillfen-'));
const folder = join(profile, 'My boards');
beforeAll(async () => {
  app = await startApp({ profile });
});
afterAll(async () => {
  await app.stop();
  rmSync(profile, { recursive: true, maxRetries: 5 });
});

async function openHome(): Promise<Page> {
  await app.page.click('#titlebar .brand');
  const home = await app.window('home');
  await home.waitForLoadState();
  return home;
}
const closed = (home: Page) => expect.poll(() => home.isClosed()).toBe(true);

async function save(name: string): Promise<string> {
  mkdirSync(folder, { recursive: true });
  const library = boardLibrary(folder);
  const id = library.allocate();
  const scene = board({ items: [item('n', { type: 'note', text: `In ${name}` })] });
  await saveArchive(library.target(id), scene, () => undefined);
  await library.remember(id, name);
  return library.target(id);
}

test('without boards it invites to begin one, and Escape leads back', async () => {
  const home = await openHome();
  expect(await home.innerText('h1')).toBe('Make room for\nyour next idea.');
  expect(await home.isVisible('#local-home-boards')).toBe(false);
  // The window goes before the key is up.
  await home.keyboard.down('Escape');
  await closed(home);
});

test('a board that can not be read leaves the one on the canvas to be worked on', async () => {
  writeFileSync(await save('Damaged'), 'half of it');
  await save('Glazes');
  const home = await openHome();
  await home.click('text=Damaged');
  await expect.poll(() => home.textContent('[role=alert]')).toBe('Invalid or oversized scene archive.');
  app.setClipboard({ formats: { 'text/plain': 'Still here' } });
  await app.page.keyboard.press('Control+v');
  await expect.poll(() => app.page.textContent('.reference')).toContain('Still here');
  await home.click('text=Glazes');
  await closed(home);
  await expect.poll(() => app.page.title()).toBe('Glazes - Quillfen');
  expect(await app.page.textContent('.reference')).toContain('In Glazes');
});
