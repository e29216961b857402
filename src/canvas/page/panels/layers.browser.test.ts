// The layers palette. A board's layers are written from the top down, each with its items and layers in brackets:
// 'k(a l(b))' is layer k with item a on it and above layer l, which holds b.

import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { prepare } from '../../../../tests/page.ts';
import { group, item } from '../../../../tests/small-scene.ts';
import type { Layer } from '../../../model/scene.ts';

/**
 * These exist in the page, not in the test's own process, so they may only be used in functions
 * handed to page.evaluate.
 */
declare const access: typeof import('../board/access.ts');
declare const boardHistory: typeof import('../board/history.ts');

/**
 * One board serves all tests here. Each shows its own scene first, and must put back whatever else
 * it changes.
 */
const board = await openBoard({ access: '../src/canvas/page/board/access.ts' });
// The palette draws no rows while it is hidden, so it has to be open before any test looks for
// them.
await prepare(board.page, () => document.getElementById('layers-toggle')!.click());

/** Layers have capital letters. An item outside of all brackets has a layer of its own. */
function boardOf(line: string) {
  // Lines are written from the top down but scenes are stored bottom to top, hence the unshift:
  // 'K(a) L(b)' becomes layers L, K and items b, a. The first item read lies at 300, 300, and each
  // further one 110 to the right.
  const items: ReturnType<typeof item>[] = [];
  const layers: Layer[] = [];
  // The layers whose brackets are open, the innermost last. While it is empty, an item gets no
  // layerId.
  const around: string[] = [];
  let last = '';
  for (const sign of line.replaceAll(' ', '')) {
    // Brackets are tested before the case of letters, as they equal their own upper case and would
    // pass for layers.
    if (sign === '(') around.push(last);
    else if (sign === ')') around.pop();
    else if (sign === sign.toUpperCase()) layers.unshift({ id: (last = sign), name: sign, parentId: around.at(-1) });
    else
      items.unshift(
        item(sign, { x: 300 + 110 * items.length, y: 300, ...(around.length && { layerId: around.at(-1) }) }),
      );
  }
  return { items, layers };
}

/**
 * Reads the scene back in the notation of boardOf, so that both can be compared as text. Within a
 * layer, the layers are written before the items: a case has to say 'K(L(b) a)', since 'K(a L(b))'
 * would never come back. An automatic layer shows only what is in it, without name or brackets.
 */
async function layers(): Promise<string> {
  const scene = await board.scene();
  const inside = (id: string | null): string =>
    [
      ...scene.layers
        .filter(({ parentId }) => (parentId ?? null) === id)
        .toReversed()
        .map((layer) => (layer.auto ? inside(layer.id) : `${layer.name}(${inside(layer.id)})`)),
      ...scene.items
        .filter(({ layerId }) => layerId === id)
        .toReversed()
        .map((each) => each.id),
    ].join(' ');
  return inside(null);
}

/** Drags a row onto another, to a part of its height. */
const drag = (from: string, to: string, part: number) => async () => {
  const row = (name: string) =>
    board.page.locator('#layers-list .list-row', { has: board.page.getByTitle(name, { exact: true }) });
  const target = row(to).first();
  // Turns the share of the height into pixels. wireLayerDrop has its borders at 0.23 and 0.77, so
  // 0.1 lands above, 0.9 below and 0.5 inside.
  const { height } = (await target.boundingBox())!;
  await row(from)
    .first()
    .dragTo(target, { sourcePosition: { x: 60, y: 16 }, targetPosition: { x: 60, y: height * part } });
};
/**
 * Returns a function, so that the table of cases can be written down before any board is shown.
 */
const click = (name: string) => () => board.page.getByRole('button', { name, exact: true }).first().click();

const cases: readonly [name: string, before: string, after: string, act: () => Promise<void>][] = [
  ['a layer lands above another', 'K(a) L(b) M(c)', 'M(c) K(a) L(b)', drag('Select layer M', 'Select layer K', 0.1)],
  ['or below it', 'K(a) L(b) M(c)', 'L(b) K(a) M(c)', drag('Select layer K', 'Select layer L', 0.9)],
  ['or in it, on top', 'K(L(b) a) M(c)', 'K(M(c) L(b) a)', drag('Select layer M', 'Select layer K', 0.5)],
  ['an empty layer can be removed', 'K(a) L()', 'K(a)', click('Remove empty layer: L')],
];
for (const [name, before, after, act] of cases)
  test(name, async () => {
    await board.show(boardOf(before));
    // Makes sure that the board really starts as written, or the comparison after the undo would
    // prove little.
    expect(await layers()).toBe(before);
    await act();
    await board.frame();
    expect(await layers()).toBe(after);
    // A single undo has to bring everything back, which shows that the action was one step.
    await board.page.evaluate(() => boardHistory.undo());
    expect(await layers()).toBe(before);
    expect(board.faults).toEqual([]);
  });

test('the list of layers in the menu of the selection follows each choice, and a refused one goes back', async () => {
  const { page } = board;
  const list = page.locator('#assign-layer');
  const chosen = () => list.evaluate((select: HTMLSelectElement) => select.selectedOptions[0]!.text);
  await board.show(boardOf('K() L() a'));
  // The only item starts at 300, 300, so this point lies on it, and the right click opens the menu
  // for it.
  const { x, y } = await board.at(350, 350);
  await page.mouse.click(x, y, { button: 'right' });
  await list.focus();
  await list.selectOption('K');
  await expect.poll(layers).toBe('K(a) L()');
  // The options follow the stored order, bottom first, which is the reverse of the palette.
  expect(await list.locator('option').allTextContents()).toEqual(['Choose a layer', 'L', 'K']);
  // The menu of someone who may only look has no list any more, as soon as it is drawn again.
  await board.frame();
  // No frame is awaited between this and the next choice, as the list would be gone after a new
  // drawing.
  await page.evaluate(() => access.setAccess('viewer'));
  await list.selectOption('L');
  await expect.poll(chosen).toBe('K');
  // The board is shared, so the access has to be restored for the tests below.
  await page.evaluate(() => access.setAccess(undefined));
  expect(await layers()).toBe('K(a) L()');
  // Emptied so that nothing collected here counts against a later test.
  board.faults.splice(0);
});

test('a row takes a layer from the moment when the pointer is on it, so that a quick drop counts', async () => {
  await board.show(boardOf('K(a) L(b)'));
  const takes = await board.page.getByTitle('Select layer K', { exact: true }).evaluate((row) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('application/x-pelliton-layer', 'L');
    // dispatchEvent returns false once a listener has called preventDefault, which is how a row
    // says that it takes the drop. Only dragenter is sent, with no dragover after it. The event
    // starts at the name and bubbles up to the row.
    return !row.dispatchEvent(new DragEvent('dragenter', { dataTransfer, bubbles: true, cancelable: true }));
  });
  expect(takes).toBe(true);
});

test('after Delete, the next row has the keyboard, and Tab goes on in the list', async () => {
  // Each of the three has an automatic layer to itself, and these show as one row each, so the
  // second name is that of the middle one.
  await board.show(boardOf('a b c'));
  const names = board.page.locator('#layers-list .row-name');
  await names.nth(1).focus();
  const focused = () => board.page.evaluate(() => document.activeElement?.textContent);
  // Read before anything is deleted, because the positions shift afterwards.
  const [, second, third] = await names.allTextContents();
  expect(await focused()).toBe(second);
  // Enter presses the name's button, which selects the item that Delete then removes.
  await board.page.keyboard.press('Enter');
  await board.page.keyboard.press('Delete');
  await expect.poll(focused).toBe(third);
  await board.page.keyboard.press('Tab');
  expect(await board.page.evaluate(() => !!document.activeElement?.closest('#layers-list'))).toBe(true);
});

test('names from right to left stay whole in the sentences around them', async () => {
  // Digits and brackets have no strong direction of their own, so the text around them can pull
  // them out of place.
  const name = 'לוח 12 (חדש)';
  await board.show({
    items: [item('a', { x: 300, y: 300, name, layerId: 'L' }), item('b', { x: 400, y: 300, name, groupId: 'g' })],
    layers: [{ id: 'L', name }],
    groups: [group('g', { name })],
  });
  // Demands a number of places first: without any, the list of broken ones would be empty as well,
  // and the test would pass for nothing.
  await expect.poll(async () => (await board.among(name)).whole).toBeGreaterThan(8);
  expect((await board.among(name)).broken).toEqual([]);
});
