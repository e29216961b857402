/*
 * Types into a note with real key presses and checks which mention tasks are saved, and where a
 * chosen emoji lands. The board starts as one's own; `becomeTeamBoard` then replaces the page's
 * `board` with one that keeps saved tasks in `tasks`, and announces a live board. From there on
 * "@" has members to offer.
 */
import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { item } from '../../../../tests/small-scene.ts';
import type { NewTask } from '../../../people/task.ts';

declare const load: typeof import('../../../canvas/page/commands/load.ts');
declare const boardScene: typeof import('../../../canvas/page/board/scene.ts');
declare const tasks: NewTask[];

const opened = await openBoard({
  load: '../src/canvas/page/commands/load.ts',
});
const { page } = opened;
const names = page.locator('.mention-list button');

/** Stands for the core of a team board with its members. */
const becomeTeamBoard = () =>
  page.evaluate(() => {
    const members = ['Mara', 'Ilse', 'Ilse Berg'].map((name, at) => ({ id: `m${at}`, name, avatar: '' }));
    const saved: object[] = [];
    const chat = async (action: string, data: object) => {
      if (action === 'task-save') saved.push(data);
      return { ok: true, value: { members, me: 'm0', people: [], items: [] } };
    };
    const usual = board;
    const nothing = async () => ({ ok: true, value: [] });
    // Names that start with "on" still reach the usual board; `chat` goes to the function above,
    // and the others answer an empty list.
    const member = (name: string) => (name === 'chat' ? chat : name.startsWith('on') ? usual[name as 'chat'] : nothing);
    const stand = new Proxy(usual, { get: (_, name) => member(String(name)) });
    Object.assign(globalThis, { tasks: saved, board: stand });
    // Mentions need the id of a live board, and the saved tasks carry this one. The scene is the
    // one already open, so the note stays.
    load.liveLoaded.tell({ id: 'board-1', revision: 1, scene: boardScene.scene });
  });

test('a name that is chosen in a note tells that member, once; on a board of one’s own there is nobody to choose', async () => {
  const note = item('n', { type: 'note', name: 'Glaze', text: '', x: 300, y: 300, w: 240, h: 160 });
  await opened.show({ items: [note] });
  await opened.click('n');
  await page.keyboard.type('@il ');
  await opened.frame();
  expect(await names.count()).toBe(0);
  await page.keyboard.press('Control+Enter');

  await becomeTeamBoard();
  await opened.click('n');
  await page.keyboard.type('ask @il');
  await expect.poll(() => names.allTextContents()).toEqual(['Ilse', 'Ilse Berg']);
  // Takes the first of the two names, which is `m1`, and puts a space after it.
  await page.keyboard.press('Enter');
  await page.keyboard.type('first');
  await page.keyboard.press('Escape');
  expect((await opened.scene()).items[0]!.text).toBe('@il ask @Ilse first');
  // What is written after the name belongs to the same task.
  await expect.poll(() => page.evaluate(() => tasks.length)).toBe(2);
  const [task, whole] = await page.evaluate(() => tasks);
  // Saved at the moment of choosing: the title comes from the record, which still has the words
  // from before, while the notes come from the field as it stands.
  expect(task).toMatchObject({
    boardId: 'board-1',
    assigneeId: 'm1',
    kind: 'mention',
    title: '@il ',
    notes: '@il ask @Ilse ',
    targetId: 'n',
    targetKind: 'item',
  });
  // The spread includes the id, so the second save is for the same task and not a new one.
  expect(whole).toEqual({ ...task, title: '@il ask @Ilse first', notes: '@il ask @Ilse first' });
  // And so does what he comes back for.
  await opened.click('n');
  await page.keyboard.press('Control+End');
  await page.keyboard.type(', please');
  await page.keyboard.press('Escape');
  await expect.poll(() => page.evaluate(() => tasks.at(-1)!.notes)).toBe('@il ask @Ilse first, please');
});

test('an emoji goes to where the caret was', async () => {
  const note = item('n', { type: 'note', name: 'Glaze', text: 'ab', x: 300, y: 300, w: 240, h: 160 });
  await opened.show({ items: [note] });
  await opened.click('n');
  // The two keys put the caret between "a" and "b". The "!" typed later shows that it ends up
  // behind the emoji, with the focus back in the note.
  await page.keyboard.press('End');
  await page.keyboard.press('ArrowLeft');
  await page.locator('#text-format').getByLabel('Insert emoji').click();
  await page.getByLabel('Search emoji').fill('🔥');
  await page.keyboard.press('Enter');
  await page.keyboard.type('!');
  await page.keyboard.press('Control+Enter');
  expect((await opened.scene()).items[0]!.text).toBe('a🔥!b');
});
