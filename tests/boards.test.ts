// Boards on disk, and the media on them: what users do to keep their work, and what they find again.

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { openArchive } from '../src/boards/core/open-archive.ts';
import type { Result } from '../src/bridge/bridge.ts';
import type { ImportResult } from '../src/media/incoming.ts';
import { type App, startApp } from './app.ts';

// The application starts several times in one journey.
vi.setConfig({ testTimeout: 240_000 });

/**
 * Each test starts the real application, works it by keyboard, mouse and clipboard, and reads the
 * result from the page, the window title, the clipboard or the archive on disk. The tests share
 * one temporary folder and one picture; a test that restarts the application hands the same
 * profile to each start, so what it finds again must have come from disk. Dialogs are answered
 * through the app object, either before they open or while they stand open.
 */
const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
/**
 * The umlaut, the spaces, the ampersand and the percent sign are characters that paths and URLs
 * treat differently, so every import of this picture tries them too.
 */
const picture = join(folder, 'Küste & 100%.png');
const profile = (name: string) => {
  mkdirSync(join(folder, name), { recursive: true });
  return join(folder, name);
};
beforeAll(async () => {
  await sharp({ create: { width: 30, height: 20, channels: 4, background: '#1d3557' } }).toFile(picture);
});
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

let app: App;
// Stops what `app` holds last. A test that starts the application again must first have stopped or
// ended the one before, or that one would be left running.
afterEach(() => app.stop());

const press = (key: string) => app.page.keyboard.press(key);
const title = () => app.page.title();
const toast = () => app.page.locator('#toast').textContent();
/** What lies on the board: the words of notes, the names of media. */
const contents = () => app.page.locator('.reference').allTextContents();

/**
 * Makes a note by pasting, so it replaces whatever the clipboard held. It returns once an element
 * with exactly this text is on the board, which says nothing yet about its being saved.
 */
async function writeNote(text: string): Promise<void> {
  await app.setClipboard({ formats: { 'text/plain': text } });
  await press('Control+v');
  await expect.poll(contents).toContain(text);
}
/** The dot before the name goes when everything is saved. */
async function saved(): Promise<void> {
  // Before that it has to come.
  await app.drawn();
  await expect.poll(title).not.toMatch(/^•/);
}

test('a board is named once, saves itself from then on, and is there again after a restart', async () => {
  const home = profile('home');
  app = await startApp({ profile: home });
  await writeNote('Pick two glazes');
  app.answerDialog([picture]);
  await press('Control+i');
  await expect.poll(() => app.page.locator('.reference').count()).toBe(2);
  await press('Control+s');
  await app.page.fill('#save-board-name', 'Salt & Clay');
  await press('Enter');
  await expect.poll(toast).toBe('Saved to My boards on Home.');
  await expect.poll(title).toBe('Salt & Clay - Quillfen');
  // The wait for the dot starts before the note is written. The board may be saved again by the
  // time writeNote() returns, and a later look would miss the dot.
  const unsaved = app.page.waitForFunction(() => document.title === '• Salt & Clay - Quillfen');
  await Promise.all([unsaved, writeNote('Fire at 1200°')]);
  await saved();
  await app.stop();

  app = await startApp({ profile: home });
  expect(await title()).toBe('Untitled board - Quillfen');
  await app.page.click('#titlebar .brand');
  const boards = await app.window('home');
  await boards.click('text=Salt & Clay');
  await expect.poll(title).toBe('Salt & Clay - Quillfen');
  expect(await contents()).toEqual(expect.arrayContaining(['Pick two glazes', 'Fire at 1200°']));
  const image = app.page.locator('.reference img');
  // An image whose bytes can't be loaded has a natural width of 0, so 30 shows that the picture
  // itself came back out of the board's file.
  await expect.poll(() => image.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBe(30);
});

test('a copy has a file of its own, and another board leaves nothing of the first behind', async () => {
  app = await startApp();
  await writeNote('First');
  await press('Control+Shift+s');
  // Here the dialog has to stand open unanswered, so that the next note is written while it waits.
  // That note must be in the copy as well, as the last line of this test expects.
  await expect.poll(() => app.asked.length).toBe(1);
  await writeNote('Beside the dialog');
  await saved();
  app.answerDialog([join(folder, 'Trip')]);
  await expect.poll(toast).toBe('Local copy saved.');
  await expect.poll(title).toMatch(/Trip\.pelliton - Quillfen$/);

  await press('Control+n');
  await expect.poll(title).toBe('Untitled board - Quillfen');
  expect([await contents(), await app.page.isDisabled('#undo')]).toEqual([[], true]);
  await writeNote('Second');
  await press('Control+o');
  await expect.poll(() => app.asked.length).toBe(2);
  app.answerDialog(null);
  // A cancelled dialog changes nothing on the page that could be polled for, so the test awaits
  // heard() before it checks that the board is still the second one.
  await app.heard();
  expect(await contents()).toEqual(['Second']);
  app.answerDialog([join(folder, 'Trip.pelliton')]);
  await press('Control+o');
  await expect.poll(toast).toContain('Scene opened.');
  await expect.poll(title).toBe('Trip.pelliton - Quillfen');
  expect(await contents()).toEqual(['First', 'Beside the dialog']);
});

// Three endings are tried in turn on one profile: closing the window, SIGKILL and SIGTERM. Each
// start recovers what the one before left and types on, so the text grows from "Closed" to "Closed
// and still typing, logged out".
test('what was never named can be recovered, up to the last words typed', async () => {
  const home = profile('untitled');
  app = await startApp({ profile: home });
  await writeNote('Closed');
  // At once: the page has not saved it yet.
  await app.page.click('#close');
  expect(await app.ended).toBe(0);

  app = await startApp({ profile: home });
  const recover = async () => {
    // Who finds an empty board must not have to look for it.
    await app.page.click('#welcome >> text=Recover an unsaved board…');
    // Takes the first entry of the list, so the steps below rely on the latest board standing
    // there.
    await app.page.locator('.recoveries button').first().click();
    await expect.poll(title).toBe('Recovered board - Quillfen');
  };
  await recover();
  expect(await contents()).toEqual(['Closed']);
  await app.page.click('.reference .note');
  await app.page.keyboard.type(' and still typing');
  // SIGKILL gives the process no chance to write anything, so the save must be finished before it.
  // The other two endings are not preceded by this wait, because there the application has to save
  // on its way out.
  await saved();
  app.core.kill('SIGKILL');
  await app.ended;

  app = await startApp({ profile: home });
  await recover();
  expect(await contents()).toEqual(['Closed and still typing']);
  await app.page.click('.reference .note');
  await app.page.keyboard.type(', logged out');
  // As the system does at the end of a session, and Ctrl+C in a terminal.
  app.core.kill('SIGTERM');
  // A process that doesn't handle SIGTERM is ended by the signal and has no exit code; 0 means
  // that it shut down by itself.
  expect(await app.ended).toBe(0);

  app = await startApp({ profile: home });
  await recover();
  expect(await contents()).toEqual(['Closed and still typing, logged out']);
  await press('Control+s');
  await app.page.fill('#save-board-name', 'Found');
  await press('Enter');
  await expect.poll(toast).toBe('Saved to My boards on Home.');
  await app.stop();

  app = await startApp({ profile: home });
  await app.page.click('#header-more');
  await app.page.waitForSelector('#recover-board');
  // isVisible() answers at once without waiting. The wait for the menu entry before it gives the
  // page time, so that an offer which is merely late doesn't pass for one that is absent.
  expect(await app.page.isVisible('#welcome-recover')).toBe(false);
});

test('what is still being typed into a table is saved as the window closes', async () => {
  const home = profile('planned');
  app = await startApp({ profile: home });
  await app.page.mouse.move(600, 1);
  await app.page.click('#organize-tab');
  await app.page.getByRole('button', { name: 'New table' }).click();
  await app.page.keyboard.type('Crew');
  await press('Enter');
  await app.page.getByRole('button', { name: 'Add first record' }).click();
  await app.page.locator('.project-cell-input').waitFor();
  // The table and its empty record are saved first, which leaves the name typed next as what
  // closing has to rescue.
  await saved();
  await app.page.keyboard.type('Anna');
  await app.page.click('#close');
  expect(await app.ended).toBe(0);
  const { localTables } = await openArchive(join(home, 'recovery.pelliton'), folder, async () => {
    throw new Error('There are no media on this board.');
  });
  // The quotes belong to the search: the cell must hold the whole name and nothing more.
  expect(JSON.stringify(localTables)).toContain('"Anna"');
});

test('a disk that fails is told of once, and closing then asks', async () => {
  const faults = join(folder, 'faults');
  const home = profile('full');
  writeFileSync(faults, `ENOSPC ${home}`);
  // The module that plays the faults is loaded into the application's Node processes through
  // NODE_OPTIONS. Its path is built from the working directory, so the tests have to run from the
  // project's root.
  app = await startApp({
    profile: home,
    env: { NODE_OPTIONS: `--import ${join(process.cwd(), 'tests/faults.mjs')}`, QUILLFEN_FAULTS: faults },
  });
  app.answerDialog([picture]);
  await press('Control+i');
  await writeNote('Precious');
  await expect.poll(toast).toBe('Could not save this scene. The disk is full. Free some space and try again.');
  expect(await title()).toMatch(/^•/);
  await app.page.click('#close');
  await app.answerBox('Keep editing');
  // The fault file is rewritten while the application runs, and the same unsaved board is then
  // expected to be saved under a name.
  writeFileSync(faults, '');
  await press('Control+s');
  await app.page.fill('#save-board-name', 'Rescued');
  await press('Enter');
  await expect.poll(title).toBe('Rescued - Quillfen');
  expect(await contents()).toEqual(expect.arrayContaining(['Precious']));
});

/**
 * Unwraps an answer of the bridge. A failed one throws, so the test ends with the application's
 * own message instead of a puzzling undefined further on.
 */
function value<T>(answer: Result<T>): T {
  if (!answer.ok) throw new Error(answer.error);
  return answer.value;
}

/** The colour of a medium's first pixel, as the page sees it. */
const pixel = (assetId: string | undefined) =>
  app.page.evaluate(async (id) => {
    const secret = (window as unknown as { __quillfenSecret: string }).__quillfenSecret;
    // Properties are assigned in this order, and loading begins with src, so crossOrigin has to
    // come first. Without it the canvas would be tainted by an image from another origin, and
    // getImageData() would throw.
    const image = Object.assign(new Image(), {
      crossOrigin: '',
      src: `http://pelmedia.localhost/${secret}/asset/${id}`,
    });
    await image.decode();
    const context = new OffscreenCanvas(1, 1).getContext('2d')!;
    context.drawImage(image, 0, 0);
    return [...context.getImageData(0, 0, 1, 1).data].join(' ');
  }, assetId);
/**
 * The picture's background #1d3557 in decimal, 1d being 29, 35 being 53 and 57 being 87, with full
 * opacity.
 */
const blue = '29 53 87 255';

async function imported(): Promise<string> {
  // The path goes in as an argument because the function runs in the page, where the variables of
  // this file don't exist. `board` is the page's own bridge.
  const result = value(await app.page.evaluate((path) => board.importFiles([path]), picture)) as ImportResult;
  return result.assets[0]!.id;
}

test('pictures, files and text come from the clipboard, and go there', async () => {
  app = await startApp();
  const paste = async () => value(await app.page.evaluate(() => board.paste()));
  const png = await readFile(picture);
  // Three formats are offered at once, and the checks below settle which wins: the GIF gives the
  // name its ending, and the text is left out.
  await app.setClipboard({ formats: { 'image/png': png, 'image/gif': png, 'text/plain': 'Coast' } });
  const pasted = await paste();
  expect(pasted).toMatchObject({ errors: [], text: '', empty: false });
  expect(pasted.assets[0]?.name).toMatch(/^Pasted image \d\d-\d\d-\d\d\.gif$/);
  expect(await pixel(pasted.assets[0]?.id)).toBe(blue);
  // One real file, one folder and one path where nothing exists. The last two are refused by name,
  // and the picture causes no error.
  await app.setClipboard({ files: [picture, folder, join(folder, 'x.txt')] });
  expect((await paste()).errors).toEqual([
    `${folder.split('/').pop()}: Only files can be pasted onto the board.`,
    'x.txt: Only files can be pasted onto the board.',
  ]);
  await app.setClipboard({ formats: { 'text/plain': 'x'.repeat(30_000) } });
  expect((await paste()).text?.length).toBe(20_000);
  await app.setClipboard({ formats: { 'text/plain': ' \n' } });
  expect((await paste()).empty).toBe(true);

  const id = await imported();
  expect(value(await app.page.evaluate((id) => board.copyImage(id), id))).toBe(true);
  // A PNG file begins with one byte that is no letter, followed by the letters PNG, hence bytes 1
  // to 3. It is polled because the clipboard may be filled after the call has answered.
  await expect.poll(() => app.copied().formats.get('image/png')?.subarray(1, 4).toString()).toBe('PNG');
  expect(value(await app.page.evaluate((id) => board.copyAssetFile(id), id))).toBe(true);
  await expect.poll(() => app.copied().files).toEqual([picture]);
});

test('a medium goes out into a file again as it came', async () => {
  app = await startApp();
  const copy = join(folder, 'copy.png');
  const id = await imported();
  app.answerDialog([copy]);
  expect(value(await app.page.evaluate((id) => board.exportAsset(id), id))).toBe(true);
  expect(await readFile(copy)).toEqual(await readFile(picture));
});

test('a picture that is exported again and again is on the board as often as it was dropped', async () => {
  app = await startApp();
  const hero = join(folder, 'hero.png');
  const colours = ['#ff0000', '#00ff00', '#0000ff'];
  for (const [at, background] of colours.entries()) {
    // Into the file that is there, as many programs write.
    const bytes = await sharp({ create: { width: 30, height: 20 + at, channels: 3, background } })
      .png()
      .toBuffer();
    writeFileSync(hero, bytes);
    app.answerDialog([hero]);
    await press('Control+i');
    await expect.poll(async () => (await contents()).length).toBe(at + 1);
    await saved();
  }
  const file = join(folder, 'heroes.pelliton');
  app.answerDialog([file]);
  await press('Control+Shift+s');
  await expect.poll(title).toContain('heroes');
  await saved();
  const found: string[] = [];
  const register = async (path: string) => {
    // The dominant colour is an estimate from a coarse histogram, so pure red may come as 248, 8,
    // 8. Cutting each channel at 127 turns that into "100".
    const { dominant } = await sharp(path).stats();
    found.push(
      Object.values(dominant)
        .map((value) => (value > 127 ? 1 : 0))
        .join(''),
    );
    return { id: path, name: '', type: 'image' as const, url: '' };
  };
  await openArchive(file, join(folder, 'unpacked'), register);
  // Sorted, because the order in which the media are unpacked doesn't matter. Had a later export
  // replaced an earlier one, a colour would be missing or there twice.
  expect(found.sort()).toEqual(['001', '010', '100']);
});
