// One action is one undo step, wherever it comes from: a menu, a dialog, a bar, a palette or the pointer. Undone, the
// board is as it was in every field, and redone as it was after it.

import { afterEach, expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { prepare } from '../../../../tests/page.ts';
import { drawing, group, item, board as scene } from '../../../../tests/small-scene.ts';
import type { Scene } from '../../../model/scene.ts';

/**
 * Drives a real page through a table of actions and checks the undo history after each. Every
 * action starts from the same full board; its data is read before and after, then again after one
 * undo and one redo. Two further tests follow the view of a single asset. The names declared here
 * are globals of the page, so they can be used only inside functions that are evaluated there.
 */
declare const steps: typeof import('../board/steps.ts');
declare const boardScene: typeof import('../board/scene.ts');
declare const boardHistory: typeof import('../board/history.ts');
declare const selection: typeof import('../board/selection.ts');

/**
 * Opened once and shared by all the tests below, which is why each of them shows its own board
 * first.
 */
const board = await openBoard({
  steps: '../src/canvas/page/board/steps.ts',
  selection: '../src/canvas/page/board/selection.ts',
});
await prepare(board.page, () => document.body.classList.add('controls-pinned'));
// Taking the faults out of the list while comparing them keeps those of one test from failing the
// next.
afterEach(() => expect(board.faults.splice(0)).toEqual([]));

const checklist = { version: 1, items: [{ id: 'r', text: 'milk eggs', checked: false }] } as const;
/**
 * A function, so that each test gets a board of its own. It holds what the actions need: grouped
 * and loose items, two notes, a text, a stroke, an empty group and an empty layer.
 */
const full = (): Scene =>
  scene({
    items: [
      item('a', { x: 200, y: 200, groupId: 'g' }),
      item('b', { x: 320, y: 230, groupId: 'g' }),
      item('c', { x: 200, y: 450 }),
      item('l', { type: 'note', x: 500, y: 400, w: 150, h: 150, checklist }),
      // On top, so that a click on it raises nothing.
      item('n', { type: 'note', text: 'One two', x: 500, y: 200, w: 150, h: 150 }),
    ],
    annotations: [
      drawing('t', { type: 'text', text: 'A text', points: [{ x: 200, y: 618 }], textWidth: 100, textHeight: 40 }),
      drawing('s', {
        points: [
          { x: 400, y: 600 },
          { x: 500, y: 650 },
        ],
      }),
    ],
    groups: [group('g'), group('h', { x: 700, y: 600, keepEmpty: true })],
    layers: [{ id: 'k', name: 'k', visible: true, auto: false }],
  });

/**
 * Each helper returns a function instead of acting at once, so that the table can list steps
 * before any test runs.
 */
const { click, fill, press, select, drag, menu } = {
  click: (selector: string) => () => board.page.click(selector),
  fill: (selector: string, text: string) => () => board.page.fill(selector, text),
  press: (keys: string) => async () => {
    for (const key of keys.split(' ')) await board.page.keyboard.press(key);
  },
  /** 'a b' are items, '#g' a group, '~s' a drawing. */
  select: (line: string) => () =>
    board.page.evaluate((ids) => {
      // Takes the ids with one sign and drops it: from 'c #g ~s', the sign # gives g and ~ gives
      // s, while c begins with a word character and counts as an item.
      const those = (sign: string) => ids.flatMap((id) => (id.startsWith(sign) ? id.slice(1) : []));
      selection.setSelection(
        ids.filter((id) => /^\w/.test(id)),
        those('#'),
        those('~'),
      );
    }, line.split(' ')),
  // The last two numbers are distances, so 0 and 0 make it a press in place.
  drag: (x: number, y: number, dx: number, dy: number) => () => board.drag({ x, y }, dx, dy),
  /** The selection's own menu. */
  menu: (x: number, y: number) => () => board.page.mouse.click(x, y, { button: 'right' }),
};
/**
 * Above the group's items, which begin at y 200, so that the click meets the group's frame and not
 * an item.
 */
const onGroup = menu(300, 170);
const layer = (name: string) => `.layer-row:has(.row-name[title="Select layer ${name}"])`;
const palette = click('#layers-toggle');

/**
 * A name, then the steps in the order in which they are done. However many there are, together
 * they must leave one undo step.
 */
const actions: readonly (readonly [name: string, ...acts: (() => Promise<unknown>)[]])[] = [
  ['locking', menu(250, 500), click('#lock')],
  ['copying a group with all in it', onGroup, click('#duplicate')],
  ['deleting a group with all in it', onGroup, click('#delete')],
  ['folding a group', onGroup, click('#fold-group')],
  ['ungrouping', onGroup, click('#ungroup')],
  ['naming a group', onGroup, click('#rename-group'), fill('#group-name', 'New'), press('Enter')],
  ['ordering a group', onGroup, click('#organize-layout')],
  ['taking an item out of its group', menu(220, 220), click('#remove-from-group')],
  ['grouping items, groups and drawings', select('c #g ~s'), press('Control+g')],
  ['arranging the board', menu(900, 300), click('text=Arrange board…'), press('Enter')],
  ['dragging a group by its frame', drag(300, 170, 20, 30)],
  ['dragging the border of a group', select('#g'), () => board.frame(), drag(440, 350, 30, 20)],
  ['a new layer for the selection', menu(250, 500), click('#context-new-layer'), press('Enter')],
  ['a new layer', palette, fill('#new-layer-name', 'New'), press('Enter')],
  ['hiding a layer', palette, click(`${layer('c')} .row-eye`)],
  ['locking a layer', palette, click(`${layer('c')} .row-more`), click('text=Lock layer')],
  [
    'naming a layer',
    palette,
    () => board.page.dblclick(`${layer('c')} .row-name`),
    fill('.rename-field', 'New'),
    press('Enter'),
  ],
  ['putting one layer into another', palette, () => board.page.dragAndDrop(layer('c'), layer('k'))],
  ['hiding a group', palette, click('.group-row .row-eye')],
  ['putting a group into another', palette, () => board.page.dragAndDrop('.group-row >> nth=0', '.group-row >> nth=1')],
  ['writing in a note', drag(550, 300, 0, 0), press('a b c Enter d Control+b e Escape')],
  ['writing a text', press('t'), drag(700, 300, 100, 50), press('a b c Control+Enter v')],
  ['ticking an entry', click('.checklist-row button')],
  ['splitting an entry', click('.checklist-row textarea'), press('Home Enter')],
  ['styling a text', drag(210, 620, 0, 0), click('#text-format [data-toggle=bold]')],
  ['deleting everything', press('Control+a Delete')],
];

for (const [name, ...acts] of actions)
  test(name, async () => {
    await board.show(full());
    await board.page.evaluate(() => {
      // The page is shared, so the panel may still be open from the test before. Steps that begin
      // with its toggle count on finding it closed.
      document.getElementById('layers-panel')!.hidden = true;
    });
    // Copies the board's data out of the page. Going through JSON drops fields that are undefined,
    // so a field set to undefined equals one that is missing.
    const stand = () =>
      board.page.evaluate(() => {
        const { items, annotations, groups, layers } = boardScene.scene;
        return JSON.parse(JSON.stringify({ items, annotations, groups, layers }));
      });
    const before = await stand();
    for (const act of acts) await act();
    await board.frame();
    // Takes the focus out of any field the action ended in before the result is read.
    await board.page.evaluate(() => (document.activeElement as HTMLElement).blur());
    const after = await stand();
    // An action that missed its target would leave the board alone, and comparing it after undo
    // would then prove nothing.
    expect(after).not.toEqual(before);
    // None would mean an edit that was not recorded, two an action that takes two undos.
    expect(await board.page.evaluate(() => steps.past.length)).toBe(1);
    await board.page.evaluate(() => boardHistory.undo());
    expect(await stand()).toEqual(before);
    await board.page.evaluate(() => boardHistory.redo());
    expect(await stand()).toEqual(after);
  });

test('the board shows again when the one asset in view is undone', async () => {
  await board.show('a300,300');
  const { camera } = await board.scene();
  await select('a')();
  // The duplicate is the asset brought into view below, so undoing this step removes the very
  // thing being looked at.
  await press('Control+d')();
  await board.frame();
  const { x, y } = await board.at(350, 350);
  await board.page.mouse.dblclick(x, y);
  // Polled, because the view need not have changed by the time the double-click returns.
  await expect.poll(() => board.page.isVisible('#asset-focus')).toBe(true);
  await press('Control+z')();
  await board.frame();
  expect(await board.text()).toBe('a300,300');
  expect(await board.page.isVisible('#asset-focus')).toBe(false);
  expect(await board.page.isVisible('.reference')).toBe(true);
  // The camera too must be back where it was before the asset was shown.
  expect((await board.scene()).camera).toEqual(camera);
});

test('a double-click on the one asset in view leads back, whatever lies above it on the board', async () => {
  await board.show('!a300,300 b350,350');
  const bar = board.page.locator('#asset-focus');
  // The first point lies before b begins at 350, so it meets a alone. The second lies past that
  // corner, where b is above, and must still lead back.
  for (const [at, isAlone] of [
    [320, true],
    [370, false],
  ] as const) {
    // Worked out anew each round, since showing the asset may move the camera and with it the
    // place of a board point in the window.
    const { x, y } = await board.at(at, at);
    await board.page.mouse.dblclick(x, y);
    await expect.poll(() => bar.isVisible()).toBe(isAlone);
  }
});
