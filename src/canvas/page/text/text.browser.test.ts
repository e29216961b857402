/*
 * Drives a real board in a browser page to check how canvas texts are written, styled and linked,
 * and how board-wide text styles reach them. Each test puts a small scene on the board, acts
 * through the keyboard, the mouse or functions called inside the page, and then compares the
 * stored record and the number of undo steps. All tests share one page, so the tool is reset
 * before each of them and faults are collected after each. Typing has to end before the record and
 * its undo step are compared as final, which is why many tests press Control+Enter first.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { drawing, item } from '../../../../tests/small-scene.ts';
import { holdWaits } from '../../../../tests/waits.ts';
import type { Annotation, Scene } from '../../../model/scene.ts';

/**
 * These names exist only inside the page, where the callbacks of `page.evaluate` run. Here they
 * are just types, and each has to match a key handed to `openBoard` below.
 */
declare const scene: typeof import('../board/scene.ts');
declare const steps: typeof import('../board/steps.ts');
declare const undoing: typeof import('../board/history.ts');
declare const tools: typeof import('../board/tool.ts');
declare const selection: typeof import('../board/selection.ts');
declare const camera: typeof import('../board/camera.ts');
declare const texts: typeof import('./canvas-text.ts');
declare const bar: typeof import('./format-bar.ts');
declare const typing: typeof import('./typing.ts');

const board = await openBoard({
  scene: '../src/canvas/page/board/scene.ts',
  steps: '../src/canvas/page/board/steps.ts',
  undoing: '../src/canvas/page/board/history.ts',
  tools: '../src/canvas/page/board/tool.ts',
  selection: '../src/canvas/page/board/selection.ts',
  camera: '../src/canvas/page/board/camera.ts',
  texts: '../src/canvas/page/text/canvas-text.ts',
  bar: '../src/canvas/page/text/format-bar.ts',
  typing: '../src/canvas/page/text/typing.ts',
});
const { page } = board;
const keys = page.keyboard;
const pass = await holdWaits(page, 300);

// `splice(0)` empties the list while reading it, so a fault fails the test in which it came up and
// not the following ones too.
afterEach(() => expect(board.faults.splice(0)).toEqual([]));

/**
 * A canvas text with the id 't', 200 wide and 60 high, holding 'One' at size 18. The given fields
 * come last and so replace these.
 */
const text = (fields: Partial<Annotation> = {}): Annotation =>
  drawing('t', {
    type: 'text',
    text: 'One',
    points: [{ x: 400, y: 318 }],
    textWidth: 200,
    textHeight: 60,
    fontSize: 18,
    ...fields,
  });
/**
 * The last annotation, or undefined on a board that has none, which is how tests see that a text
 * never joined or has gone.
 */
const record = () => page.evaluate(() => scene.scene.annotations.at(-1));
const undoSteps = () => page.evaluate(() => steps.past.length);
const show = (annotation: Annotation, more: Partial<Scene> = {}) => board.show({ annotations: [annotation], ...more });
const edit = () => page.evaluate(() => texts.editCanvasText(scene.scene.annotations[0]!));
/**
 * The record isn't on the board yet: it is handed over as an argument, and `true` marks it as new.
 * Only the end of the typing can add it to the scene.
 */
const create = (fields: Partial<Annotation> = {}) =>
  page.evaluate((record) => texts.editCanvasText(record, true), text({ text: undefined, ...fields }));
/**
 * The box is turned into a plain object first, because a DOMRect keeps its numbers in getters that
 * wouldn't survive the way out of the page.
 */
const editorBox = () =>
  page.evaluate(() => document.querySelector('.inline-text-editor')!.getBoundingClientRect().toJSON());

// Typing puts the text tool in hand and gives back the one held before, so the tool at the start
// decides what a test finds at its end.
beforeEach(() => page.evaluate(() => tools.setTool('select')));

describe('a canvas text', () => {
  test('joins the board when something was written, as one step', async () => {
    await board.show({});
    await create();
    // While it is being written, a new text is kept out of the scene.
    expect(await record()).toBeUndefined();
    await keys.type('Two');
    await keys.press('Enter');
    await keys.type('lines');
    await keys.press('Control+Enter');
    expect(await record()).toMatchObject({ text: 'Two\nlines', textWidth: 200 });
    expect([await undoSteps(), await page.evaluate(() => [...selection.selectedAnnotations])]).toEqual([1, ['t']]);
    expect([await page.isVisible('#text-format'), await page.evaluate(() => tools.tool)]).toEqual([true, 'select']);
  });

  test('leaves nothing behind when it stays blank or is cancelled, the bar included', async () => {
    // Two ways to leave with nothing to keep: a press elsewhere keeps the edit but finds only
    // spaces, while Escape cancels it although words were written.
    for (const [typed, leave] of [
      ['  ', () => page.mouse.click(900, 700)],
      ['Words', () => keys.press('Escape')],
    ] as const) {
      await board.show({});
      await create();
      await keys.type(typed);
      await leave();
      expect([await record(), await undoSteps(), await page.locator('.text-frame').count()]).toEqual([undefined, 0, 0]);
      expect(await page.isVisible('#text-format')).toBe(false);
    }
  });

  test('that Escape has ended leaves undo and redo as they were', async () => {
    await show(text({ text: 'Old' }));
    await edit();
    await keys.type('er');
    await keys.press('Control+Enter');
    // Takes 'Older' back to 'Old' and leaves one step to redo. The cancelled typing that follows
    // must not clear that step, or the redo at the end would have nothing to bring back.
    await page.evaluate(() => undoing.undoNow());
    await edit();
    await keys.type('Words');
    await keys.press('Escape');
    expect((await record())?.text).toBe('Old');
    await page.evaluate(() => undoing.redo());
    expect((await record())?.text).toBe('Older');
  });

  test('has everything back after Escape, styles and size included, and when it was emptied', async () => {
    const before = text({ textRuns: [{ start: 0, end: 2, key: 'bold', value: true }] });
    // Escape cancels the edit. Control+Enter keeps it, but a text without words counts as emptied,
    // and both have to give back the same record without an undo step.
    for (const leave of ['Escape', 'Control+Enter']) {
      await show(before);
      await edit();
      await page.click('[data-toggle=italic]');
      await page.click('[data-command=more]');
      await page.click('[data-align=center]');
      await page.click('[data-command=more]');
      await keys.press('Control+a');
      await keys.press('Delete');
      // One Enter for each of the five letters, so the editor grows by blank lines. That changes
      // the size of the text while it still holds no words.
      for (const _ of 'lines') await keys.press('Enter');
      await keys.press(leave);
      expect([await record(), await undoSteps()], leave).toEqual([before, 0]);
    }
  });

  test('is edited where it stands, as large and turned as it is shown', async () => {
    const points = [{ x: 0.25, y: 0.5 }];
    // The item is 400 wide and the text was written for a base width of 200, hence a scale of 2.
    await show(text({ parent: 'a', baseWidth: 200, points, rotation: 30 }), {
      items: [item('a', { x: 300, y: 200, w: 400, h: 300, rotation: 60 })],
    });
    await edit();
    // Twice as large as written, and turned by 30 and 60 degrees: it stands upright.
    const { width, height } = await editorBox();
    // 200 by 60 becomes 400 by 120 at twice the size, and the quarter turn swaps the sides to 120
    // by 400. Rounding takes off what the rotation leaves behind the decimal point.
    expect([Math.round(width), Math.round(height)]).toEqual([120, 400]);
    await keys.press('Escape');
  });

  test('grows with what is written, and has handles of ten pixels at any zoom', async () => {
    await show(text());
    await page.evaluate(() => camera.moveCamera({ x: 0, y: 0, z: 2 }));
    await edit();
    await keys.press('Control+a');
    // The line breaks are replaced by spaces, so the text gets its new lines from wrapping alone:
    // the width has to stay at 200 and the height has to grow past the 60 it began with.
    await keys.type('a\nb\nc\nd\ne'.replaceAll('\n', ' ').repeat(12));
    await board.frame();
    const handle = await page.evaluate(() => document.querySelector('.text-handle')!.getBoundingClientRect().width);
    // Measured in pixels of the window at a zoom of 2, so a handle that merely scaled with the
    // board would come out at 20.
    expect(handle).toBeCloseTo(10);
    await keys.press('Control+Enter');
    const { textWidth, textHeight } = (await record())!;
    expect([textWidth, textHeight! > 90]).toEqual([200, true]);
  });

  test('is not edited when it is locked, and never comes back once others removed it', async () => {
    await show(text({ locked: true }));
    await edit();
    expect(await page.locator('.inline-text-editor').count()).toBe(0);
    await show(text());
    await edit();
    await keys.type('more');
    // Stands for a removal by somebody else: the scene loses the text while its editor is still
    // open. Keeping the edit afterwards must not put the record back.
    await page.evaluate(() => (scene.scene.annotations = []));
    await keys.press('Control+Enter');
    expect(await record()).toBeUndefined();
  });
});

describe('the format bar', () => {
  // Clicks one control after the other, looking only inside the bar, so a control elsewhere with
  // the same attribute isn't hit.
  const press = async (...commands: string[]): Promise<void> => {
    for (const command of commands) await page.click(`#text-format ${command}`);
  };
  // Shows the bar without opening an editor, so its controls act on the text as a whole and not on
  // a selection.
  const format = () => page.evaluate(() => bar.showTextFormat(scene.scene.annotations[0]!));
  const all = () => page.evaluate(() => document.getElementById('text-format')!.classList.add('all'));

  test('styles the whole text when nobody types in it, each control as a step', async () => {
    await show(text());
    await format();
    await all();
    const isBold = () => page.getAttribute('[data-toggle=bold]', 'aria-pressed');
    await press('[data-toggle=bold]');
    expect(await isBold()).toBe('true');
    await page.evaluate(() => undoing.undo());
    // The bar has to follow the undo by itself, as nothing here shows it anew.
    expect(await isBold()).toBe('false');
    await press('[data-toggle=bold]');
    await page.selectOption('[data-style=textRole]', 'heading');
    // The role brings its own size: 18 has become 36, without the size field being touched.
    expect(await record()).toMatchObject({ bold: true, textRole: 'heading', fontSize: 36 });
    expect(await undoSteps()).toBe(3);
  });

  test('also styles a text whose parts all have a style of their own', async () => {
    // 'One two' has seven characters, so the bold run covers all of it and the bar shows bold as
    // pressed, although the record has no bold of its own. The italic run covers only 'One'.
    const textRuns = [
      { start: 0, end: 7, key: 'bold', value: true } as const,
      { start: 0, end: 3, key: 'italic', value: true } as const,
    ];
    await show(text({ text: 'One two', textRuns }));
    await format();
    expect(await page.getAttribute('[data-toggle=bold]', 'aria-pressed')).toBe('true');
    await press('[data-toggle=bold]', '[data-toggle=italic]');
    // Bold was on everywhere, so the press turns it off and takes its run away. Italic was on in
    // one part only, so the press turns it on for the whole text and the run stays.
    expect(await record()).toMatchObject({ bold: false, italic: true, textRuns: [textRuns[1]] });
    expect(await page.getAttribute('[data-toggle=bold]', 'aria-pressed')).toBe('false');
  });

  test('styles the selection while somebody types, all in one step', async () => {
    await show(text({ text: 'One two' }));
    await edit();
    await all();
    // The caret stands at the end, so this selects the last word, 'two', which is 4 to 7 in the
    // runs.
    await keys.press('Control+Shift+ArrowLeft');
    await page.selectOption('[data-style=textRole]', 'heading');
    await keys.press('Control+Enter');
    // The role goes to the record, while its size and weight go to the selected word as runs. The
    // text as a whole keeps its 18.
    expect(await record()).toMatchObject({
      fontSize: 18,
      textRole: 'heading',
      textRuns: [
        { start: 4, end: 7, key: 'fontSize', value: 36 },
        { start: 4, end: 7, key: 'bold', value: true },
      ],
    });
    expect(await undoSteps()).toBe(1);
  });

  test('shows each size on the way, keeps the last as one step and refuses those out of range', async () => {
    await show(text());
    await format();
    await page.focus('[data-style=fontSize]');
    await keys.press('Control+a');
    await keys.type('240');
    // The size already shows in the record, but no step has been made: that waits for a pause in
    // the typing.
    expect([(await record())!.fontSize, await undoSteps()]).toEqual([240, 0]);
    await pass(300);
    // Makes the field read 2400, which is out of range. The record keeps 240, and the pause after
    // it adds no second step.
    await keys.type('0');
    await pass(300);
    expect([(await record())!.fontSize, await undoSteps()]).toEqual([240, 1]);
  });

  test('lends the text its colours, and Escape closes them before it ends the typing', async () => {
    await show(text());
    await edit();
    await keys.press('Control+a');
    await page.click('#text-format [type=color]');
    await page.fill('.color-hex', '#ff0000');
    // Closes the colours only. If it reached the editor, the typing would be cancelled and the red
    // lost.
    await keys.press('Escape');
    await page.click('#text-format [type=color]');
    await keys.press('Escape');
    expect(await page.locator('.color-picker').count()).toBe(0);
    expect(await page.evaluate(() => typing.typing?.record.id)).toBe('t');
    // Leaves the selection at its end, behind 'One'. The character typed there takes on the colour
    // before it, so the run covers 0 to 4 and not 0 to 3.
    await keys.press('ArrowRight');
    await keys.type('!');
    await page.evaluate(() => typing.finishTyping());
    expect(await record()).toMatchObject({
      text: 'One!',
      textRuns: [{ start: 0, end: 4, key: 'color', value: '#ff0000' }],
    });
  });

  test('stands beside its text until it is dragged, and again for the next text', async () => {
    const other = { ...text(), id: 'u', points: [{ x: 600, y: 600 }] };
    await board.show({ annotations: [text(), other] });
    // Undoes what tests above do to the bar, which is the same element throughout, so that it is
    // measured without that class.
    await page.evaluate(() => document.getElementById('text-format')!.classList.remove('all'));
    await edit();
    const place = () =>
      page.evaluate(async () => {
        const bar = document.getElementById('text-format')!;
        // It appears with a movement.
        await Promise.all(bar.getAnimations().map(({ finished }) => finished));
        const { offsetLeft: x, offsetTop: y, offsetHeight: height } = bar;
        return { x, y, bottom: y + height };
      });
    await expect.poll(place).toMatchObject({ x: 400, bottom: 282 });
    const { x, y } = await place();
    // The bar is seized 12 to the right of and 20 below its corner. Letting go at 712, 520
    // therefore leaves that corner at 700, 500.
    await page.mouse.move(x + 12, y + 20);
    await page.mouse.down();
    await page.mouse.move(712, 520, { steps: 3 });
    await page.mouse.up();
    // A bar that still followed its text would move by 50 with the camera. One that was dragged
    // stays where it was put.
    await page.evaluate(() => camera.moveCamera({ x: 50, y: 50, z: 1 }));
    await expect.poll(place).toMatchObject({ x: 700, y: 500 });
    await page.evaluate(() => texts.editCanvasText(scene.scene.annotations[1]!));
    // The second text stands at 600, and the camera adds 50. The place chosen by dragging held for
    // the first text only.
    await expect.poll(place).toMatchObject({ x: 650 });
  });
});

describe('the link dialog', () => {
  // Without a label the field keeps what the dialog has put into it.
  const link = async (url: string, label?: string): Promise<void> => {
    await page.fill('#text-link-url', url);
    if (label !== undefined) await page.fill('#text-link-label', label);
    await page.click('#text-link-dialog .primary');
  };
  // Calls `click` on the element itself, which needs no visible button and sends no pointer press
  // that could end the typing.
  const open = () => page.evaluate(() => document.querySelector<HTMLElement>('[data-command=link]')!.click());

  test('links what is selected, and stays open for an address that is none', async () => {
    await show(text({ text: 'go there' }));
    await edit();
    await keys.press('Control+Shift+ArrowLeft');
    await open();
    expect(await page.inputValue('#text-link-label')).toBe('there');
    await link('javascript:alert(1)');
    expect(await page.textContent('#text-link-error:not([hidden])')).toBe('Enter an http or https URL.');
    await link('https://a.b', '[x]\ny');
    expect(await page.isVisible('#text-link-dialog')).toBe(false);
    await keys.press('Control+Enter');
    // Both brackets and the line break have turned into spaces, so the label is five characters
    // long and its run goes from 3 to 8. The address has gained the slash of a normalized URL.
    expect(await record()).toMatchObject({
      text: 'go  x  y',
      textRuns: [{ start: 3, end: 8, key: 'href', value: 'https://a.b/' }],
    });
    expect(await undoSteps()).toBe(1);
  });

  test('links the whole of a text that nobody types in, and changes the address it has', async () => {
    await show(text({ text: 'there' }));
    await page.evaluate(() => bar.showTextFormat(scene.scene.annotations[0]!));
    await open();
    await link('https://a.b');
    await open();
    expect(await page.inputValue('#text-link-url')).toBe('https://a.b/');
    await link('https://c.d');
    // The second address replaces the first in a single run over all five characters. Each time
    // the dialog was submitted made one step.
    expect((await record())!.textRuns).toEqual([{ start: 0, end: 5, key: 'href', value: 'https://c.d/' }]);
    expect(await undoSteps()).toBe(2);
  });
});

test('board text styles reach every text but locked ones, in one step', async () => {
  const note = item('n', { type: 'note', text: 'a', textRole: 'heading' });
  await board.show({ annotations: [text({ locked: true })], items: [note] });
  await page.evaluate(() => {
    selection.setSelection(['n']);
    bar.showTextFormat(scene.scene.items[0]!);
    document.querySelector<HTMLElement>('[data-command=styles]')!.click();
  });
  // Above the maximum of 300, so the browser refuses to submit and the dialog has to stay open.
  await page.fill('[aria-label="Heading font size"]', '400');
  await page.click('#text-styles-dialog .primary');
  expect(await page.isVisible('#text-styles-dialog')).toBe(true);
  await page.fill('[aria-label="Heading font size"]', '40');
  await page.selectOption('[aria-label="Heading font"]', 'Georgia');
  await page.click('#text-styles-dialog .primary');
  expect(await page.evaluate(() => scene.scene.items[0])).toMatchObject({ fontSize: 40, fontFamily: 'Georgia' });
  // The locked text is the only annotation and has to equal the one put there, while the note has
  // changed in the same single step.
  expect([await record(), await undoSteps()]).toEqual([text({ locked: true }), 1]);
});
