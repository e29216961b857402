// What one can do with the keys and menus: each command one undo step, and a board that can always be saved.

import { expect, test } from 'vitest';
import { pressAtOnce } from '../../../../tests/at-once.ts';
import { openBoard } from '../../../../tests/board.ts';
import { drawing, group, item } from '../../../../tests/small-scene.ts';

declare const boardHistory: typeof import('../board/history.ts');
/**
 * Only types are declared here. The functions given to evaluate run in the page, where these names
 * stand for its own modules.
 */
declare const access: typeof import('../board/access.ts');
declare const boardTool: typeof import('../board/tool.ts');
declare const selection: typeof import('../board/selection.ts');
declare const shortcuts: typeof import('../../../chrome/page/shortcuts.ts');

/**
 * One board and one page serve all tests below, so a test that changes the tool, the access or the
 * shortcuts has to put them back.
 */
const board = await openBoard({
  access: '../src/canvas/page/board/access.ts',
  boardTool: '../src/canvas/page/board/tool.ts',
  selection: '../src/canvas/page/board/selection.ts',
  shortcuts: '../src/chrome/page/shortcuts.ts',
});

/** Selects by ids: 'a b' are items, '#g' a group, '~s' a drawing. */
const select = async (line: string): Promise<void> => {
  // Keeps the ids with the given sign and cuts the sign off: "a #g ~s" gives "g" for "#". An empty
  // line splits into one empty id that fits no kind, so nothing is selected.
  const ids = (kind: string) => line.split(' ').flatMap((id) => (id.startsWith(kind) ? id.slice(kind.length) : []));
  await board.page.evaluate(
    ([items, groups, drawings]) => {
      selection.setSelection(items!, groups, drawings!);
    },
    [line.split(' ').filter((id) => /^\w/.test(id)), ids('#'), ids('~')],
  );
};

/**
 * Blanks separate presses that follow one another, and a plus joins keys held together. The frame
 * at the end lets the page draw before anything is read.
 */
const press = async (keys: string): Promise<void> => {
  for (const key of keys.split(' ')) await board.page.keyboard.press(key);
  await board.frame();
};
const tool = () => board.page.evaluate(() => boardTool.tool);

// name, board, selected, keys, board afterwards; copies have new ids, which read as "new"
const cases = [
  ['Delete removes the selection', 'a300,300 b500,300', 'a', 'Delete', 'b500,300'],
  ['Backspace too, with drawings', 'a300,300 ~s400,400', 'a ~s', 'Backspace', ''],
  ['and with Shift still held', 'a300,300 b500,300', 'a', 'Shift+Delete', 'b500,300'],
  ['what is locked stays', '!a300,300 b500,300', 'a b', 'Delete', '!a300,300'],
  ['a group goes with all in it', 'a300,300@g b9 ~s400,400@g #g', '#g', 'Delete', 'b9'],
  [
    'a group with something locked stays whole',
    '!a300,300@g b500,300@g #g',
    '#g',
    'Delete',
    '!a300,300@g b500,300@g #g',
  ],
  ['Ctrl+D copies the selection', 'a300,300 b500,300', 'a', 'Control+d', 'a300,300 b500,300 new340,340'],
  ['] moves one step up', 'a300,300 b500,300 c700,300', 'a', ']', 'b500,300 a300,300 c700,300'],
  ['[ moves one step down', 'a300,300 b500,300 c700,300', 'c', '[', 'a300,300 c700,300 b500,300'],
  ['L locks', 'a300,300 !b500,300', 'a b', 'l', '!a300,300 !b500,300'],
  ['and unlocks what is locked', '!a300,300 !b500,300', 'a b', 'l', 'a300,300 b500,300'],
  ['Ctrl+A selects everything', 'a300,300 ~s400,400', '', 'Control+a Delete', ''],
] as const;
for (const [name, before, selected, keys, after] of cases)
  test(name, async () => {
    await board.show(before);
    await select(selected);
    await press(keys);
    // The pattern fits an id of 36 characters: 8 hex digits, a hyphen, and 27 more. Copies get
    // such ids, which differ from run to run.
    expect((await board.text()).replace(/[0-9a-f]{8}-[0-9a-f-]{27}/g, 'new')).toBe(after);
    // One undo must bring back the whole board, however much the command changed. Where nothing
    // changed there is no step of this case to take back.
    if (after !== before) await press('Control+z');
    expect(await board.text()).toBe(before);
    expect(board.faults).toEqual([]);
  });

test('a step is taken back however soon the key comes', async () => {
  await board.show('a300,300');
  await select('a');
  // The selection has been drawn before the keys come, so only the haste between copying and
  // undoing is tested.
  await board.frame();
  await pressAtOnce(board.page, 'Control+d', 'Control+z');
  expect(await board.text()).toBe('a300,300');
});

// Layer L is hidden, and with it b and d. So a, c and e are deleted. Group g stays because d is in
// it, h goes with its only item, and the drawing s stays with its parent b.
test('Ctrl+A leaves out what is hidden, also when it is in a group', async () => {
  const hidden = { id: 'L', name: 'L', visible: false };
  const layers = [{ id: 'K', name: 'K' }, hidden];
  await board.show({
    layers,
    groups: [group('g'), group('h')],
    items: [
      item('a', { layerId: 'K' }),
      item('b', { layerId: 'L' }),
      item('c', { layerId: 'K', groupId: 'g' }),
      item('d', { layerId: 'L', groupId: 'g' }),
      item('e', { layerId: 'K', groupId: 'h' }),
    ],
    annotations: [drawing('s', { parent: 'b' })],
  });
  await press('Control+a Delete');
  const { items, annotations, groups: left } = await board.scene();
  expect([items, annotations, left].map((records) => records.map(({ id }) => id).join())).toEqual(['b,d', 's', 'g']);
  expect(board.faults).toEqual([]);
});

test('what cannot be copied is said, and an empty selection is nothing to copy', async () => {
  const said = async (selected: string) => {
    await select(selected);
    // Emptied before each press, or the message of the previous selection would be read again.
    await board.page.evaluate(() => document.getElementById('toast')!.replaceChildren());
    await press('Control+c');
    return board.page.locator('#toast').textContent();
  };
  await board.show('a300,300 b500,300 ~s400,400');
  const why = 'You can copy one picture or file at a time, or duplicate the whole selection.';
  expect([await said('a b'), await said('~s'), await said('')]).toEqual([why, why, '']);
});

test('a key that the user has given to another action runs that one, and the old one no longer', async () => {
  await board.show('a300,300');
  // The new shortcut takes the place of "b", so "b" must leave the tool as it is.
  await board.page.evaluate(() => shortcuts.setShortcut('brush', 'Ctrl+K'));
  await press('b');
  expect(await tool()).toBe('select');
  await press('Control+k');
  expect(await tool()).toBe('pen');
  await press('Escape');
  expect(await tool()).toBe('select');
  // The shortcuts would otherwise stay changed for the tests that follow.
  await board.page.evaluate(() => shortcuts.restoreShortcuts());
});

test('brackets change the brush while there is one in hand', async () => {
  await board.show('a300,300 b500,300');
  await select('a');
  // Twice up and once down, so the result is one step above the start. With a selected, "]" would
  // otherwise move it above b; the unchanged text shows that it didn't.
  await press('b ] ] [');
  expect(await board.page.locator('#thickness-value').textContent()).toBe('4');
  expect(await board.text()).toBe('a300,300 b500,300');
  // Puts the pen away, so the next test starts with the select tool.
  await press('Escape');
});

// Tries keys that would change the board or take up the pen, then compares the whole list of
// visible entries in the menu, so that an entry too many fails as well.
test('whoever may only look is told so, and offered nothing else', async () => {
  await board.show('a300,300');
  await board.page.evaluate(() => access.setAccess('viewer'));
  const toast = board.page.locator('#toast');
  for (const keys of ['Control+z', 'Control+y', 'Control+g', 'Control+i', 'b']) {
    // Every key brings the same message, so an old one left standing would let the next key pass.
    await board.page.evaluate(() => document.getElementById('toast')!.replaceChildren());
    await press(keys);
    // Asks again until the message is there, as it needn't come within the frame that press waits
    // for.
    await expect.poll(() => toast.textContent()).toBe('This board is view only.');
  }
  expect(await tool()).toBe('select');
  await board.page.mouse.click(310, 310, { button: 'right' });
  const menu = board.page.locator('#inspector button:visible');
  expect(await menu.allTextContents()).toEqual(['Copy board object link', 'Fit to window', 'Copy original file']);
  await press('Escape');
  await board.page.evaluate(() => access.setAccess(undefined));
  // Empties the shared list in place, so that nothing gathered here counts against a later test.
  board.faults.splice(0);
});
