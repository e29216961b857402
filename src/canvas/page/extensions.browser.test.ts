// What tables, team boards and chat add to the board, each in the place that it has for them.

import { afterEach, expect, test } from 'vitest';
import { openBoard } from '../../../tests/board.ts';
import { item } from '../../../tests/small-scene.ts';

/**
 * Only types are declared here, nothing is imported: the callbacks given to page.evaluate run in
 * the browser, where these names have to be globals. A key in the openBoard call below must
 * therefore be spelled like the declaration that it serves.
 */
declare const access: typeof import('./board/access.ts');
declare const busy: typeof import('./board/busy.ts');
declare const boardCamera: typeof import('./board/camera.ts');
declare const boardScene: typeof import('./board/scene.ts');
declare const boardEdits: typeof import('./board/edits.ts');
declare const selection: typeof import('./board/selection.ts');
declare const deletion: typeof import('./commands/delete.ts');
declare const links: typeof import('./commands/object-link.ts');
declare const format: typeof import('./text/format.ts');
declare const formatBar: typeof import('./text/format-bar.ts');
declare const focus: typeof import('./view/focus.ts');
declare const groups: typeof import('./view/groups.ts');
declare const rowTags: typeof import('./panels/row-tags.ts');
declare const review: typeof import('../../review/page/review.ts');
declare const reviewMenu: typeof import('../../review/page/menu.ts');
declare const tabs: typeof import('../../chrome/page/board-tabs.ts');
/** Takes out what a test has added. */
declare let remove: () => void;

const path = (file: string) => `../src/canvas/page/${file}.ts`;
/**
 * One board serves all the tests, so each shows its own scene first. The paths are written as seen
 * from a folder beside src, and not from this one as the imports are.
 */
const board = await openBoard({
  access: path('board/access'),
  busy: path('board/busy'),
  selection: path('board/selection'),
  deletion: path('commands/delete'),
  links: path('commands/object-link'),
  format: path('text/format'),
  formatBar: path('text/format-bar'),
  focus: path('view/focus'),
  groups: path('view/groups'),
  rowTags: path('panels/row-tags'),
  review: '../src/review/page/review.ts',
  reviewMenu: '../src/review/page/menu.ts',
  tabs: '../src/chrome/page/board-tabs.ts',
});
const { page } = board;
const toast = () => page.textContent('#toast');

// The page keeps `remove` as a global from one test to the next. A test that doesn't set it would
// run the one before it again, so each test has to assign it, even where it adds several things.
afterEach(() => page.evaluate(() => remove()));

test('a reason for which the board can not be edited now', async () => {
  await page.evaluate(() => (remove = access.refusals.add(() => 'Reconnect to edit this board.')));
  await board.show('a300,300');
  for (const key of ['Control+a', 'Delete']) await page.keyboard.press(key);
  await expect.poll(toast).toBe('Reconnect to edit this board.');
  // The record is still there after Delete, so the refusal came before any change and not just
  // with a message.
  expect(await board.text()).toBe('a300,300');
  expect(await page.isVisible('.item-handles')).toBe(false);
});

test('a question before records go, which are hidden meanwhile', async () => {
  // The promise stays open until the page hears 'answered', which lets the test look at the board
  // in between. The listener of the first round hears the second answer too, but a settled promise
  // ignores it.
  await page.evaluate(() => {
    remove = deletion.beforeDelete.add(
      () => new Promise((answer) => addEventListener('answered', (event) => answer((event as CustomEvent).detail))),
    );
  });
  // The answer travels as an argument, since a callback that runs in the page can't reach the
  // variables of the test.
  const answer = (mayGo: boolean) =>
    page.evaluate((detail) => dispatchEvent(new CustomEvent('answered', { detail })), mayGo);
  const a = page.locator('[data-id=a]');
  await board.show('b600,300 a300,300');
  // The refusal comes first, as it leaves the picture in place for the second round.
  for (const mayGo of [false, true]) {
    await board.click('a');
    await page.keyboard.press('Delete');
    await expect.poll(() => a.isVisible()).toBe(false);
    // While the question is open only the element is hidden: the scene still holds both records.
    expect(await board.text()).toBe('b600,300 a300,300');
    await answer(mayGo);
    await expect.poll(() => board.text()).toBe(mayGo ? 'b600,300' : 'b600,300 a300,300');
    // After a refusal the text never changed, so the poll above passes at once. The frame gives
    // the picture time to be drawn again before it is looked at.
    await board.frame();
    expect(await a.isVisible()).toBe(!mayGo);
  }
});

test('a panel that the board stays clear of, and a table that it lies beside', async () => {
  await board.show('a300,300');
  // Fits the board anew each time and answers where the middle of the only picture lies, in whole
  // screen pixels.
  const middle = () =>
    page.evaluate(() => {
      focus.fitBoard();
      const { x, w } = boardCamera.onScreen(boardScene.scene.items[0]!);
      return Math.round(x + w / 2);
    });
  const usual = await middle();
  await page.evaluate(() => (remove = focus.trays.add(() => 400)));
  // A tray of 400 pixels narrows the free room by as much, and its middle moves by half of that:
  // 400 / 2 = 200 to the left.
  expect(await middle()).toBe(usual - 200);

  // Beside a table the camera reads as if the board had the given size, so the position and zoom
  // just set come back unchanged. Once alone, the zoom is converted: in a viewport 1000 wide the
  // scale is 0.5, and a zoom of 2 reads as 4.
  const moved = await page.evaluate(() => {
    boardCamera.setSplit({ w: 2000, h: 900 });
    boardCamera.moveCamera({ x: 10, y: 20, z: 2 });
    const beside = boardCamera.camera();
    boardCamera.setSplit(undefined);
    return { beside, alone: boardCamera.camera(), scale: boardCamera.viewport.w / 2000 };
  });
  expect(moved.beside.x).toBeCloseTo(10);
  expect(moved.beside.z).toBeCloseTo(2);
  expect(moved.alone.z).toBeCloseTo(2 / moved.scale);
});

test('links to an object of a team board', async () => {
  // Without these permissions the page could be kept from writing the link, and the test from
  // reading it back.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  // `open` plays the part of the board now open. `visit` assigns the new id and answers true for
  // it, but loads nothing, so the pictures shown below stay findable after the switch.
  await page.evaluate(() => {
    let open = 'trip';
    remove = links.teamBoards.add({
      open: () => open,
      address: async () => `https://example.com/${open}`,
      visit: async (id) => !!(open = id),
    });
  });
  await board.show('a300,300 b600,300');
  await board.click('a');
  await page.evaluate(() => links.copyObjectLink());
  const link = await page.evaluate(() => navigator.clipboard.readText());
  expect(link).toBe('https://example.com/trip?object=a&kind=item');
  // The first event names a board other than 'trip', so the visit has to succeed before the object
  // is looked up and selected. The second finds 'other' already open and fails only because no
  // asset is called 'gone'.
  const follow = (id: string) =>
    page.evaluate((id) => {
      const detail = { boardId: 'other', id, kind: 'item' };
      dispatchEvent(new CustomEvent('chat-board-object', { detail }));
    }, id);
  await follow('b');
  await expect.poll(() => page.evaluate(() => [...selection.selected])).toEqual(['b']);
  await follow('gone');
  await expect.poll(toast).toBe('Asset unavailable.');
});

test('a tool in the bar that styles a text, and a mark on a shared group', async () => {
  await page.evaluate(() => {
    const press = (text: Parameters<typeof format.insertText>[0]) => format.insertText(text, ' ☺');
    // Each `add` answers a function that takes its own entry out again. Both are kept, so that
    // `remove` can undo the two together.
    const tools = [
      formatBar.barTools.add({ icon: 'smile', label: 'Emoji', press }),
      groups.sharedGroups.add((id) => id === 'g'),
    ];
    remove = () => {
      for (const tool of tools) tool();
    };
  });
  await board.show('#g a300,300@g');
  expect(await page.textContent('.group')).toContain('↗ Shared · 1 asset');
  await board.show({ items: [item('n', { type: 'note', text: 'Glaze', x: 300, y: 300, w: 200 })] });
  await board.click('n');
  await page.click('[aria-label=Emoji]');
  expect((await board.scene()).items[0]!.text).toBe('Glaze ☺');
  // The board stays busy after the tool's press, because the note is still being worked on until
  // Escape.
  expect(await page.evaluate(() => busy.busy())).toBe(true);
  await page.keyboard.press('Escape');
  expect(await page.evaluate(() => busy.busy())).toBe(false);
});

test('what an undo changed, to be sent on', async () => {
  // The list is a global because separate evaluate calls share nothing else. The drag is a change
  // as well, so the filter on `by` keeps it out and leaves what the undo did.
  await page.evaluate(() => {
    Object.assign(globalThis, { sent: [] });
    remove = boardEdits.boardChanged.hear(({ by, items }) => {
      if (by === 'undo') (globalThis as unknown as { sent: unknown[] }).sent.push(...items.updated);
    });
  });
  await board.show('a300,300');
  await board.drag('a', 50, 0);
  await page.keyboard.press('Control+z');
  // The drag took x from 300 to 350, so the undo tells 350 as what was and 300 as what is. The
  // match also demands that there is exactly one entry.
  expect(await page.evaluate(() => (globalThis as unknown as { sent: unknown[] }).sent)).toMatchObject([
    { was: { id: 'a', x: 350 }, is: { x: 300 } },
  ]);
});

test('the rows of a table on what they are about', async () => {
  await board.show('a300,300');
  await page.evaluate(() => {
    remove = () => rowTags.showRowTags([]);
    rowTags.showRowTags([{ links: [{ kind: 'item', id: 'a' }], label: 'Shot 1' }]);
  });
  await board.drag('a', 200, 0);
  const [tag, picture] = [page.getByText('Shot 1'), page.locator('[data-id=a]')];
  // Measured after the drag, so a tag left at the picture's old place would be 200 pixels off and
  // fail the limits of 10 and 30.
  const [{ x, y }, box] = [(await tag.boundingBox())!, (await picture.boundingBox())!];
  expect([Math.abs(x - box.x) < 10, Math.abs(y - box.y) < 30]).toEqual([true, true]);
  // Beside an asset that fills the window, the others aren't seen.
  await page.evaluate(() => {
    const [item] = boardScene.scene.items;
    // The copy lies exactly on the first picture under another id. Fitting the copy leaves 'a' out
    // of view, and the tag that links to 'a' has to go with it.
    boardEdits.edit(() => boardScene.scene.items.push({ ...item!, id: 'b' }));
    focus.fitAsset(boardScene.scene.items[1]);
  });
  await tag.waitFor({ state: 'hidden' });
  await board.show('a300,300');
  // Counted rather than checked for being hidden: showing a board anew takes the tags out of the
  // page, before `remove` has run.
  expect(await tag.count()).toBe(0);
});

test('the way from a review to the board, where it was opened from a table', async () => {
  await board.show('a300,300 b600,300');
  await page.evaluate(() => {
    // True until `forget` is called, so the origin holds for a single way back.
    let isFromTable = true;
    remove = reviewMenu.origins.add({ isOrigin: () => isFromTable, forget: () => (isFromTable = false) });
    review.openReview(boardScene.scene.items[0]!);
    document.getElementById('review-view-on-board')!.click();
  });
  expect(await page.isVisible('#review')).toBe(false);
  expect(await page.evaluate(() => [...selection.selected])).toEqual(['a']);
  await page.evaluate(() => review.openReview(boardScene.scene.items[0]!));
  // The way to the board has used up the origin, so a second review, opened from the board itself,
  // doesn't offer the button.
  expect(await page.evaluate(() => document.getElementById('review-view-on-board')!.hidden)).toBe(true);
  await page.evaluate(() => review.closeReview());
});

test('tabs for the boards opened lately, and for the tables of this one', async () => {
  await page.evaluate(() => {
    const boards = [{ id: 'trip', name: 'Trip' }];
    // Opening puts a new board at the front of the same array that `list` answers. Its name
    // carries the id it was given, so the tab 'Open Opened after trip' proves both that 'trip' was
    // passed on and that the list was read again.
    const open = async (id: string) => boards.unshift({ id: 'next', name: `Opened after ${id}` });
    void tabs.installRecentBoards({ list: async () => ({ ok: true, value: boards }), open });
    remove = tabs.clearCollectionChrome;
    tabs.showOrganize({ available: true, open: false });
  });
  // The title bar comes to the pointer.
  await page.mouse.move(600, 1);
  await page.getByTitle('Open Trip').click();
  await page.getByTitle('Open Opened after trip').waitFor();
  const organize = page.getByRole('tab', { name: 'Organize' });
  // A plus stands before the word as long as the tables aren't open; once they are, it goes and
  // the tab counts as selected.
  expect(await organize.textContent()).toBe('+ Organize');
  await page.evaluate(() => tabs.showOrganize({ available: true, open: true }));
  expect([await organize.textContent(), await organize.getAttribute('aria-selected')]).toEqual(['Organize', 'true']);
});
