// Somebody else moves a picture while the user is in the middle of something. It waits until he has finished, and his
// undo takes back his own work alone.

import { afterEach, expect, test } from 'vitest';
import { openBoard } from '../../../tests/board.ts';
import { drawing, item } from '../../../tests/small-scene.ts';
import { holdWaits } from '../../../tests/waits.ts';
import type { Scene } from '../../model/scene.ts';

/**
 * These names exist only in the page, where the callbacks given to evaluate run. Here they lend
 * their types and nothing else.
 */
declare const accepting: typeof import('../../model/accepted.ts');
declare const busy: typeof import('./board/busy.ts');
declare const boardEdits: typeof import('./board/edits.ts');
declare const boardScene: typeof import('./board/scene.ts');

const board = await openBoard({
  accepting: '../src/model/accepted.ts',
  busy: '../src/canvas/page/board/busy.ts',
});
const { page } = board;
const pass = await holdWaits(page, 5000);
// Taking the faults out while comparing them keeps those of one test from failing the next as
// well.
afterEach(() => expect(board.faults.splice(0)).toEqual([]));

/**
 * A value set by script fires no events, so they are sent by hand. After 'input' alone the choice
 * is still open; 'change' ends it.
 */
const setColor = (events: string[]) => () =>
  page.evaluate((events) => {
    const input = document.getElementById('note-color') as HTMLInputElement;
    input.value = '#1d3557';
    for (const event of events) input.dispatchEvent(new Event(event, { bubbles: true }));
  }, events);
/**
 * Gives back a function, so that a table can hold the presses without making them. 'End ,
 * ArrowLeft' is three presses, the second of them a comma.
 */
const keys = (list: string) => async () => {
  for (const key of list.split(' ')) await page.keyboard.press(key);
};
const mouse = async (what: 'down' | 'up', x: number, y: number): Promise<void> => {
  await page.mouse.move(x, y, { steps: 3 });
  await page.mouse[what]();
};
const size = '#text-format [data-style=fontSize]';

/**
 * Each begin leaves something unfinished, and its end finishes it. Where the end does nothing, the
 * Ctrl+Z that follows in the test has to do both: end the choice and take it back.
 */
const cases: readonly (readonly [name: string, begin: () => Promise<unknown>, end: () => Promise<unknown>])[] = [
  ["a note's colour is being chosen", setColor(['input']), setColor(['input', 'change'])],
  ["a note's colour is being chosen, and Ctrl+Z ends it", setColor(['input']), async () => {}],
  ['a size is tried out', () => page.fill(size, '40'), () => page.focus('#viewport')],
  [
    'a drag',
    async () => {
      await mouse('down', 550, 250);
      await page.mouse.move(600, 300, { steps: 3 });
    },
    () => mouse('up', 620, 300),
  ],
  [
    'typing',
    async () => {
      await board.click('n');
      await keys('a b')();
    },
    keys('c Escape'),
  ],
  [
    'a dialog',
    async () => {
      await page.mouse.click(900, 600);
      await page.mouse.click(900, 300, { button: 'right' });
      await page.click('text=Arrange board…');
    },
    keys('Enter'),
  ],
];

for (const [name, begin, end] of cases)
  test(`the picture stays where somebody else put it: ${name}`, async () => {
    await board.show({
      items: [item('n', { type: 'note', text: 'One', x: 500, y: 200 }), item('p', { x: 100, y: 500 })],
    });
    // The click opens the note for typing and Escape leaves that again, so that each case begins
    // from a note that is chosen but not open.
    await board.click('n');
    await keys('Escape')();
    const note = () => page.evaluate(() => JSON.stringify(boardScene.scene.items.find(({ id }) => id === 'n')));
    const picture = () => page.evaluate(() => boardScene.scene.items.find(({ id }) => id === 'p')!.x);
    const before = await note();
    await begin();
    // Resolves after the first try, even if the page is busy then. The move goes on trying every
    // 20 ms by itself, while the test ends what the user had begun.
    await page.evaluate(() => {
      const move = (): void => {
        if (busy.busy()) return void setTimeout(move, 20);
        const changes = [{ collection: 'items', id: 'p', set: { x: 300 } }] as const;
        // The board is read only now, when nobody is busy, so the change is laid upon what the
        // user has just finished and not upon a state from before it.
        boardEdits.receive(accepting.accepted(boardEdits.now(), changes).board);
      };
      move();
    });
    await end();
    await keys('Control+z')();
    // The move may land before or after the undo, hence the polling. An undo that took the picture
    // along would leave it at 100.
    await expect.poll(picture).toBe(300);
    expect(await note()).toBe(before);
  });

const row = { id: 'r', text: 'Ring Ilse', checked: false };
/**
 * All four hold the same words in different places, so that one replacement in the board's JSON
 * reaches each of them.
 */
const written: readonly (readonly [name: string, scene: Partial<Scene>, open: () => Promise<unknown>])[] = [
  ['a note', { items: [item('n', { type: 'note', text: 'Ring Ilse', x: 500, y: 200 })] }, () => board.click('n')],
  [
    'a text on the board',
    { annotations: [drawing('t', { type: 'text', text: 'Ring Ilse', points: [{ x: 500, y: 218 }], textWidth: 200 })] },
    () => page.mouse.dblclick(510, 212),
  ],
  [
    'a checklist',
    { items: [item('l', { type: 'note', x: 500, y: 200, w: 300, h: 200, checklist: { version: 1, items: [row] } })] },
    () => page.click('.checklist-row textarea'),
  ],
  [
    'the code of a widget',
    {
      items: [
        item('w', {
          ...{ type: 'note', x: 500, y: 200, w: 480, h: 360 },
          widget: { version: 1, html: 'Ring Ilse', css: '', js: '' },
        }),
      ],
    },
    () => page.click('.widget-code-editor textarea'),
  ],
];

for (const [name, scene, open] of written)
  test(`whoever goes on in another program keeps nobody waiting, and finds his cursor where it was: ${name}`, async () => {
    await board.show(scene);
    await open();
    // The text is now 'Ring Ilse,' with the cursor before the comma. That place is neither the
    // start nor the end, so a cursor that was lost shows in the result.
    await keys('End , ArrowLeft')();
    await page.evaluate(() => {
      document.hasFocus = () => false;
      dispatchEvent(new Event('blur'));
    });
    // Leaving the window does not end the writing at once: the page is still busy here, and free
    // only after the wait.
    expect(await page.evaluate(() => busy.busy())).toBe(true);
    await pass(5000);
    expect(await page.evaluate(() => busy.busy())).toBe(false);
    // A colleague puts something before it.
    await page.evaluate(() => {
      const now = boardEdits.now();
      const next = JSON.parse(JSON.stringify(now).replaceAll('Ring Ilse', 'Today: Ring Ilse'));
      // The copy leaves the current board untouched. Fields that JSON drops are kept from the
      // current one.
      boardEdits.receive({ ...now, ...next });
      document.hasFocus = () => true;
      dispatchEvent(new Event('focus'));
    });
    // Nothing is clicked first, so the key goes wherever the cursor is. 'Today: Ring Ilse,'
    // becomes 'Today: Ring Ilse!,' only if it moved along with the words.
    await keys('!')();
    await page.mouse.click(1100, 750);
    expect(JSON.stringify(await board.scene())).toContain('"Today: Ring Ilse!,"');
  });

test.each([
  ['in a note that is open', 'florist', 'End Control+Shift+ArrowLeft'],
  ['in all of a note', 'See the florist', 'Escape'],
])(
  'who looks elsewhere for the address of a link gets it on the words that he has chosen: %s',
  async (_, words, choose) => {
    await board.show({ items: [item('n', { type: 'note', text: 'See the florist', x: 500, y: 200 })] });
    await board.click('n');
    await keys(choose)();
    // The button may be folded away behind the one for more.
    if (!(await page.isVisible('#text-format [data-command=link]')))
      await page.click('#text-format [data-command=more]');
    await page.click('#text-format [data-command=link]');
    await page.evaluate(() => {
      document.hasFocus = () => false;
      dispatchEvent(new Event('blur'));
    });
    await pass(5000);
    await page.evaluate(() => {
      const write = (): void => {
        if (busy.busy()) return void setTimeout(write, 20);
        const [set, had] = [{ text: 'Today: See the florist' }, { text: 'See the florist' }];
        const changes = [{ collection: 'items', id: 'n', set, had }] as const;
        boardEdits.receive(accepting.accepted(boardEdits.now(), changes).board);
      };
      // Tried first while the page still counts as left; the focus comes back only afterwards.
      write();
      document.hasFocus = () => true;
      dispatchEvent(new Event('focus'));
    });
    await page.fill('#text-link-url', 'https://florist.example/');
    await keys('Enter')();
    await page.mouse.click(1100, 750);
    // The text comes first, then the words under each run, so a missing, second or misplaced run
    // fails too. 'florist' stood at 8 to 15 and must be linked at 15 to 22, since 'Today: ' puts
    // seven characters before it.
    const linked = async () => {
      const { text, textRuns = [] } = (await board.scene()).items[0]!;
      return [text, ...textRuns.map(({ start, end }) => text!.slice(start, end))];
    };
    await expect.poll(linked).toEqual(['Today: See the florist', words]);
  },
);
