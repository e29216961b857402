// A board that one computer hosts, and others join with a code. Each application has a profile of its own.

import { copyFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import { type App, startApp } from './app.ts';
import { freePort } from './programs.ts';
import { board as boardOf, item } from './small-scene.ts';

// This covers the tests alone. The hooks, which start and stop two applications, go by a limit of
// their own.
vi.setConfig({ testTimeout: 180_000 });

/**
 * One folder for the whole run: pictures, the profiles of Mara and the saved boards lie here and
 * outlive the test that made them. Files that several tests write, such as Scan.png, are therefore
 * made anew by each.
 */
const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const [oak, ash] = ['Oak.png', 'Ash.png'].map((name) => join(folder, name)) as [string, string];
/**
 * Kept because a test looks through what the host has written to disk.
 */
let profile: string;
let port: number;
let mara: App;
let ilse: App;
beforeAll(async () => {
  // The width tells the pictures apart: Oak, at 0, is 300 wide and Ash, at 1, is 301. The checks
  // on pictures() rest on these numbers.
  for (const [at, file] of [oak, ash].entries())
    await sharp({ create: { width: 300 + at, height: 200, channels: 3, background: '#1d3557' } }).toFile(file);
});
beforeEach(async () => {
  // A new port for each test. Invitations must name the same one, so hostAndInvite() and the first
  // test build their address from it.
  port = await freePort();
  const env = { QUILLFEN_HOST_PORT: String(port) };
  profile = mkdtempSync(join(folder, 'mara-'));
  mara = await startApp({ profile, env });
  ilse = await startApp({ env });
});
// The function given to evaluate runs in the page, so "board" in it is the page's global. That is
// why the import from small-scene goes by the name boardOf here.
afterEach(async () => {
  // The host goes on without them, should a check have failed.
  await mara?.page.evaluate(() => board.collaborate('stop')).catch(() => {});
  await Promise.all([mara?.stop(), ilse?.stop()]);
});
// A program that has just stopped can hold its files a little longer on some systems, so removal
// is tried again.
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

const status = ({ page }: App) => page.textContent('#collab-status');
/** Below the field that it is about. */
const refusal = (sentence: string): string => `#collab-dialog .field-error:text-is("${sentence}")`;
const toast = ({ page }: App) => page.textContent('#toast');
/** By the alphabet: each computer has them in the order in which they came there. */
const notes = async ({ page }: App) => (await page.locator('.reference:not(:has(img))').allTextContents()).sort();
/**
 * A picture that hasn't loaded has a natural width of 0, so polling for [300] also waits for the
 * loading. The sort compares numbers as text, which is right as long as all widths have as many
 * digits: 1000 would come before 300.
 */
const pictures = ({ page }: App) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLImageElement>('.reference img')].map(({ naturalWidth }) => naturalWidth).sort(),
  );
/**
 * Pastes the text as a note and waits until the writer's own page has it; whether it has reached
 * others is for the caller to poll. The whole text of a note must match, so a text that is already
 * on the board would end the wait at once.
 */
async function writeNote(app: App, text: string): Promise<void> {
  await app.setClipboard({ formats: { 'text/plain': text } });
  await app.page.keyboard.press('Control+v');
  await expect.poll(() => notes(app)).toContain(text);
}
/**
 * The answer is laid ready before the key opens the dialog. Nothing is awaited after that, as some
 * callers expect the picture and others a refusal.
 */
async function addPicture(app: App, file: string): Promise<void> {
  app.answerDialog([file]);
  await app.page.keyboard.press('Control+i');
}
async function share({ page }: App): Promise<void> {
  await page.click('#file-menu-toggle');
  await page.click('#collaborate');
}
/**
 * Ends with the click, because a code may be refused or accepted: the caller waits for the
 * sentence below the field or for the status.
 */
async function joinWith({ page }: App, code: string): Promise<void> {
  await page.fill('#collab-name', 'Ilse');
  await page.fill('#collab-code', code);
  await page.click('#collab-join');
}

/**
 * The toast is awaited before the dialog closes, so that what follows, such as a new board,
 * doesn't meet one that is still shared.
 */
async function leave(): Promise<void> {
  await share(mara);
  await mara.page.click('#collab-leave');
  await expect.poll(() => toast(mara)).toContain('Left the shared board.');
  await mara.page.click('#collab-close');
}
/**
 * Needs a board that was left before. No code is asked for, and the status must say owner again,
 * not editor.
 */
async function comeBack(): Promise<void> {
  await share(mara);
  await mara.page.click('#collab-resume');
  await expect.poll(() => status(mara)).toContain('owner');
  await mara.page.click('#collab-close');
}
/**
 * Leaves the dialog open and the outcome unchecked: one test is asked a question at this point
 * instead of becoming the owner.
 */
async function host(): Promise<void> {
  await share(mara);
  await mara.page.fill('#collab-name', 'Mara');
  await mara.page.click('#collab-host');
}
/**
 * The field of the invitation is filled some time after the click, so it is polled for the
 * beginning of a code before it is read. The dialog is closed at the end, to leave the keys to the
 * board.
 */
async function hostAndInvite(): Promise<string> {
  await host();
  await expect.poll(() => status(mara)).toContain('owner');
  await mara.page.fill('#collab-server', `http://127.0.0.1:${port}`);
  await mara.page.click('#collab-invite');
  await expect.poll(() => mara.page.inputValue('#collab-invitation')).toMatch(/^PN1\./);
  const code = await mara.page.inputValue('#collab-invitation');
  await mara.page.click('#collab-close');
  return code;
}

// One long story in which every part builds on the board that the last one left. Notes that are
// added or taken back on the way count in the lists further down.
test('a board is hosted, joined with a code, worked on from both sides, and kept by all when the host stops', async () => {
  await addPicture(mara, oak);
  await expect.poll(() => pictures(mara)).toEqual([300]);
  await writeNote(mara, 'Oak or ash?');
  await share(mara);
  // The name is still empty here, which is what the refusal is about.
  await mara.page.click('#collab-host');
  await mara.page.waitForSelector(refusal('Enter your name first.'));
  await mara.page.fill('#collab-name', 'Mara');
  await mara.page.click('#collab-host');
  await expect.poll(() => status(mara)).toBe('Untitled board · owner');
  // Plain HTTP is refused for an address on the internet, but accepted below for this computer
  // itself.
  await mara.page.fill('#collab-server', 'http://example.com');
  await mara.page.click('#collab-invite');
  await mara.page.waitForSelector(refusal('Internet connections require an HTTPS address.'));
  await mara.page.fill('#collab-server', `http://127.0.0.1:${port}`);
  await mara.page.click('#collab-invite');
  await expect.poll(() => mara.page.inputValue('#collab-invitation')).toMatch(/^PN1\./);
  const code = await mara.page.inputValue('#collab-invitation');
  await mara.page.click('#collab-close');

  await share(ilse);
  await joinWith(ilse, 'let me in');
  await ilse.page.waitForSelector(refusal('Paste a Quillfen invitation.'));
  await joinWith(ilse, code);
  await expect.poll(() => status(ilse)).toBe('Untitled board · editor');
  await expect.poll(() => ilse.page.textContent('#collab-people')).toBe('Mara (owner) · Ilse (editor)');
  await ilse.page.click('#collab-close');
  await expect.poll(() => pictures(ilse)).toEqual([300]);
  expect(await notes(ilse)).toEqual(['Oak or ash?']);

  await addPicture(ilse, ash);
  await expect.poll(() => pictures(mara)).toEqual([300, 301]);
  await writeNote(ilse, 'Ash');
  await writeNote(mara, 'Beech');
  for (const app of [mara, ilse]) await expect.poll(() => notes(app)).toEqual(['Ash', 'Beech', 'Oak or ash?']);
  // Each takes back their own work alone.
  await ilse.page.keyboard.press('Control+z');
  // Ash was the last thing that Ilse wrote, though Mara wrote Beech after it. Undo on her side
  // must remove Ash, and Beech must stay on both.
  for (const app of [mara, ilse]) await expect.poll(() => notes(app)).toEqual(['Beech', 'Oak or ash?']);
  // What the host can't take keeps nobody from going on.
  const scan = join(folder, 'Scan.png');
  copyFileSync(oak, scan);
  // Truncating to more than the size lengthens the file with zeros, here to 83,886,081 bytes, one
  // more than 80 MB. The picture at its start remains readable, so nothing but the size can be the
  // reason for a refusal.
  truncateSync(scan, 80 * 1024 * 1024 + 1);
  await addPicture(ilse, scan);
  await expect
    .poll(() => toast(ilse))
    .toBe('The first collaboration version supports files up to 80 MB. “Scan.png” is larger.');
  await writeNote(ilse, 'Elm');
  await expect.poll(() => notes(mara)).toContain('Elm');
  // Had the scan been kept, there would be a second 300, as it is a copy of Oak.
  expect(await pictures(ilse)).toEqual([300, 301]);
  // Takes Elm back, which is why it is missing from the last list of this test.
  await ilse.page.keyboard.press('Control+z');
  await ilse.page.keyboard.press('Control+n');
  await expect.poll(() => toast(ilse)).toBe('Leave the shared board before starting another scene.');

  // Tables aren't shared: nobody is to write some for himself alone.
  await mara.page.click('#organize-tab');
  await mara.page.getByRole('button', { name: 'New table' }).click();
  await mara.page.getByLabel('Name your table').fill('Trees');
  await mara.page.getByRole('button', { name: 'Create table' }).click();
  await mara.page.getByText('Board changed before saving local tables.').first().waitFor();
  await mara.page.getByRole('button', { name: 'Cancel' }).click();
  await mara.page.click('#board-tab');

  // What lets people in is written down nowhere.
  const secret = JSON.parse(Buffer.from(code.slice(4), 'base64url').toString()).invite;
  // The secret is the "invite" field of the JSON that follows the four characters "PN1." in the
  // code. It is looked for while the board is still hosted, when the host's files are in use.
  const host = join(profile, 'collaboration-host');
  const files = readdirSync(host, { recursive: true }).map((name) => join(host, String(name)));
  // The host is still at work, so a file may be gone between the listing and this look at it. Such
  // a file is passed over instead of ending the test.
  const texts = files.filter((file) => statSync(file, { throwIfNoEntry: false })?.isFile());
  // Without this, an empty or misplaced folder would pass the search below unnoticed.
  expect(texts.length).toBeGreaterThan(3);
  for (const file of texts) expect(readFileSync(file).includes(secret), file).toBe(false);

  await share(mara);
  await mara.page.click('#collab-stop');
  await expect.poll(() => toast(mara)).toBe('Hosting stopped. Connected users are now offline.');
  await mara.page.click('#collab-close');
  await writeNote(mara, 'Mine again');

  await expect.poll(() => ilse.page.textContent('#scene-name')).toContain('Offline');
  expect(await toast(ilse)).toBe('Connection lost. Rejoin before editing; your local copy can still be saved.');
  // Not by writeNote(), which would wait for a note that must not appear.
  await ilse.setClipboard({ formats: { 'text/plain': 'Too late' } });
  await ilse.page.keyboard.press('Control+v');
  await expect.poll(() => toast(ilse)).toBe('The shared board is offline. Leave it to edit a local copy.');
  const copy = join(folder, 'copy.pelliton');
  ilse.answerDialog([copy]);
  await ilse.page.keyboard.press('Control+Shift+s');
  await expect.poll(() => toast(ilse)).toContain('Local copy saved.');
  expect(statSync(copy).size).toBeGreaterThan(1000);

  await share(ilse);
  await expect.poll(() => status(ilse)).toBe('Untitled board · editor · Connection lost');
  await ilse.page.click('#collab-leave');
  await expect.poll(() => toast(ilse)).toBe('Left the shared board. This copy can be saved or edited locally.');
  await ilse.page.click('#collab-resume');
  await expect
    .poll(() => toast(ilse))
    .toBe('Could not reach the host of this board. Its computer may be off, or no longer hosting.');
  await ilse.page.click('#collab-close');
  // Once she has left, her copy can be edited again. The list holds what was shared, Beech and Oak
  // or ash?, and her own Mine, but neither the refused Too late nor Mine again, which Mara wrote
  // after the hosting had stopped.
  await writeNote(ilse, 'Mine');
  expect(await notes(ilse)).toEqual(['Beech', 'Mine', 'Oak or ash?']);
});

test('what records are linked to can still be deleted, though the tables stay as they are', async () => {
  const note = { type: 'note', noteColor: '#ffe98f', w: 200, h: 120, y: 200 } as const;
  const items = [item('oak', { ...note, x: 200, text: 'Oak' }), item('ash', { ...note, x: 500, text: 'Ash' })];
  // Its one row links to the item "oak", so deleting everything on the board below also deletes
  // something that a table refers to.
  const table = {
    ...{ id: 'trees', name: 'Trees', sections: [], savedViews: [] },
    columns: [{ id: 'name', name: 'Name', type: 'text' as const }],
    rows: [{ id: 'r1', values: { name: 'Oak' }, links: [{ id: 'oak', kind: 'item' as const }] }],
  };
  const localTables = {
    version: 1,
    id: 'forest',
    revision: 0,
    tables: [{ table, revision: 0 }],
    receipts: [],
    trash: {},
  };
  const file = join(folder, 'trees.pelliton');
  await saveArchive(file, boardOf({ items, localTables }), (path) => ({ path }));
  mara.answerDialog([file]);
  await mara.page.keyboard.press('Control+o');
  await expect.poll(() => notes(mara)).toEqual(['Ash', 'Oak']);
  await share(mara);
  await mara.page.fill('#collab-name', 'Mara');
  await mara.page.click('#collab-host');
  await expect.poll(() => status(mara)).toContain('owner');
  await mara.page.click('#collab-close');

  await mara.page.keyboard.press('Control+a');
  await mara.page.keyboard.press('Delete');
  await expect.poll(() => notes(mara)).toEqual([]);

  // Whoever comes back to his own board has his tables there, and his file.
  await writeNote(mara, 'Elm');
  await leave();
  // An empty board takes the canvas first, so that the tables, the note and the name of the file
  // can't simply have stayed there when he comes back.
  await mara.page.keyboard.press('Control+n');
  await expect.poll(() => notes(mara)).toEqual([]);
  await comeBack();
  await expect.poll(() => notes(mara)).toEqual(['Elm']);
  await expect.poll(() => mara.page.title()).toContain('trees.pelliton');
  await mara.page.click('#organize-tab');
  await mara.page.locator('text=Trees >> visible=true').first().waitFor();
  await mara.page.click('#board-tab');
  await writeNote(mara, 'Fir');
  // No answer is laid ready for a dialog: the board must still know the file that it was opened
  // from.
  await mara.page.keyboard.press('Control+s');
  await expect.poll(() => toast(mara)).toBe('Board saved.');
});

test('a picture that its host can not take is named, and stays on the board that is shared without it', async () => {
  const scan = join(folder, 'Scan.png');
  copyFileSync(oak, scan);
  truncateSync(scan, 80 * 1024 * 1024 + 1);
  await addPicture(mara, scan);
  // On a board of one's own the size is no obstacle. The limit counts from the moment of hosting,
  // and must not cost the owner his picture.
  await expect.poll(() => pictures(mara)).toEqual([300]);
  await share(mara);
  await mara.page.fill('#collab-name', 'Mara');
  await mara.page.click('#collab-host');
  await expect.poll(() => toast(mara)).toContain('“Scan.png” is larger.');
  expect(await pictures(mara)).toEqual([300]);
});

test('whoever comes back to his own board gets what others have done since, and keeps what he has', async () => {
  const scan = join(folder, 'Scan.png');
  copyFileSync(oak, scan);
  truncateSync(scan, 80 * 1024 * 1024 + 1);
  await addPicture(mara, scan);
  await writeNote(mara, 'Oak');
  await writeNote(mara, 'Ash');
  // Gives the board a file, which the end of this test replaces with another board.
  mara.answerDialog([join(folder, 'trees of mara.pelliton')]);
  await mara.page.keyboard.press('Control+Shift+s');
  await expect.poll(() => toast(mara)).toContain('Local copy saved.');
  const code = await hostAndInvite();
  await share(ilse);
  await joinWith(ilse, code);
  await expect.poll(() => status(ilse)).toContain('editor');
  await ilse.page.click('#collab-close');

  await leave();
  // Both write while they are apart, so that coming back has to join the two: neither side may
  // simply replace the other.
  await writeNote(mara, 'Written alone');
  await writeNote(ilse, 'Meanwhile');
  // Hosting it once more would leave Ilse on another board.
  await host();
  await mara.page.waitForSelector('text=Ilse would not see a new one.');
  // Going on leads back to the board that Ilse is on, as the common list below shows. The name
  // must match exactly, since a part of a longer name would do otherwise.
  await mara.page.getByRole('button', { name: 'Go on', exact: true }).click();
  await expect.poll(() => status(mara)).toContain('owner');
  await mara.page.click('#collab-close');
  const all = ['Ash', 'Meanwhile', 'Oak', 'Written alone'];
  for (const app of [mara, ilse]) await expect.poll(() => notes(app)).toEqual(all);
  // The scan is too large to be shared, so Mara has it and Ilse has no picture at all.
  expect([await pictures(mara), await pictures(ilse)]).toEqual([[300], []]);
  await expect.poll(() => mara.page.title()).toContain('trees of mara');

  // Another board has taken the place of his: nobody gets that, and nothing goes because of it.
  await leave();
  await mara.page.keyboard.press('Control+n');
  await expect.poll(() => notes(mara)).toEqual([]);
  const other = boardOf({ items: [item('a', { type: 'note', text: 'Lamps' })] });
  // The file is replaced while an empty board is on the canvas, so coming back finds Lamps under
  // the path of his board. Lamps must then be missing from the lists of both.
  await saveArchive(join(folder, 'trees of mara.pelliton'), other, (path) => ({ path }));
  await comeBack();
  await writeNote(ilse, 'Still here');
  for (const app of [mara, ilse]) await expect.poll(() => notes(app)).toEqual([...all, 'Still here'].sort());
});

test('whoever comes back to a board without a file, from another one, takes nothing from anybody', async () => {
  // Pasted from the clipboard, the picture has no file that it could be read from again, and the
  // board isn't saved to one either.
  await mara.setClipboard({ formats: { 'image/png': readFileSync(oak) } });
  await mara.page.keyboard.press('Control+v');
  await expect.poll(() => pictures(mara)).toEqual([300]);
  await writeNote(mara, 'Oak');
  const code = await hostAndInvite();
  await share(ilse);
  await joinWith(ilse, code);
  await expect.poll(() => status(ilse)).toContain('editor');
  await ilse.page.click('#collab-close');
  const all = ['Oak'];
  // Each round adds two notes, one from Ilse before he leaves and one from Mara after he is back:
  // Oak, then Oak, Elm and Elm too, and so on. Several rounds show that nothing is lost or doubled
  // by coming back repeatedly.
  for (const word of ['Elm', 'Fir', 'Yew', 'Ivy']) {
    await writeNote(ilse, word);
    all.push(word);
    // He must have her word before he leaves, so that this round is about keeping it. The sorted
    // copy leaves "all" in the order of writing.
    await expect.poll(() => notes(mara)).toEqual(all.toSorted());
    await leave();
    await mara.page.keyboard.press('Control+n');
    await expect.poll(() => notes(mara)).toEqual([]);
    await comeBack();
    for (const app of [mara, ilse]) await expect.poll(() => notes(app)).toEqual(all.toSorted());
    for (const app of [mara, ilse]) await expect.poll(() => pictures(app)).toEqual([300]);
    // What was pasted when the board was open before may go, but not from under it.
    await writeNote(mara, `${word} too`);
    all.push(`${word} too`);
    // The check of the pictures in the next round shows whether the pasted one has outlasted this
    // saving.
    expect(await mara.ask('save-all')).toBe(true);
  }
});
