// Writing with the pointer and the keyboard alone, as a user does it.

import { afterEach, beforeEach, expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { drawing, item } from '../../../../tests/small-scene.ts';

const board = await openBoard();
const { mouse, keyboard: keys } = board.page;

/**
 * 200 by 200 with its top at 300, which is what the pointer positions below rely on.
 */
const note = (id: string, x: number) => item(id, { type: 'note', x, y: 300, w: 200, h: 200 });
/**
 * Maps each item's id to its text. Canvas texts share the key 'text', because one drawn during a
 * test has an id that isn't known beforehand. With several of them, the last would win.
 */
const texts = async () => {
  const { items, annotations } = await board.scene();
  return Object.fromEntries(
    [...items, ...annotations].map((text) => [text.type === 'text' ? 'text' : text.id, text.text]),
  );
};

beforeEach(async () => {
  await board.show({ items: [note('a', 400), note('b', 700)] });
  await keys.press('v');
});
afterEach(() => expect(board.faults.splice(0)).toEqual([]));

test('one click is enough to go on in another note', async () => {
  await board.click('a');
  await keys.type('one');
  await board.click('b');
  await keys.type('two');
  // Tab has to write a tab into the note. If it moved the focus, 'three' would be lost or taken
  // for shortcuts.
  await keys.press('Tab');
  await keys.type('three');
  await mouse.click(1100, 700);
  expect(await texts()).toEqual({ a: 'one', b: 'two\tthree' });
});

test('a frame that takes the keyboard and has to give it back ends no text, and one that was pressed does', async () => {
  await keys.press('n');
  await mouse.click(900, 650);
  await keys.type('War');
  // All within one call, so the editor has the keyboard back long before the half second is over
  // after which a lost focus ends the typing.
  await board.page.evaluate(() => {
    const editor = document.activeElement as HTMLElement;
    const frame = document.body.appendChild(document.createElement('iframe'));
    frame.focus();
    frame.blur();
    editor.focus();
  });
  await keys.type('mer');
  // Counts notes by their words, since the id of the new note isn't known. Exactly one shows that
  // 'War' and 'mer' went into the same note.
  const count = async () => Object.values(await texts()).filter((text) => text === 'Warmer').length;
  expect(await board.page.evaluate(() => document.activeElement!.textContent)).toBe('Warmer');
  // This time the frame keeps the keyboard, so the typing ends once the wait is over, and the
  // class on the body goes with it.
  await board.page.evaluate(() => document.querySelector('iframe')!.focus());
  await expect.poll(() => board.page.locator('body.writing').count()).toBe(0);
  expect(await count()).toBe(1);
  // The page is shared, so the frame must not be left for the tests that follow.
  await board.page.evaluate(() => document.querySelector('iframe')!.remove());
});

test('a box drawn with the text tool is written in, and a click beside it ends that and does no more', async () => {
  await keys.press('t');
  await board.drag({ x: 400, y: 600 }, 200, 60);
  await keys.type('Hello');
  // Whoever logs out or closes the window now keeps it.
  await expect.poll(() => board.page.title()).toMatch(/^•/);
  await mouse.click(1100, 700);
  await keys.press('v');
  expect(await texts()).toMatchObject({ text: 'Hello' });
  // The size is that of the drawn box and not that of the word in it.
  expect((await board.scene()).annotations).toMatchObject([{ textWidth: 200, textHeight: 60 }]);

  // A double-click close to the text, and then a handle of the editor.
  await mouse.dblclick(396, 620);
  await keys.type(' there');
  // The box ends at 600, 660, so this seizes the handle just outside its lower right corner.
  // Pulling it by 100 and 40 makes 300 by 100 out of 200 by 60.
  await board.drag({ x: 605, y: 665 }, 100, 40);
  expect(await texts()).toMatchObject({ text: 'Hello there' });
  expect((await board.scene()).annotations).toMatchObject([{ textWidth: 300, textHeight: 100 }]);
});

test('a text that a click has put on the board grows to the side, and shows as it was written', async () => {
  await board.show('');
  await keys.press('t');
  await mouse.click(400, 600);
  await keys.type('International style');
  // Taken while the editor is open, to be compared with the finished text: equal heights mean that
  // no line breaks differently once it is shown.
  const height = await board.page.$eval('.inline-text-editor', (editor) => editor.scrollHeight);
  await keys.press('Control+Enter');
  await board.frame();
  const shown = await board.page.$eval('.canvas-text-display', (text) => [text.scrollHeight, text.clientHeight]);
  expect(shown).toEqual([height, height]);
  const { textWidth } = (await board.scene()).annotations[0]!;
  expect(textWidth).toBeGreaterThan(120);
  expect(textWidth).toBeLessThan(280);
  expect(height).toBe(40);
});

test('a click with the text tool or a pen goes on in a text, where it lands', async () => {
  const points = [{ x: 400, y: 618 }];
  await board.show({ annotations: [drawing('t', { type: 'text', text: 'One two', points, textWidth: 200 })] });
  for (const tool of ['t', 'b']) {
    await keys.press(tool);
    // Just right of the edge at 400, so the caret lands before the first letter. The first round
    // gives 'tOne two', and the second puts its 'b' in front of that.
    await mouse.click(401, 612);
    await keys.type(tool);
    // Ends the typing, without which the next key would be written into the text instead of
    // choosing a tool.
    await keys.press('Control+Enter');
  }
  expect(await texts()).toEqual({ text: 'btOne two' });
});

test('the board follows whoever writes beyond the edge of the window', async () => {
  const lines = (count: number) => Array.from({ length: count }, (_, i) => i).join('\n');
  const points = [{ x: 400, y: 318 }];
  // Forty numbered lines and an empty one, 940 high from near 300, so the end lies far below where
  // the writing begins.
  await board.show({ annotations: [drawing('t', { type: 'text', text: `${lines(40)}\n`, points, textHeight: 940 })] });
  const top = async () => (await board.scene()).camera.y;
  await mouse.dblclick(402, 340);
  // An empty line in the middle, and one at the end.
  await keys.press('Enter');
  await board.frame();
  expect(await top()).toBe(0);
  await keys.press('Control+End');
  await keys.press('Enter');
  // Polled, as the camera may take a few frames to arrive. A negative y means that the board has
  // moved up.
  await expect.poll(top).toBeLessThan(-300);
  await keys.press('Escape');
});

test('drawn notes and checklists are there to be written in', async () => {
  await keys.press('n');
  await board.drag({ x: 400, y: 600 }, 200, 100);
  await mouse.click(500, 650);
  await keys.type('Note');
  await keys.press('Escape');
  await board.page.evaluate(() => document.body.classList.add('controls-pinned'));
  await board.page.click('[data-tool=checklist]');
  await board.drag({ x: 700, y: 600 }, 200, 100);
  await keys.type('milk');
  await mouse.click(1100, 700);
  // The two notes from the start are still without text. 'Note' shows that Escape keeps what was
  // written in a note, unlike in a canvas text.
  expect(Object.values(await texts())).toEqual([undefined, undefined, 'Note', '☐ milk']);
});

test('a press on something else takes the keys from a checklist', async () => {
  const checklist = { version: 1, items: [{ id: 'r', text: 'milk', checked: false }] } as const;
  await board.show({ items: [item('p', { x: 800, y: 300 }), { ...note('l', 400), checklist }] });
  await board.page.click('.checklist-row textarea');
  await board.click('p');
  // Has to remove the picture that was just pressed. If the row still had the keys, it would act
  // on the word 'milk'.
  await keys.press('Delete');
  expect((await board.scene()).items).toMatchObject([{ id: 'l', checklist }]);
  await board.page.click('.checklist-row textarea');
  // Within the checklist's own note, which reaches down to 500, but below its row. The press
  // selects the note, so Delete now removes all of it.
  await mouse.click(500, 480);
  await keys.press('Delete');
  expect((await board.scene()).items).toEqual([]);
  expect(await board.page.locator('.checklist-format').count()).toBe(0);
});

test("the scroll bar of a long note doesn't move it", async () => {
  await board.show({ items: [{ ...note('a', 400), text: 'line\n'.repeat(30) }] });
  // Starts three pixels inside the right edge, where the scroll bar of the thirty lines is. A drag
  // that moved the note would leave it at a y of 360.
  await board.drag({ x: 597, y: 350 }, 0, 60);
  expect((await board.scene()).items).toMatchObject([{ x: 400, y: 300 }]);
});
