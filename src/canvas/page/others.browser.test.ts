// Somebody else moves a picture while the user is in the middle of something. It waits until he has finished, and his
// undo takes back his own work alone.

import { afterEach, expect, test } from 'vitest';
import { openBoard } from '../../../tests/board.ts';
import { item } from '../../../tests/small-scene.ts';

declare const accepting: typeof import('../../model/accepted.ts');
declare const busy: typeof import('./board/busy.ts');
declare const boardEdits: typeof import('./board/edits.ts');
declare const boardScene: typeof import('./board/scene.ts');

const board = await openBoard({
  accepting: '../src/model/accepted.ts',
  busy: '../src/canvas/page/board/busy.ts',
});
const { page } = board;
afterEach(() => expect(board.faults.splice(0)).toEqual([]));

const setColor = (events: string[]) => () =>
  page.evaluate((events) => {
    const input = document.getElementById('note-color') as HTMLInputElement;
    input.value = '#1d3557';
    for (const event of events) input.dispatchEvent(new Event(event, { bubbles: true }));
  }, events);
const keys = (list: string) => async () => {
  for (const key of list.split(' ')) await page.keyboard.press(key);
};
const mouse = async (what: 'down' | 'up', x: number, y: number): Promise<void> => {
  await page.mouse.move(x, y, { steps: 3 });
  await page.mouse[what]();
};
const size = '#text-format [data-style=fontSize]';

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
    await board.click('n');
    await keys('Escape')();
    const note = () => page.evaluate(() => JSON.stringify(boardScene.scene.items.find(({ id }) => id === 'n')));
    const picture = () => page.evaluate(() => boardScene.scene.items.find(({ id }) => id === 'p')!.x);
    const before = await note();
    await begin();
    await page.evaluate(() => {
      const move = (): void => {
        if (busy.busy()) return void setTimeout(move, 20);
        const changes = [{ collection: 'items', id: 'p', set: { x: 300 } }] as const;
        boardEdits.receive(accepting.accepted(boardEdits.now(), changes).board);
      };
      move();
    });
    await end();
    await keys('Control+z')();
    await expect.poll(picture).toBe(300);
    expect(await note()).toBe(before);
  });
