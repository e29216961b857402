// Drives that hang, as one in the network does when its server is gone: they hold up nothing but what lies on them, the
// user is told, and all goes on once they answer.

import { mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openArchive } from '../src/boards/core/open-archive.ts';
import { ask } from '../src/cloud/core/ask.ts';
import { boardRoutes } from '../src/cloud/routes.ts';
import { type App, type AppOptions, startApp } from './app.ts';
import { startTestService } from './service.ts';

// A drive is given some seconds to answer.
vi.setConfig({ testTimeout: 180_000, expect: { poll: { timeout: 40_000 } } });

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

/**
 * The tests talk to the running application through this file. The module loaded by start reads it
 * anew at each file access, so a drive can hang and answer again without a restart. The test's own
 * process doesn't load that module and can read the drive all the while.
 */
const faults = join(folder, 'faults');
/**
 * Paths are compared by how they begin, as the application writes them, and only up to the first
 * space: for "My boards" that is the path as far as "My".
 */
const hang = (drive: string) => writeFileSync(faults, `HANG ${drive}`);
const answer = () => writeFileSync(faults, '');
// The file has to exist before the application starts, because the module reads it at each access.
// This also ends a hang that a failed test left behind.
beforeEach(answer);

let app: App;
afterEach(() => app.stop());
async function start(options: AppOptions): Promise<void> {
  // The module must be in place before the application's own code takes its file functions, hence
  // the import by way of Node's options. Its path is built from the working directory, which has
  // to be the root of the project.
  const env = { NODE_OPTIONS: `--import ${join(process.cwd(), 'tests/faults.mjs')}`, QUILLFEN_FAULTS: faults };
  app = await startApp({ ...options, env });
}

const press = (key: string) => app.page.keyboard.press(key);
const toast = () => app.page.locator('#toast').textContent();
const title = () => app.page.title();

async function writeNote(text: string): Promise<void> {
  await app.setClipboard({ formats: { 'text/plain': text } });
  await press('Control+v');
  await expect.poll(() => app.page.locator('.reference').allTextContents()).toContain(text);
}

/**
 * Doesn't wait for the save to end, since some callers expect it to fail. They watch the title or
 * the toast.
 */
async function saveAs(name: string): Promise<void> {
  await press('Control+s');
  await app.page.fill('#save-board-name', name);
  await app.page.click('#save-board-dialog [value=save]');
}

test('a board on a drive that hangs is kept on this computer, and saved there once it answers', async () => {
  const profile = mkdtempSync(join(folder, 'profile-'));
  const drive = mkdtempSync(join(folder, 'drive-'));
  const library = join(profile, 'My boards');
  // The library is only a link to the drive. The application goes through the link, which will
  // hang, while the test looks into the same folder by its real path.
  symlinkSync(drive, library);
  const notes = async (path: string) =>
    (await openArchive(path, folder, async (id) => ({ id, name: '', type: 'image', url: '' }))).items.length;
  await start({ profile });
  await writeNote('First');
  await saveAs('Trip');
  await expect.poll(title).toBe('Trip - Quillfen');
  // The title has shown the name by now, so the file is there to be found.
  const file = join(drive, readdirSync(drive).find((name) => name.endsWith('.pelliton'))!);

  hang(library);
  await writeNote('Second');
  // The recovery file lies in the profile, outside the library, so it gets both notes while the
  // board's own file stays at one.
  await expect.poll(() => notes(join(profile, 'recovery.pelliton'))).toBe(2);
  await expect.poll(toast).toMatch('Could not save this scene. Its drive does not answer.');
  expect(await notes(file)).toBe(1);
  await app.page.click('#titlebar .brand');
  const home = await app.window('home');
  await home.getByText('Could not reach My boards. Its drive does not answer.').waitFor();
  await app.page.click('#close');
  // Closing with a board that isn't saved brings up a question. Staying keeps the application
  // running for the second half of the test.
  await app.answerBox('Keep editing');

  answer();
  await writeNote('Third');
  // The count goes from one to three: the note written during the hang arrives together with the
  // new one.
  await expect.poll(() => notes(file)).toBe(3);
  await expect.poll(title).toBe('Trip - Quillfen');
});

async function publish(): Promise<void> {
  await app.page.locator('.reference').click({ button: 'right' });
  await app.page.getByText('Share…', { exact: true }).click();
  await app.page.getByRole('button', { name: 'Publish & copy link' }).click();
}

async function makePicture(drive: string): Promise<string> {
  const picture = join(drive, 'Coast.png');
  await sharp({ create: { width: 30, height: 20, channels: 4, background: '#1d3557' } }).toFile(picture);
  return picture;
}

test('what a save has is published from there while its drive hangs', async () => {
  const service = await startTestService();
  const drive = mkdtempSync(join(folder, 'drive-'));
  const picture = await makePicture(drive);
  await start({ member: service.member('Mara') });
  try {
    // The answer has to be ready before the key opens the dialog.
    app.answerDialog([picture]);
    await press('Control+i');
    await expect.poll(() => app.page.locator('.reference').count()).toBe(1);
    await app.drawn();
    // The dot in front of the title goes once the board is saved. Only then may the drive hang, or
    // there would be no saved copy of the picture to publish from.
    await expect.poll(title).not.toMatch(/^•/);
    hang(drive);
    await publish();
    await app.page.getByText('Published. Link copied to clipboard.').waitFor();
  } finally {
    await service.stop();
  }
});

test('what is sent from a drive that hangs fails with a sentence, and goes once it answers', async () => {
  const service = await startTestService();
  const mara = service.member('Mara');
  const drive = mkdtempSync(join(folder, 'drive-'));
  const picture = await makePicture(drive);
  await start({ member: mara });
  const { page } = app;
  const attach = async () => {
    app.answerDialog([picture]);
    await page.getByTitle('Attach files').click();
  };
  /** The drive does, and the application has seen it. */
  const answers = async () => {
    answer();
    // Importing the picture is tried again and again until it gives no error. Writing the faults
    // file alone doesn't tell whether the application has noticed yet.
    const imported = () => page.evaluate((path) => board.importFiles([path]), picture);
    await expect.poll(imported).toMatchObject({ value: { errors: [] } });
  };
  try {
    app.answerDialog([picture]);
    await press('Control+i');
    await expect.poll(() => page.locator('.reference').count()).toBe(1);

    // Before the board saves itself: what a save has would be sent from there.
    hang(drive);
    await publish();
    await page.getByText('Could not publish “Coast.png”. Its drive does not answer.').waitFor();
    await page.getByRole('button', { name: 'Cancel' }).click();
    // The same path is given twice, yet one sentence is expected: a file that fails is named once.
    const imported = await page.evaluate((path) => board.importFiles([path, path]), picture);
    const told = 'The drive with “Coast.png” does not answer. Check that it is connected.';
    expect(imported).toMatchObject({ value: { assets: [], errors: [told] } });
    app.answerDialog([join(drive, 'Shots.csv')]);
    const exported = await page.evaluate(() => board.exportTable({ name: 'Shots', text: 'Stair' }));
    expect(exported).toMatchObject({ error: expect.stringContaining('Its drive does not answer.') });
    // The board has failed to save itself by now, and says so once. Then the user hears the same of his own save.
    const unsaved = 'The drive with “Coast.png” does not answer. Check that it is connected before saving.';
    await expect.poll(toast).toBe(unsaved);
    // The next message has the same words, so without emptying the toast the check after the
    // user's save would pass on the old one.
    await page.evaluate(() => document.querySelector('#toast')!.replaceChildren());
    await saveAs('Coasts');
    await expect.poll(toast).toBe(unsaved);

    await answers();
    await saveAs('Coasts');
    await expect.poll(title).toBe('Coasts - Quillfen');
    // Asks the service itself, as the title speaks only for the window. There has to be exactly
    // one such board, so the failed attempt may not have left a second.
    expect((await ask(mara, boardRoutes.boards, { query: { q: 'Coasts' } })).boards).toHaveLength(1);

    await page.locator('#board-chat-open').click();
    await page.locator('.bc-rich-input').click();
    await page.keyboard.type('The coast');
    hang(drive);
    await attach();
    await page.getByText('Could not attach Coast.png. Its drive does not answer.').waitFor();
    await answers();
    await attach();
    // The tag alone isn't enough, as it can still be uploading. The attachment counts as done when
    // that mark is gone.
    await page.locator('.bc-tag:not(:has(.bc-uploading))').waitFor();
  } finally {
    await service.stop();
  }
});
