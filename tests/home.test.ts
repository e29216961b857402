// The Home window: it shows what there is to open, and gives way as soon as the canvas has it.

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { boardLibrary } from '../src/boards/core/local-boards.ts';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import { type App, closedBy, startApp } from './app.ts';
import { homeOf } from './home.ts';
import { board, item } from './small-scene.ts';

let app: App;
beforeEach(async () => {
  app = await startApp();
});
afterEach(() => app.stop());

/**
 * Puts a board into the library folder of the profile, with one note that reads "In" and the name,
 * such as "In Glazes", so that a test can tell from the canvas which board was opened. The name is
 * remembered apart from the archive, under the same id. The path goes back to the caller, who may
 * then overwrite the file.
 */
async function save(name: string): Promise<string> {
  const folder = join(app.profile, 'My boards');
  mkdirSync(folder, { recursive: true });
  const library = boardLibrary(folder);
  const id = library.allocate();
  const scene = board({ items: [item('n', { type: 'note', text: `In ${name}` })] });
  await saveArchive(library.target(id), scene, () => undefined);
  await library.remember(id, name);
  return library.target(id);
}

test('without boards it invites to begin one, and Escape leads back', async () => {
  const home = await homeOf(app);
  expect(await home.innerText('h1')).toBe('Make room for\nyour next idea.');
  expect(await home.isVisible('#local-home-boards')).toBe(false);
  await closedBy(home, () => home.keyboard.press('Escape'));
});

test('a board that can not be read leaves the one on the canvas to be worked on', async () => {
  // The file is spoilt only after the library has remembered it, so Home still lists Damaged and
  // the failure comes when it is opened.
  writeFileSync(await save('Damaged'), 'half of it');
  await save('Glazes');
  const home = await homeOf(app);
  await home.click('text=Damaged');
  await expect.poll(() => home.textContent('[role=alert]')).toBe('Invalid or oversized scene archive.');
  await app.heard();
  await app.setClipboard({ formats: { 'text/plain': 'Still here' } });
  await app.page.keyboard.press('Control+v');
  await expect.poll(() => app.page.textContent('.reference')).toContain('Still here');
  // The same Home window serves for the second try: the refused board has not closed it, and the
  // readable one does.
  await closedBy(home, () => home.click('text=Glazes'));
  await expect.poll(() => app.page.title()).toBe('Glazes - Quillfen');
  expect(await app.page.textContent('.reference')).toContain('In Glazes');
});
