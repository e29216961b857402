// Media take a while to arrive, and people go on meanwhile.

import { beforeEach, expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';

declare const importing: typeof import('./import.ts');

const board = await openBoard({ importing: '../src/canvas/page/commands/import.ts' });
const { keyboard, mouse } = board.page;

/** A picture is on its way until `arrive`. */
beforeEach(async () => {
  await board.show('a300,300');
  await board.page.evaluate(() => {
    // With its size given, `addImported` needn't load the picture to measure it.
    const asset = { id: 'b', name: 'bowl.png', type: 'image' as const, url: '', size: { w: 100, h: 100 } };
    const page = globalThis as unknown as { board: Record<string, unknown> };
    const coming = new Promise((done) => addEventListener('arrive', done, { once: true }));
    const answer = () => coming.then(() => ({ ok: true, value: { assets: [asset], errors: [] } }));
    const core = page.board;
    // Just `importFiles` is answered here; other calls, such as `beyondRoom` for the admission,
    // still reach the core.
    page.board = new Proxy(core, { get: (_, name: string) => (name === 'importFiles' ? answer : core[name]) });
    // Not awaited, as it ends only after `arrive`, which the tests send later.
    void importing.holdForImport(importing.importReferences(['bowl.png'], { x: 300, y: 600 }));
  });
});
const arrive = async () => {
  await board.page.evaluate(() => dispatchEvent(new Event('arrive')));
  // The event only lets the import go on; the item follows some steps later, so the scene is
  // polled.
  await expect.poll(async () => (await board.scene()).items.some(({ assetId }) => assetId === 'b')).toBe(true);
};
const notes = async () => (await board.scene()).items.flatMap(({ type, text }) => (type === 'note' ? [text] : []));

test('a note that is begun meanwhile takes what is typed, before and after they arrive', async () => {
  await keyboard.press('n');
  // The click counts as having gone on to something else, so `holdForImport` lets the letters
  // through to the note.
  await mouse.click(700, 300);
  await keyboard.type('be');
  await arrive();
  await keyboard.type(' low');
  expect(await notes()).toEqual(['be low']);
});

test('a new note still waits for its first letter when they arrive', async () => {
  await keyboard.press('n');
  await mouse.click(700, 300);
  // The note is still empty at this moment, and the arriving picture must not take the keys from
  // it.
  await arrive();
  await keyboard.type('be');
  expect(await notes()).toEqual(['be']);
});

test('what is pressed for them waits', async () => {
  await keyboard.press('Control+a');
  await keyboard.press('Delete');
  // Without a click or a tool, both keys are held back, so the first picture is still there.
  expect(await board.text()).toContain('a300,300');
  // `arrive` would poll for the new picture, which the held Delete may remove before it is seen.
  await board.page.evaluate(() => dispatchEvent(new Event('arrive')));
  await expect.poll(board.text).toBe('');
});
