// Files that come onto the board of the running application, and what is done with them there: one undo step each.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import { type App, startApp } from './app.ts';
import { pdf, pdfOf, stream } from './pdf.ts';
import { board, item } from './small-scene.ts';

/**
 * Drives one running application through its dialogs, keys, clipboard and drag events, and reads
 * the result from the page. Starting it once saves time, but the tests share its clipboard, opened
 * links and undo history; only the board is emptied before each of them. Most checks poll, because
 * a key press returns before the files have been read and drawn.
 */
let app: App;
/**
 * The system adds random letters to the name, so two runs at once do not write into the same
 * folder.
 */
const folder = mkdtempSync(join(tmpdir(), 'pictures-'));
const path = (name: string) => join(folder, name);

beforeAll(async () => {
  const picture = sharp({ create: { width: 1000, height: 600, channels: 3, background: '#2a9d8f' } });
  // The long name has 48 * 5 + 8 = 248 characters, just under the 255 that common file systems
  // allow.
  await Promise.all(
    ['coast.png', 'bowl.png', `${'long '.repeat(48)}name.png`].map((name) => picture.toFile(path(name))),
  );
  app = await startApp();
});
// The application stops first, so that it no longer reads from the folder when that is deleted.
afterAll(async () => {
  await app.stop();
  rmSync(folder, { recursive: true });
});

const items = () => app.page.locator('.reference');
const press = (key: string) => app.page.keyboard.press(key);
const shows = (count: number) => expect.poll(() => items().count()).toBe(count);
const toast = () => app.page.locator('#toast').textContent();

// Emptying the board by keys is itself something that can be undone, so a test should undo no more
// steps than it made.
beforeEach(async () => {
  await press('Control+a');
  await press('Delete');
  await shows(0);
});

test('chosen files are placed, copied and deleted', async () => {
  app.answerDialog([path('coast.png'), path('bowl.png')]);
  await app.page.click('#welcome-import');
  await shows(2);
  expect(await toast()).toBe('2 references added');
  await press('Control+d');
  await shows(4);
  // Only the two copies are selected after Control+d, so two of the four go.
  await press('Delete');
  await shows(2);
  // Three steps back: the deletion (4), the copying (2) and the import (0). Placing two files
  // counts as one step.
  for (const count of [4, 2, 0]) {
    await press('Control+z');
    await shows(count);
  }
});

test('dropped files land where they are let go', async () => {
  // Playwright's mouse can not bring files from outside the page, so the drag goes through the
  // browser's own debugging protocol. Mask 1 allows copying.
  const session = await app.page.context().newCDPSession(app.page);
  const data = { items: [], files: [path('coast.png')], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: 700, y: 500, data });
  await shows(1);
  const box = (await items().boundingBox())!;
  // The middle of the picture, not its corner, has to lie at the pointer. Rounding takes away
  // fractions of a pixel.
  expect([box.x + box.width / 2, box.y + box.height / 2].map(Math.round)).toEqual([700, 500]);
  await press('Control+z');
  await shows(0);
});

test('a picture dragged out of a web page is kept, though it lies in no file', async () => {
  // Plain numbers can be handed over to the page, which makes bytes of them again.
  const picture = [...(await sharp(path('coast.png')).toBuffer())];
  const dropped = (name: string) =>
    app.page.evaluate(
      ([picture, name]) => {
        // A file made by a script has a name and bytes but no path on the disk, just like a
        // picture dragged from a web page.
        const dataTransfer = new DataTransfer();
        dataTransfer.items.add(new File([new Uint8Array(picture)], name));
        const at = { clientX: 700, clientY: 500, bubbles: true, cancelable: true };
        document.getElementById('viewport')!.dispatchEvent(new DragEvent('drop', { dataTransfer, ...at }));
      },
      [picture, name] as const,
    );
  await dropped('glaze.png');
  await shows(1);
  await expect.poll(toast).toBe('1 reference added');
  const box = (await items().boundingBox())!;
  expect([box.x + box.width / 2, box.y + box.height / 2].map(Math.round)).toEqual([700, 500]);
  // The message is awaited first. Only then does the unchanged count show that the file was
  // refused and not merely late.
  await dropped('glaze.exe');
  await expect.poll(toast).toBe('Unsupported file: glaze.exe');
  await shows(1);
});

test('what can not be read is told, and the rest arrives', async () => {
  // The first file was never written. It stands before the good one, so this also shows that a
  // failure does not end the import.
  app.answerDialog([path('missing.png'), path(`${'long '.repeat(48)}name.png`)]);
  await press('Control+i');
  await shows(1);
  await expect.poll(toast).toBe('missing.png: Not a local file.');
});

test('a drawing that would hold up the page shows as damaged, or stands still before it does', async () => {
  const times = (count: number, part: string) => part.repeat(count);
  const levels = (count: number, level: (number: number) => string) =>
    Array.from({ length: count }, (_, number) => level(number)).join('');
  // Each level draws the one below ten times: `uses(1)` makes 10 rectangles, `uses(9)` a thousand
  // million, from a few lines of text.
  const uses = (count: number) =>
    `<defs><rect id="a0" width="9" height="9"/>${levels(count, (n) => `<g id="a${n + 1}">${times(10, `<use href="#a${n}"/>`)}</g>`)}</defs><use href="#a${count}"/>`;
  // The same growth with patterns: each tile holds ten rectangles filled with the pattern before
  // it, so p9 is nine levels deep. The widths differ from level to level.
  const tiles = levels(9, (n) => {
    const tile = times(10, `<rect width="40" height="40" fill="url(#p${n})"/>`);
    return `<pattern id="p${n + 1}" width="${41 + n}" height="41" patternUnits="userSpaceOnUse">${tile}</pattern>`;
  });
  // `rules` nests 20 selectors with four choices each over 200 nested groups, which is costly to
  // match, not to draw. `later` is harmless when it loads, since its animation brings in p9 only
  // after a second.
  const drawings = {
    logo: uses(1),
    bomb: uses(9),
    rules: `<style>${times(20, 'g,a,b,c{')}x:y${times(20, '}')}</style>${times(200, '<g>')}${times(200, '</g>')}`,
    later: `<style>@keyframes k{to{fill:url(#p9)}}#x{animation:k 1s 1s both}</style>${tiles}<rect id="x" width="90" height="60"/>`,
    // Seen in a frame of another shape.
    below: `${tiles}<rect y="90" width="90" height="900" fill="url(#p9)"/>`,
  };
  const media = Object.entries(drawings).map(([drawing, content]) => {
    const id = `${drawing}.svg`;
    const size = 'width="90" height="60" viewBox="0 0 90 60"';
    writeFileSync(path(id), `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${content}</svg>`);
    // The frame is ten times as tall as the drawing's own 60, for the sake of `below`, whose
    // rectangle starts at 90, outside the view box.
    return item('image', { id, name: id, assetId: id, w: 90, h: 600 });
  });
  const file = path('stranger.pelliton');
  await saveArchive(file, board({ items: media }), (name) => ({ path: path(name) }));
  app.answerDialog([file]);
  await press('Control+o');
  // A loaded picture gives its width. One that failed has width 0, and then the text of its
  // reference is given instead, so one poll can wait for either outcome.
  const width = (id: string) =>
    app.page.evaluate((id) => {
      const picture = document.querySelector<HTMLImageElement>(`.reference img[alt="${id}.svg"]`);
      return picture?.naturalWidth || picture?.closest('.reference')?.textContent;
    }, id);
  const damaged = expect.stringContaining('This image could not be loaded.');
  for (const [id, shown] of Object.entries({ logo: 90, later: 90, below: 90, bomb: damaged, rules: damaged }))
    await expect.poll(() => width(id), { timeout: 60_000 }).toEqual(shown);
  // The animation of `later` waits one second and runs for one. After 2.5 seconds it is over, and
  // the page must still be able to draw.
  await new Promise((resolve) => setTimeout(resolve, 2500));
  await app.drawn();
});

test('a PDF whose stamp would take all memory on the screen alone is refused in a sentence, and the next one shows', async () => {
  // Each sheet is a transparent group that draws the object after it, so a viewer has to hold all
  // of them open at once.
  const sheet = (n: number) =>
    stream(
      '/G gs /X Do',
      `/Type /XObject /Subtype /Form /BBox [0 0 400 500] /Group << /S /Transparency >>
       /Resources << /ExtGState << /G << /ca 0.9 >> >> /XObject << /X ${n + 1} 0 R >> >>`,
    );
  // Objects are numbered by their place: the sheets are 5 to 704, and the last one draws 705, the
  // small rectangle. A stamp with flags 0 lacks the print flag, so it appears on the screen only.
  const stamped = pdfOf([
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 420 594] /Annots [4 0 R] >>',
    '<< /Type /Annot /Subtype /Stamp /F 0 /Rect [0 0 400 500] /AP << /N 5 0 R >> >>',
    ...Array.from({ length: 700 }, (_, at) => sheet(at + 5)),
    stream('0 0 9 9 re f', '/Type /XObject /Subtype /Form /BBox [0 0 400 500]'),
  ]);
  for (const [name, content] of Object.entries({ 'stamp.pdf': stamped, 'brief.pdf': pdf(['Everything']) })) {
    writeFileSync(path(name), content);
    app.answerDialog([path(name)]);
    await press('Control+i');
  }
  const texts = () => items().allTextContents();
  await expect
    .poll(texts, { timeout: 60_000 })
    .toEqual([
      expect.stringContaining('Drawing it would use up this computer’s memory or processor.'),
      expect.stringContaining('1 / 1'),
    ]);
});

test('pictures and texts are pasted, and pictures copied', async () => {
  await app.setClipboard({ formats: { 'text/plain': 'Pick two glazes' } });
  await press('Control+v');
  await expect.poll(() => items().textContent()).toContain('Pick two glazes');
  await app.setClipboard({ formats: { 'image/png': await sharp(path('coast.png')).toBuffer() } });
  await press('Control+v');
  await shows(2);
  // The picture just pasted is the selection, so the clipboard must hold a PNG and nothing of the
  // note.
  await press('Control+c');
  await expect.poll(() => [...app.copied().formats.keys()]).toEqual(['image/png']);
});

test('a link in a note opens outside the application', async () => {
  // The list is shared with the other tests, so links opened earlier have to go first.
  app.links.length = 0;
  await app.setClipboard({ formats: { 'text/plain': 'See https://example.com/clay' } });
  await press('Control+v');
  await app.page.click('.note a');
  await expect.poll(() => app.links).toEqual(['https://example.com/clay']);
});
