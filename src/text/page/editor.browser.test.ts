/*
 * Drives the rich editor in a real browser page and compares what the record says with what the
 * page shows. Most tests call edit to set up text, styles and selection from a short notation,
 * send keys, mouse, clipboard or input method events, and read the outcome with now in the same
 * notation. Functions given to page.evaluate run in the page and see only its globals and the
 * arguments passed to them. All tests share one page, so beforeEach puts in a fresh node and
 * empties the lists first.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { openPage } from '../../../tests/page.ts';
import type { TextRun } from '../../model/scene.ts';
import type { StyledText } from '../runs.ts';
import type { EditorOptions, RichEditor } from './editor.ts';

/**
 * These names exist only in the page. The declarations give them types for use inside
 * page.evaluate; reading one directly in a test would throw.
 */
declare const editor: typeof import('./editor.ts');
declare const selection: typeof import('./selection.ts');
declare const paint: typeof import('./paint.ts');
declare let record: StyledText;
/**
 * The page finds this by the id of the element, so the name leads to the new element after
 * beforeEach has replaced the old one.
 */
declare let node: RichEditor;
declare const opened: string[];
declare const heard: string[];

const page = await openPage(
  import.meta.url,
  { editor: './editor.ts', selection: './selection.ts', paint: './paint.ts' },
  {
    markup: '<div id="around"><div id="node"></div></div>',
    before: () => {
      const opened: string[] = [];
      // Notes the address instead of opening it, and answers as a success would, so that a test
      // can read what was clicked.
      const openLink = async (url: string) => ({ ok: true, value: opened.push(url) });
      Object.assign(window, { board: { openLink }, opened, heard: [] });
    },
  },
);
/**
 * The DevTools protocol can send what the keyboard object can't: the unfinished words of an input
 * method, and drags that carry data of their own.
 */
const input = await page.context().newCDPSession(page);
const keys = page.keyboard;

// The text with '|' at the caret, or at both ends of the selection; styles as 'b0-3' for bold over [0, 3).
const names = { b: 'bold', i: 'italic', h: 'href' } as const;
/**
 * 'b0-2 h3-5' gives a bold run with the value true and a link over [3, 5). Links all get the same
 * address.
 */
const styles = (text: string): TextRun[] =>
  [...text.matchAll(/(\w)(\d+)-(\d+)/g)].map(
    ([, key, start, end]) =>
      ({
        start: Number(start),
        end: Number(end),
        key: names[key as 'b'],
        value: key !== 'h' || 'https://a.b/',
      }) as TextRun,
  );

/**
 * Opens an editor on a new record. Without runs the record gets no textRuns key, since spreading
 * the number 0 adds nothing. The selection is set after the focus, so that the marks decide where
 * it lies.
 */
async function edit(marked: string, runs = '', options: EditorOptions = {}): Promise<void> {
  await page.evaluate(
    ([marked, textRuns, options]) => {
      const [before = '', inside = '', after] = marked.split('|');
      record = { text: before + inside + (after ?? ''), ...(textRuns.length && { textRuns }) };
      editor.richEditor(node, record, options).focus();
      // With one mark, inside is the text behind the caret, so the length of the selection has to
      // be 0.
      selection.restoreSelection(node, before.length, before.length + (after === undefined ? 0 : inside.length));
    },
    [marked, styles(runs), options] as const,
  );
}

/** What the record says, after a check that the page shows the same. */
async function now(): Promise<string> {
  // Everything is read in one call, so that text, runs and selection belong to the same moment.
  const { text, runs, start, end, shown, asPainted } = await page.evaluate(() => ({
    text: record.text!,
    runs: record.textRuns ?? [],
    start: node.selectionStart,
    end: node.selectionEnd,
    shown: node.textContent,
    asPainted: paint.showsRich(node, record),
  }));
  expect({ shown, asPainted }).toEqual({ shown: text, asPainted: true });
  const marked = `${text.slice(0, start)}|${start === end ? '' : `${text.slice(start, end)}|`}${text.slice(end)}`;
  // A run is written with the first letter of its key, as a capital when its value is false:
  // 'B0-2' would be a run that turns bold off. The values of links don't show here.
  const put = runs.map((run) => `${run.value ? run.key[0] : run.key[0]!.toUpperCase()}${run.start}-${run.end}`);
  return [marked, ...put].join(' ');
}

const paste = (data: string) =>
  page.evaluate((data) => {
    // The event is built by hand, so the clipboard of the system isn't touched. Without data it
    // carries no text at all. It must be cancelable, or preventDefault would have no effect on it.
    const clipboardData = new DataTransfer();
    if (data) clipboardData.setData('text/plain', data);
    node.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  }, data);

beforeEach(() =>
  page.evaluate(() => {
    // Emptied in place, because the listeners and openLink go on writing to these same arrays.
    opened.length = heard.length = 0;
    // A fresh element, on which nothing of the last test is left.
    document.getElementById('around')!.replaceChildren(Object.assign(document.createElement('div'), { id: 'node' }));
    // The parent of the node takes the place of the board: an event that the editor doesn't stop
    // bubbles up to here and is noted.
    for (const type of ['keydown', 'pointerdown', 'paste'])
      document.getElementById('around')!.addEventListener(type, () => heard.push(type), { once: true });
  }),
);

describe('typing', () => {
  // Each case has the text, its runs, what is typed, and the outcome. In the last one only the c
  // of 'bcd' is bold, yet the x that replaces all three letters is bold, so the run goes from 2-3
  // to 1-2.
  const cases = [
    ['behind a bold word is bold', 'ab|c', 'b0-2', 'x', 'abx|c b0-3'],
    ['before it is not', 'a|bc', 'b1-3', 'x', 'ax|bc b2-4'],
    ['before it is not at the start of the text either', '|abc', 'b0-2', 'x', 'x|abc b1-3'],
    ['behind a link is not part of it', 'ab|', 'h0-2', ' c', 'ab c| h0-2'],
    ['inside a link is', 'a|b', 'h0-2', 'x', 'ax|b h0-3'],
    ['over a selection takes the styles that were there', 'a|bcd|e', 'b2-3', 'x', 'ax|e b1-2'],
  ] as const;
  for (const [name, before, runs, typed, after] of cases)
    test(name, async () => {
      await edit(before, runs);
      await keys.type(typed);
      expect(await now()).toBe(after);
    });

  test('a style chosen at the caret is for what is typed there, and for nothing else', async () => {
    await edit('ab|');
    await keys.press('Control+b');
    // No letter has the style yet, so the record can't show it; the editor has to answer for the
    // caret.
    expect(await page.evaluate(() => node._styleValue('bold'))).toBe(true);
    await keys.type('cd');
    expect(await now()).toBe('abcd| b2-4');
    await keys.press('Control+i');
    // Moving the caret gives up the italic just chosen: the x is plain and only pushes the bold
    // run from 2-4 to 3-5.
    await keys.press('Home');
    await keys.type('x');
    expect(await now()).toBe('x|abcd b3-5');
    // A choice at the caret isn't for pasted text either, so the y comes without italic.
    await keys.press('Control+i');
    await paste('y');
    expect(await now()).toBe('xy|abcd b4-6');
  });

  test('line breaks stand in the text, and the caret on the new line', async () => {
    await edit('ab|');
    // Both keys must put in a single line feed. As now compares the text of the node with the
    // record, a break made only of elements would fail.
    await keys.press('Enter');
    await keys.press('Shift+Enter');
    await keys.type('c');
    expect(await now()).toBe('ab\n\nc|');
    await keys.press('Control+a');
    await keys.press('Delete');
    expect(await now()).toBe('|');
  });

  test('a word of an input method is one step, in the style of the caret', async () => {
    await edit('ab|', 'b0-2');
    await keys.press('Control+i');
    // Each text replaces the one before it, as when somebody types and then picks a spelling. The
    // insertText that follows ends the composition.
    for (const text of ['n', 'に', 'にほ', '日本'])
      await input.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
    await input.send('Input.insertText', { text: '日本' });
    await expect.poll(now).toBe('ab日本| b0-4 i2-4');
    // One undo takes away the whole word. The spellings in between must not have become steps of
    // their own.
    await keys.press('Control+z');
    expect(await now()).toBe('ab| b0-2');
  });

  test('an empty text begins with a word of an input method', async () => {
    await edit('|');
    for (const text of ['n', 'に', '日本'])
      await input.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
    await input.send('Input.insertText', { text: '日本' });
    await expect.poll(now).toBe('日本|');
  });

  test('dictated lines stay lines', async () => {
    await edit('a|b');
    // No composition comes before this, so text with a line break arrives in one go.
    await input.send('Input.insertText', { text: 'x\ny' });
    expect(await now()).toBe('ax\ny|b');
  });
});

describe('pasting', () => {
  test('takes plain text, with one kind of line break, and keeps it from the board', async () => {
    await edit('a|b|c');
    await paste('x\r\ny');
    expect(await now()).toBe('ax\ny|c');
    expect(await page.evaluate(() => heard)).toEqual([]);
  });

  test('turns a Markdown link into its label, and puts the caret behind what was pasted', async () => {
    await edit('see | now');
    await paste('[this](https://a.b/) and that');
    // The four characters of 'see ' come first, so the label lies at 4 to 8. The caret counts from
    // the shortened text, not from the Markdown that was pasted.
    expect(await now()).toBe('see this and that| now h4-8');
  });

  test('leaves the link as it is in a text that is sent as Markdown', async () => {
    await edit('|', '', { markdown: true });
    await paste('[this](https://a.b/)');
    expect(await now()).toBe('[this](https://a.b/)|');
  });

  test('leaves the selection alone when there is no text, or when somebody else took it', async () => {
    await edit('a|b|c');
    await paste('');
    // Marks the paste as already handled by somebody else, after which the editor must neither put
    // in the x nor delete the selected b.
    await page.evaluate(() => node.addEventListener('paste', (event) => event.preventDefault(), { capture: true }));
    await paste('x');
    expect(await now()).toBe('a|b|c');
  });
});

describe('dragging', () => {
  test('text that is dropped comes without its markup', async () => {
    await edit('ab|');
    const items = [
      { mimeType: 'text/plain', data: 'x\ny' },
      { mimeType: 'text/html', data: '<b>x</b><br>y' },
    ];
    const { x, y } = (await page.locator('#node').boundingBox())!;
    // A drop counts only after the drag has entered and moved over the target. The point is to the
    // right of 'ab' on its line, so the text lands at the end.
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await input.send('Input.dispatchDragEvent', {
        type,
        x: x + 200,
        y: y + 8,
        data: { items, dragOperationsMask: 1 },
      });
    // The line break comes from the plain text, and the lack of a bold run shows that the HTML was
    // left aside.
    expect(await now()).toBe('abx\ny|');
  });

  test('a word moves with its style, as one step', async () => {
    await edit('a |bold| word', 'b2-6');
    const { x, y } = await page.evaluate(() => getSelection()!.getRangeAt(0).getBoundingClientRect().toJSON());
    const { mouse } = page;
    // Pressing inside the selection picks it up, where a press elsewhere would begin a new one.
    // The short move first lets the browser start the drag before the pointer goes far to the
    // right.
    await mouse.move(x + 8, y + 8);
    await mouse.down();
    await mouse.move(x + 30, y + 8, { steps: 4 });
    await mouse.move(x + 300, y + 8, { steps: 4 });
    await mouse.up();
    // Without the word 7 characters remain, so it lands at 7 and its run goes from 2-6 to 7-11.
    expect(await now()).toBe('a  word|bold| b7-11');
    await keys.press('Control+z');
    // A single undo reverts both the removal and the insertion. Where the caret ends up isn't
    // compared.
    expect((await now()).replace('|', '')).toBe('a bold word b2-6');
  });
});

describe('undoing', () => {
  test('goes back step by step and forth again, and the board never hears of it', async () => {
    await edit('|');
    await keys.type('ab');
    // Each typed letter is a step, so one undo takes back only the b. Redo is tried with both of
    // its usual shortcuts.
    await keys.press('Control+z');
    expect(await now()).toBe('a|');
    await keys.press('Control+Shift+z');
    expect(await now()).toBe('ab|');
    await keys.press('Control+z');
    await keys.press('Control+y');
    expect(await now()).toBe('ab|');
    await page.evaluate(() => (heard.length = 0));
    await keys.press('Control+z');
    expect(await page.evaluate(() => heard)).toEqual([]);
  });

  test('still works after the editor was closed and opened again', async () => {
    await edit('|');
    await keys.type('ab');
    await page.evaluate(() => {
      // The second editor gets the same record, and the steps hang on that object. A copy of it
      // would begin without any.
      node._richCleanup();
      editor.richEditor(node, record).focus();
    });
    await keys.press('Control+z');
    expect(await now()).toBe('a|');
  });

  test('a text set from outside is one step, and its styles stay in place', async () => {
    await edit('one two|', 'b4-7');
    // Only the part that differs may count as changed: 'and ' goes in at 4, so the bold 'two'
    // moves from 4-7 to 8-11 and the caret stands at 8, behind the new word.
    await page.evaluate(() => (node.value = 'one and two'));
    expect(await now()).toBe('one and |two b8-11');
    await keys.press('Control+z');
    expect(await now()).toBe('one two| b4-7');
  });
});

test('a list goes on with Enter and ends with an empty item', async () => {
  await edit('|a\nb|', 'b2-3');
  expect(await page.evaluate(() => node._list(true))).toBe(true);
  // Two markers of 3 characters each now stand before the b, which moves its run from 2 to 8.
  expect(await now()).toBe('|1. a\n2. b| b8-9');
  // Collapses the selection to its end, so that Enter goes on from the second item instead of
  // replacing both lines.
  await keys.press('ArrowRight');
  await keys.press('Enter');
  expect(await now()).toContain('2. b\n3. |');
  await keys.press('Enter');
  expect(await now()).toContain('2. b\n|');
});

test('a link opens outside, and its press leaves the board alone', async () => {
  await edit('go |there| now');
  await page.evaluate(() => {
    node._link(3, 8, 'here', 'https://a.b');
    // This isn't an http or https address, so the call must change nothing, neither the 'go' nor
    // its styles.
    node._link(0, 2, 'no', 'javascript:alert(1)');
  });
  expect(await now()).toBe('go |here| now h3-7');
  // With the editor closed and the node no longer editable, a click on the link is there to open
  // it, not to place the caret.
  await page.evaluate(() => {
    node._richCleanup();
    node.contentEditable = 'false';
  });
  await page.click('a');
  // The unchanged path shows that the page itself didn't follow the link, and the empty heard that
  // the press never reached the parent.
  expect(await page.evaluate(() => ({ opened, heard, at: location.pathname }))).toEqual({
    opened: ['https://a.b/'],
    heard: [],
    at: '/',
  });
});

test('plain text has live links too', async () => {
  // The second address doesn't parse, so only its label shows, without a link to click.
  await page.evaluate(() => paint.renderLinks(node, 'see [it](https://a.b/), not [this](http://%)'));
  expect(await page.evaluate(() => node.textContent)).toBe('see it, not this');
  await page.click('a');
  expect(await page.evaluate(() => opened)).toEqual(['https://a.b/']);
});

test('a control that keeps the focus styles what was selected before', async () => {
  await edit('abcd|');
  await page.evaluate(() => {
    const field = document.getElementById('around')!.appendChild(document.createElement('input'));
    selection.restoreSelection(node, 1, 3);
    // Takes the focus away after the selection was made. The styles must still reach [1, 3), and
    // the field must still have the focus at the end.
    field.focus();
    node._format('fontSize', 24, true);
    node._format('textAlign', 'center', true);
  });
  // A font size becomes a run over the selected letters, while the alignment belongs to the whole
  // text and is a field of the record.
  expect(await page.evaluate(() => [document.activeElement!.tagName, record])).toEqual([
    'INPUT',
    { text: 'abcd', textAlign: 'center', textRuns: [{ start: 1, end: 3, key: 'fontSize', value: 24 }] },
  ]);
  // A width is no style of a text, so _format must refuse it and say so.
  expect(await page.evaluate(() => node._format('width', 4))).toBe(false);
});

test('the caret stays in sight by scrolling the text alone', async () => {
  await page.evaluate(() => {
    const around = document.getElementById('around')!;
    // The node ends at 60 + 90 = 150 pixels in a parent that shows 100. Hidden overflow can still
    // be scrolled by script or by the browser, so bringing the caret into sight could shift the
    // parent too, and that must stay at 0.
    Object.assign(around.style, { height: '100px', overflow: 'hidden' });
    Object.assign(document.getElementById('node')!.style, { height: '90px', overflow: 'auto', marginTop: '60px' });
  });
  await edit(`${'line\n'.repeat(20)}|`);
  await keys.press('Enter');
  const place = await page.evaluate(() => [node.scrollTop > 250, document.getElementById('around')!.scrollTop]);
  expect(place).toEqual([true, 0]);
});
