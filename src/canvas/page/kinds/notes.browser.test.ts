/*
 * Drives sticky notes and checklists in a real browser page, from the first letter to undo, locks
 * and view-only access. One page is opened for all tests, so each starts by putting up a board of
 * its own, and hooks reset the access and empty the list of faults. Tests act mostly through keys
 * and the mouse, then read the item, the tool and the number of undo steps back out of the page.
 * Within a test the order counts: later expectations build on the keys pressed before them.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { item } from '../../../../tests/small-scene.ts';
import { holdWaits } from '../../../../tests/waits.ts';
import type { Item } from '../../../model/scene.ts';

/**
 * These exist for the type checker alone. The callbacks given to page.evaluate run in the browser,
 * where the names are looked up; using one of them outside such a callback would throw a
 * ReferenceError.
 */
declare const scene: typeof import('../board/scene.ts');
declare const edits: typeof import('../board/edits.ts');
declare const steps: typeof import('../board/steps.ts');
declare const undoing: typeof import('../board/history.ts');
declare const tools: typeof import('../board/tool.ts');
declare const access: typeof import('../board/access.ts');
declare const notes: typeof import('./note.ts');
declare const newNotes: typeof import('./new-note.ts');
declare const typing: typeof import('../text/typing.ts');

/**
 * The keys here have to be the names declared above, since the callbacks in the page use them.
 */
const board = await openBoard({
  scene: '../src/canvas/page/board/scene.ts',
  edits: '../src/canvas/page/board/edits.ts',
  steps: '../src/canvas/page/board/steps.ts',
  undoing: '../src/canvas/page/board/history.ts',
  tools: '../src/canvas/page/board/tool.ts',
  access: '../src/canvas/page/board/access.ts',
  notes: '../src/canvas/page/kinds/note.ts',
  newNotes: '../src/canvas/page/kinds/new-note.ts',
  typing: '../src/canvas/page/text/typing.ts',
});
const { page } = board;
const keys = page.keyboard;
const pass = await holdWaits(page, 300);

// Taking the faults out of the list while checking them keeps one test's fault from failing the
// next one too.
afterEach(() => expect(board.faults.splice(0)).toEqual([]));

/**
 * The given fields come last and win, also over the id. Unless a test moves it, the card covers x
 * 300 to 600 and y 200 to 400, so a press at 900, 700 lands beside it.
 */
const note = (fields: Partial<Item>): Item =>
  item('a', { type: 'note', name: 'Note', x: 300, y: 200, w: 300, h: 200, ...fields });
/**
 * The topmost item, which is the newest one after something was added. On an empty board it is
 * undefined in spite of the assertion.
 */
const record = () => page.evaluate(() => scene.scene.items.at(-1)!);
/**
 * An absolute count: tests that expect 0 or 1 rely on board.show leaving no earlier steps behind.
 */
const undoSteps = () => page.evaluate(() => steps.past.length);
/**
 * Without a pointer the caret goes to the end of the text, which is why typing " two" after "One"
 * gives "One two". A refusal is silent, so tests for it have to look at typing.typing.
 */
const edit = () => page.evaluate(() => notes.noteText('a')!._edit());

// Some tests leave the page as a viewer. This outer hook runs before those inside a describe, so
// drawing a note there is allowed again.
beforeEach(() => page.evaluate(() => access.setAccess(undefined)));

describe('a sticky note', () => {
  test('of a million lines shows its beginning, and others their whole text', async () => {
    const long = note({ id: 'b', text: `Stairs${'\n'.repeat(1_000_000)}` });
    await board.show({ items: [note({ text: 'One' }), long] });
    const shown = () => page.evaluate(() => ['a', 'b'].map((id) => notes.noteText(id)!.textContent.length));
    expect(await shown()).toEqual([3, 250_001]);
    // The cut is for display only: the 6 letters of "Stairs" and 1,000,000 line breaks are all
    // still stored.
    expect((await record()).text).toHaveLength(1_000_006);
  });

  test('is written in as one step, named after its first line, and hands the tool back', async () => {
    await board.show({ items: [note({ text: 'One' })] });
    await edit();
    expect(await page.evaluate(() => tools.tool)).toBe('text');
    await keys.type(' two');
    await keys.press('Enter');
    await keys.type('v');
    expect(await page.evaluate(() => scene.scene.items[0]!.text)).toBe('One two\nv');
    await keys.press('Escape');
    expect(await record()).toMatchObject({ text: 'One two\nv', name: 'One two' });
    // Text and name are both set before the edit is committed, so a single undo brings back "One"
    // together with the old name.
    expect([await undoSteps(), await page.evaluate(() => tools.tool)]).toEqual([1, 'select']);
    await page.evaluate(() => undoing.undo());
    expect(await record()).toMatchObject({ text: 'One', name: 'Note' });
    expect(await page.textContent('.note')).toBe('One');
  });

  test('keeps a Markdown link as its label with an address, which undo takes back', async () => {
    await board.show({ items: [note({ text: 'see ' })] });
    await edit();
    await keys.type('[it](https://a.b/)');
    await keys.press('Escape');
    // The end of a run is exclusive: "see " takes up 0 to 3, and the label "it" takes up 4 and 5.
    expect(await record()).toMatchObject({ text: 'see it', textRuns: [{ start: 4, end: 6, key: 'href' }] });
    await page.evaluate(() => undoing.undo());
    expect(await record()).toMatchObject({ text: 'see ' });
  });

  // Painting works on a copy, so the link is shown as its label while the stored text keeps its
  // Markdown. Ending an edit that changed nothing must not derive the name again, or "Review: a"
  // would become "One".
  test('that is only looked at stays as it was', async () => {
    await board.show({ items: [note({ text: 'see [it](https://a.b/)', name: 'Review: a' })] });
    expect(await page.textContent('.note')).toBe('see it');
    expect((await record()).text).toBe('see [it](https://a.b/)');
    await board.show({ items: [note({ text: 'One', name: 'Review: a' })] });
    await edit();
    await keys.press('Escape');
    expect([(await record()).name, await undoSteps()]).toEqual(['Review: a', 0]);
  });

  // The old placeholder is painted as nothing, and starting to edit replaces it with an empty
  // text. Without that, "Two" would be added to the old sentence.
  test('from before there was a placeholder is empty, also when it is written in', async () => {
    await board.show({ items: [note({ text: 'Click to edit this note.' })] });
    expect(await page.textContent('.note')).toBe('');
    await edit();
    await keys.type('Two');
    await keys.press('Escape');
    expect(await record()).toMatchObject({ text: 'Two', name: 'Two' });
  });

  // Two separate refusals: first the item's own lock, then the access to the whole board with an
  // unlocked note.
  test('takes no typing when it is locked, or the board view only', async () => {
    await board.show({ items: [note({ locked: true })] });
    await edit();
    await board.show({ items: [note({})] });
    await page.evaluate(() => access.setAccess('viewer'));
    await edit();
    expect(await page.evaluate(() => typing.typing)).toBeUndefined();
  });

  // The press on the bold button must leave both the typing and the selection alone. "Two" then
  // replaces the selected "One" and takes over its bold, and all of it is committed as one step by
  // the press outside.
  test('ends with a press elsewhere, but not with one in its format bar', async () => {
    await board.show({ items: [note({ text: 'One' })] });
    await edit();
    await keys.press('Control+a');
    await page.click('[data-toggle=bold]');
    await keys.type('Two');
    await page.mouse.click(900, 700);
    expect(await page.evaluate(() => typing.typing)).toBeUndefined();
    expect(await record()).toMatchObject({ text: 'Two', textRuns: [{ start: 0, end: 3, key: 'bold', value: true }] });
    expect([await undoSteps(), await page.isVisible('#text-format')]).toEqual([1, false]);
  });

  // The old card's end() finishes typing as 'gone', which skips both the new name and the commit.
  // The "!" typed afterwards must not reach the new note, though it has the same id.
  test('lets go without a trace when another board arrives', async () => {
    await board.show({ items: [note({ text: 'One' })] });
    await edit();
    await keys.type(' more');
    await board.show({ items: [note({ text: 'Two' })] });
    await keys.type('!');
    expect([(await record()).text, await undoSteps()]).toEqual(['Two', 0]);
    expect(await page.evaluate(() => [tools.tool, document.querySelectorAll('.note').length])).toEqual(['select', 1]);
  });

  // The card begins at y 880, and five line breaks, one for each letter of the word, push the
  // caret further down. A browser scrolls a focused field into view by itself, which would shift
  // the viewport under the camera; hence the focus with preventScroll.
  test('at the edge of the window is written in without moving the board', async () => {
    await board.show({ items: [note({ y: 880, text: 'One' })] });
    await edit();
    for (const _ of 'lines') await keys.press('Enter');
    await keys.press('Escape');
    expect(await page.evaluate(() => document.getElementById('viewport')!.scrollTop)).toBe(0);
  });

  test('has ink that can be read on its card', async () => {
    const inks: string[] = [];
    for (const noteColor of ['#1d3557', '#e8d9aa']) {
      await board.show({ items: [note({ noteColor, text: 'a' })] });
      inks.push(await page.evaluate(() => getComputedStyle(document.querySelector('.note')!).color));
    }
    // Neither note has an ink of its own, so it follows from the card: white on the dark one,
    // nearly black on the pale one.
    expect(inks).toEqual(['rgb(255, 255, 255)', 'rgb(37, 35, 33)']);
  });
});

// The name comes from the first line, cut from 120 letters to 90. As the note already has a text,
// it doesn't wait for a first letter.
test('a new note is on the board, selected and one step', async () => {
  await board.show({});
  await page.evaluate(() => newNotes.addTextNote(`${'x'.repeat(120)}\ny`));
  expect(await record()).toMatchObject({ type: 'note', name: 'x'.repeat(90), w: 320, h: 220, locked: false });
  expect(await undoSteps()).toBe(1);
});

describe('a note that was just drawn', () => {
  // Playwright's keyboard can't compose words, so the input method is imitated through the
  // DevTools protocol, which ties this test to Chromium. The session is opened once and awaited
  // where it is used.
  const input = page.context().newCDPSession(page);
  // The item may be missing here, as after Delete.
  const shown = async () => [(await record())?.text, await page.evaluate(() => tools.tool)];

  // A drawn note has an empty text, which is what makes it wait for a first letter. Drawing it is
  // already one undo step.
  beforeEach(async () => {
    await board.show({});
    await page.evaluate(() => tools.setTool('note'));
    await board.drag({ x: 300, y: 300 }, 200, 150);
  });

  test('takes what is typed next, though it is only selected', async () => {
    expect(await shown()).toEqual(['', 'select']);
    await keys.type('Keep the shoulder soft');
    expect(await shown()).toEqual(['Keep the shoulder soft', 'text']);
    await keys.press('Escape');
    // Two steps: the drawing and the writing. Now that the note has a text and is no longer
    // edited, the letter b chooses the pen again.
    expect([await shown(), await undoSteps()]).toEqual([['Keep the shoulder soft', 'select'], 2]);
    await keys.type('b');
    expect(await shown()).toEqual(['Keep the shoulder soft', 'pen']);
  });

  test('takes a word of an input method', async () => {
    // Each composition replaces the one before, so only the final word may remain, without a
    // leftover "n".
    for (const text of ['n', 'に', '日本'])
      await (await input).send('Input.imeSetComposition', {
        text,
        selectionStart: text.length,
        selectionEnd: text.length,
      });
    await (await input).send('Input.insertText', { text: '日本' });
    await expect.poll(shown).toEqual(['日本', 'text']);
  });

  test('takes nothing once somebody else has locked it, and says so', async () => {
    // Received as a whole new state of the board, the way a change from somebody else comes in,
    // not as an edit made here.
    await page.evaluate(() => {
      const now = edits.now();
      edits.receive({ ...now, items: now.items.map((item) => ({ ...item, locked: true })) });
    });
    // Starts with b on purpose: the letters must be swallowed, not passed on as the shortcut for
    // the pen.
    await keys.type('bold');
    expect(await shown()).toEqual(['', 'select']);
    expect(await record()).toMatchObject({ locked: true });
    expect(await page.textContent('#toast')).toContain('Unlock this note to write in it.');
  });

  // The drag starts inside the card, which covers 300 to 500 by 300 to 450, and takes x from 300
  // to 400.
  test('moves, and is still waiting then', async () => {
    await board.drag({ x: 400, y: 350 }, 100, 0);
    expect((await record()).x).toBe(400);
    await keys.type('vb');
    expect(await shown()).toEqual(['vb', 'text']);
  });

  // Enter and Delete don't count as a first letter: Delete removes the note, and undo brings it
  // back. Escape ends the waiting, after which b is a shortcut again.
  test('leaves all other keys to the board', async () => {
    await keys.press('Enter');
    await keys.press('Delete');
    expect(await shown()).toEqual([undefined, 'select']);
    await keys.press('Control+z');
    expect(await shown()).toEqual(['', 'select']);
    await keys.press('Escape');
    await keys.type('b');
    expect(await shown()).toEqual(['', 'pen']);
  });
});

describe('a checklist', () => {
  const rows = async (): Promise<string[]> => {
    const { checklist } = await record();
    return checklist!.items.map((row) => `${row.checked ? 'x ' : ''}${row.text}`);
  };
  const list = (...texts: string[]): Item =>
    note({
      name: 'Checklist',
      checklist: { version: 1, items: texts.map((text, i) => ({ id: `${i}`, text, checked: false })) },
    });
  // The place of the row whose direct child has the focus, or -1 if none has.
  const focused = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('.checklist-row')].indexOf(document.activeElement!.parentElement!),
    );

  test('is walked through with the arrow keys, line by line where a row has several', async () => {
    const long = 'a long row that needs several lines';
    await board.show({ items: [list('milk', long, 'eggs')] });
    await page.click('.checklist-row:nth-child(3) textarea');
    await keys.press('Home');
    await keys.press('ArrowUp');
    await keys.type('^');
    await keys.press('End');
    await keys.press('ArrowDown');
    // End reaches only the end of the first line on screen, so the arrow still finds another line
    // in the same row. From the end of the whole text, the next ArrowDown leaves the row.
    expect(await focused()).toBe(1);
    await keys.press('Control+End');
    await keys.press('ArrowDown');
    await keys.type('!');
    for (const key of ['ArrowDown', 'Home', 'ArrowUp', 'Control+Home', 'ArrowUp']) await keys.press(key);
    await keys.type('>');
    await keys.press('Escape');
    expect(await rows()).toEqual(['>milk', `^${long}`, 'eggs!']);
  });

  test('begins with an empty row that is ready for typing', async () => {
    await board.show({});
    await page.evaluate(() => newNotes.createChecklist({ x: 300, y: 200, w: 200, h: 200 }));
    await keys.type('milk');
    await keys.press('Enter');
    await keys.type('eggs');
    await page.click('.checklist-row:nth-child(1) button');
    expect(await rows()).toEqual(['x milk', 'eggs']);
    // Name and text are kept in step with the rows: the first row gives the name, and each row
    // becomes a line with its tick.
    expect(await record()).toMatchObject({ name: 'milk', text: '☑ milk\n☐ eggs' });
    expect(await page.isVisible('.checklist-format')).toBe(true);
  });

  test('is written in what can be read on its card, unless it has a colour of its own', async () => {
    const dark = { ...list('milk'), noteColor: '#20242c' };
    const ink = () => page.locator('.checklist-row textarea').evaluate((field) => getComputedStyle(field).color);
    await board.show({ items: [dark] });
    expect(await ink()).toBe('rgb(255, 255, 255)');
    await board.show({ items: [{ ...dark, color: '#b7ee85' }] });
    expect(await ink()).toBe('rgb(183, 238, 133)');
  });

  test('splits a row at the cursor and drops what was selected', async () => {
    await board.show({ items: [list('milk eggs')] });
    await page.click('.checklist-row textarea');
    // Selects "eggs", the letters 5 to 8. Enter drops them and splits there, all in one step.
    await page.evaluate(() => document.querySelector('textarea')!.setSelectionRange(5, 9));
    await keys.press('Enter');
    expect([await rows(), await focused(), await undoSteps()]).toEqual([['milk ', ''], 1, 1]);
    await keys.press('Backspace');
    expect([await rows(), await focused()]).toEqual([['milk '], 0]);
    await keys.press('Control+a');
    await keys.press('Backspace');
    // The first Backspace empties the last remaining row, the second finds nothing to delete. The
    // row stays, since a checklist keeps at least one.
    await keys.press('Backspace');
    expect(await rows()).toEqual(['']);
  });

  test('commits typing when it rests, and keeps the cursor meanwhile', async () => {
    await board.show({ items: [list('a', 'b')] });
    await page.click('.checklist-row:nth-child(2) textarea');
    await keys.press('End');
    await keys.type('cd');
    expect(await undoSteps()).toBe(0);
    await pass(300);
    expect(await undoSteps()).toBe(1);
    await keys.type('e');
    expect([await rows(), await focused()]).toEqual([['a', 'bcde'], 1]);
    // The "e" has not rested yet. Finishing commits it as a step of its own, so undo takes back
    // that letter and leaves "bcd".
    await page.evaluate(() => {
      typing.finishTyping();
      undoing.undo();
    });
    expect(await rows()).toEqual(['a', 'bcd']);
    expect(await page.inputValue('.checklist-row:nth-child(2) textarea')).toBe('bcd');
  });

  test('makes a row of every pasted line, and goes on typing in the last', async () => {
    await board.show({ items: [list('milk')] });
    await page.click('.checklist-row textarea');
    await keys.press('End');
    await page.evaluate(() => {
      const clipboardData = new DataTransfer();
      // A Windows line break counts as one, and neither the blank line nor the break at the end
      // makes a row: three rows, with the caret after "ham". A dispatched paste event inserts
      // nothing by itself, so the rows come from the checklist's own handling.
      clipboardData.setData('text/plain', ', fresh\r\neggs\n\nham\n');
      const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(paste);
    });
    await keys.type('s');
    expect([await rows(), await focused()]).toEqual([['milk, fresh', 'eggs', 'hams'], 2]);
  });

  test('keeps line breaks out of its rows', async () => {
    await board.show({ items: [list('')] });
    await page.click('.checklist-row textarea');
    // Inserts the break directly, past the handling of Enter and of paste. It has to turn into a
    // space.
    await page.evaluate(() => document.execCommand('insertText', false, 'a\nb'));
    expect(await rows()).toEqual(['a b']);
  });

  test('builds no rows before it is in view', async () => {
    await board.show({ items: [{ ...list('a'), x: 5000 }] });
    // Waits for a frame, so that rows missing here are not just rows still to be drawn.
    await board.frame();
    expect(await page.locator('.checklist-row').count()).toBe(0);
  });

  test('follows its format bar, which refuses sizes out of range', async () => {
    await board.show({ items: [list('a')] });
    await page.click('.checklist-row textarea');
    for (const size of ['120', '24']) {
      await page.fill('.checklist-format [type=number]', size);
      await keys.press('Enter');
    }
    // One step, not two: the 120 was refused and left no trace in the history.
    expect([(await record()).fontSize, await undoSteps()]).toEqual([24, 1]);
    await page.mouse.click(900, 700);
    expect(await page.locator('.checklist-format').count()).toBe(0);
  });

  test('of somebody who may only look has no working ticks and fields', async () => {
    await board.show({ items: [list('a')] });
    // The access changes after the rows were built, so rows already on screen have to follow it.
    await page.waitForSelector('.checklist-row');
    await page.evaluate(() => access.setAccess('viewer'));
    expect(await page.isDisabled('.checklist-row button')).toBe(true);
    expect(await page.evaluate(() => document.querySelector('textarea')!.readOnly)).toBe(true);
  });
});
