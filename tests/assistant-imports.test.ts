// Files that the assistant brings, through the real application.

import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { closedBy } from './app.ts';
import { type Bringing, startBringing } from './bringing.ts';
import { pdf } from './pdf.ts';

/**
 * Empty until beforeAll fills them in. The cast lets the tests use them without asking whether
 * they are set.
 */
let { sites, start, stop } = {} as Bringing;
beforeAll(async () => {
  ({ sites, start, stop } = await startBringing());
});
/**
 * Set anew at each start, so contents and afterEach deal with the application that runs now.
 */
let { app, bring } = {} as Awaited<ReturnType<Bringing['start']>>;
// The question mark is for a first test that fails before it has started one.
afterEach(() => app?.stop());
afterAll(() => stop());

/**
 * Holds the saved copy, which has to outlast the application that wrote it.
 */
const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
const picture = readFileSync('docs/board.jpg');

const contents = () => app.page.locator('.reference').count();

test('files come into lanes and groups, are there after a restart, and come once', async () => {
  const film = readFileSync('tests/media/red-then-blue.mp4');
  // The brief names linked.jpg in its text. That file is not among the links given to the
  // assistant, so it can come only by way of the PDF.
  const brief = pdf(['Everything for the lamp', 'See https://files.example/linked.jpg.']);
  sites.file('files.example/coast.jpg', { type: 'image/jpeg', body: picture });
  sites.file('files.example/film.mp4', { type: 'video/mp4', body: film });
  sites.file('files.example/brief.pdf', { type: 'application/pdf', body: brief });
  // One more byte makes the content differ from coast.jpg, while it can still be shown as a
  // picture.
  sites.file('files.example/linked.jpg', { type: 'image/jpeg', body: Buffer.concat([picture, Buffer.from('2')]) });
  // Nothing is served for gone.jpg. Three of these links and the one from the brief make the 4
  // imported, and gone.jpg is the 1 that needs attention.
  const links = ['coast.jpg', 'film.mp4', 'brief.pdf', 'gone.jpg'].map((name) => `https://files.example/${name}`);
  ({ app, bring } = await start());
  // The answer is laid ready before the key that opens the dialog.
  app.answerDialog([resolve('docs/board.jpg')]);
  await app.page.keyboard.press('Control+i');
  await expect.poll(contents).toBe(1);
  // The assistant is told in JSON. It is parsed here for the whole text; the later checks search
  // the raw string.
  const told = JSON.parse(await bring(...links));
  expect(told.result).toBe(
    `Imported 4 file(s); 0 already on this board; 1 need attention.
coast.jpg
film.mp4
brief.pdf
linked.jpg
Needs attention:
https://files.example/gone.jpg: The link needs access or did not return a downloadable file.`,
  );
  expect(await app.page.textContent('#toast')).toBe('Imported 4 file(s) · 1 need attention.');
  const copy = join(folder, 'Lamp.pelliton');
  app.answerDialog([copy]);
  await app.page.keyboard.press('Control+Shift+s');
  await app.page.getByText('Local copy saved.').waitFor();
  await app.stop();

  ({ app, bring } = await start());
  app.answerDialog([copy]);
  await app.page.keyboard.press('Control+o');
  // This counts items on the board, not files, so it need not equal the number of pictures and
  // imports.
  await expect.poll(contents).toBe(6);
  const names = await app.page.locator('.group-label').allTextContents();
  expect(names.join()).toMatch(/Artwork.*Briefs/);
  // The links are known again after the board was opened from its copy. The 4 include linked.jpg,
  // found through the brief once more, and a second count below shows that nothing was added.
  expect(await bring(...links)).toMatch(/Imported 0 file\(s\); 4 already on this board; 1 need/);
  expect(await contents()).toBe(6);
});

test('whatever is done on the board while files are on their way, they are placed, and the view goes or leads to them', async () => {
  ({ app, bring } = await start());
  const { page } = app;
  // Counts only items with a picture, so the notes written in between do not shift the numbers:
  // first.jpg is 0 and second.jpg is 1. An item is in view when all four edges are within the
  // window.
  const inView = (at: number) =>
    page
      .locator('.reference:has(img)')
      .nth(at)
      .evaluate((item) => {
        const { left, right, top, bottom } = item.getBoundingClientRect();
        return left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight;
      });
  // Waits until the note is there, so what follows in the test surely comes after the change to
  // the board.
  const write = async (text: string) => {
    await app.setClipboard({ formats: { 'text/plain': text } });
    await page.keyboard.press('Control+v');
    await page.locator('.reference', { hasText: text }).waitFor();
  };
  await write('Mine');
  sites.file('files.example/first.jpg', { type: 'image/jpeg', body: Buffer.concat([picture, Buffer.from('3')]) });
  await bring('https://files.example/first.jpg');
  await expect.poll(() => inView(0)).toBe(true);

  // The answer is held back until the test calls send, which does nothing until a request has
  // come. That leaves a moment in which the file is on its way.
  let asked = 0;
  let send = () => {};
  sites.answer('files.example/second.jpg', (_, response) => {
    asked++;
    send = () => void response.writeHead(200, { 'Content-Type': 'image/jpeg' }).end(picture);
  });
  const told = bring('https://files.example/second.jpg');
  // Without this wait, send could be called while it is still the empty function, and the import
  // would hang.
  await expect.poll(() => asked).toBe(1);
  await write('Meanwhile');
  send();
  expect(await told).toContain('Imported 1 file(s)');
  // The note written in between did not make the file be fetched a second time.
  expect(asked).toBe(1);
  // The event is sent straight to the button, and hidden ones are sought too, so this works even
  // when the toast has faded.
  await page.locator('#toast').getByRole('button', { name: 'Show', includeHidden: true }).dispatchEvent('click');
  await expect.poll(() => inView(1)).toBe(true);
  expect(await page.locator('.reference', { hasText: 'Meanwhile' }).count()).toBe(1);
});

test('the user chooses among large files, skips them, or closes the question', async () => {
  const large = Buffer.alloc(101 * 1024 * 1024);
  const links = ['take.zip', 'other.zip'].map((name, at) => {
    // The first byte tells the two files apart. Buffer.from copies, so the first keeps its 0 when
    // the second sets 1; with the shared buffer both would end up the same.
    large[0] = at;
    sites.file(`large.example/${name}`, { type: 'application/octet-stream', body: Buffer.from(large) });
    return `https://large.example/${name}`;
  });
  ({ app, bring } = await start());
  // The window can be there before its list is, so this waits for the first name.
  const review = async (): Promise<Page> => {
    const page = await app.window('file-review');
    await page.getByText('take.zip').first().waitFor();
    return page;
  };
  // The quotation mark belongs to the JSON text that bring gives back, so the pattern holds to its
  // beginning.
  const skipped = (count: number) => new RegExp(`"Imported 0 file.* ${count} file\\(s\\) skipped`);
  const told = bring(...links);
  const first = await review();
  expect(await first.locator('.review-file').allTextContents()).toEqual([
    `take.zip101 MB · Large original; a smaller review download was not identified.${links[0]}`,
    `other.zip101 MB · Large original; a smaller review download was not identified.${links[1]}`,
  ]);
  await closedBy(first, () => first.keyboard.press('Escape'));
  expect(await told).toMatch(skipped(2));

  const again = bring(...links);
  const second = await review();
  // Closing the window itself counts like Escape: both files are skipped, and the assistant still
  // gets its answer.
  await closedBy(second, () => second.close());
  expect(await again).toMatch(skipped(2));

  const last = bring(...links);
  const third = await review();
  // One of two is ticked, so 1 is imported and 1 skipped. The pattern below looks for a backslash
  // and an n, because the line break is still escaped in the JSON.
  await third.getByRole('checkbox', { name: /take/ }).check();
  await closedBy(third, () => third.getByRole('button', { name: 'Include selected files' }).click());
  expect(await last).toMatch(/Imported 1 file.* 1 file\(s\) skipped\.\\ntake\.zip/);
});
