// Nothing that somebody makes or deletes may go unseen.

import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { board as boardOf, drawing, group, item } from '../../../../tests/small-scene.ts';

/**
 * These names exist only in the browser page. Functions given to `page.evaluate` run there, so the
 * declarations merely give them types here.
 */
declare const shown: typeof import('./shown.ts');
declare const tools: typeof import('./tool.ts');
declare const notes: typeof import('../kinds/new-note.ts');
declare const objects: typeof import('../view/show-object.ts');
declare const boardScene: typeof import('./scene.ts');

const board = await openBoard({
  shown: '../src/canvas/page/board/shown.ts',
  tools: '../src/canvas/page/board/tool.ts',
  objects: '../src/canvas/page/view/show-object.ts',
  notes: '../src/canvas/page/kinds/new-note.ts',
});
const { page } = board;

/**
 * Gives the id of what is shown alone, or an empty string when neither a group nor a layer is.
 */
const alone = () => page.evaluate(() => shown.soloGroup ?? shown.soloLayer ?? '');

test('what is shown alone is so until the user adds something elsewhere, and that is seen at once', async () => {
  const scene = boardOf({ items: [item('a', { groupId: 'g', x: 300, y: 300 })], groups: [group('g')] });
  const ways: Record<string, () => Promise<unknown>> = {
    note: () => page.evaluate(() => notes.addTextNote()),
    // The solo has to end while the button is still down, or the user would draw a line without
    // seeing it. `select` comes back at the end because the next round drags an item.
    stroke: async () => {
      await page.evaluate(() => tools.setTool('pen'));
      await page.mouse.move(700, 500);
      await page.mouse.down();
      await page.mouse.move(800, 600, { steps: 4 });
      expect(await alone()).toBe('');
      await page.mouse.up();
      await page.evaluate(() => tools.setTool('select'));
    },
  };
  for (const [name, add] of Object.entries(ways)) {
    await board.show(scene);
    const { layerId } = (await board.scene()).items[0]!;
    // The second solo runs on the board to which the first has already added something.
    for (const solo of [{ group: 'g' }, { layer: layerId! }]) {
      await page.evaluate((one) => shown.setSolo(one), solo);
      // What changes within it leaves it alone.
      await board.drag('a', 10, 0);
      // The drag changes an item but adds none, and `endSoloFor` looks only at what was added.
      // `name` tells in a failure which way of adding it was.
      expect(await alone(), name).not.toBe('');
      await add();
      expect(await alone(), name).toBe('');
    }
  }
  expect(board.faults).toEqual([]);
});

test('a folded group of which only drawings are left shows them', async () => {
  const points = [
    { x: 600, y: 400 },
    { x: 700, y: 500 },
  ];
  // The drawing has a group but no parent item, so `drawingHidden` leaves the answer to the
  // visibility rules.
  const annotations = [drawing('s', { groupId: 'g', points })];
  await board.show(boardOf({ annotations, groups: [group('g', { collapsed: true })] }));
  expect(await page.evaluate(() => shown.drawingHidden(boardScene.scene.annotations[0]!))).toBe(false);
  expect(await page.locator('[data-annotation=s]').count()).toBeGreaterThan(0);
});

test('whoever follows a link to an object sees where it is, or learns why not', async () => {
  const far = { type: 'note', text: 'Pick two glazes', x: 9000, y: 9000 } as const;
  const items = [item('a'), item('b', far), item('c', { ...far, groupId: 'g' }), item('d', { ...far, groupId: 'off' })];
  const groups = [group('g', { name: 'Glazes', collapsed: true, x: 5000, y: 5000 }), group('off', { visible: false })];
  const follow = async (id: string) => {
    await board.show(boardOf({ items, groups }));
    await page.evaluate(() => shown.setSolo({ layer: boardScene.scene.items[0]!.layerId! }));
    // The error is caught inside the page, so its message comes back as an answer like true or
    // false. `id` goes in as an argument because the function can't reach variables of the test.
    const answer = await page.evaluate((id) => {
      try {
        return objects.showObject(id);
      } catch (error) {
        return (error as Error).message;
      }
    }, id);
    await board.frame();
    const seen = await page.locator('.reference:visible, .group:visible').evaluateAll((elements) =>
      elements.flatMap((element) => {
        const { x, y } = element.getBoundingClientRect();
        // Only an element whose top left corner lies inside the window counts. One at x = -5 is
        // left out even if the rest of it shows. An element without a `data-id` is reported as
        // `card`.
        return x > 0 && y > 0 && x < innerWidth && y < innerHeight
          ? ((element as HTMLElement).dataset['id'] ?? 'card')
          : [];
      }),
    );
    return [answer, seen.join(' ')];
  };
  expect(await follow('b')).toEqual([true, 'b']);
  // The item lies in a folded group, so the group's card comes into view in its place, and the
  // toast names the group.
  expect(await follow('c')).toEqual([true, 'card']);
  expect(await page.textContent('#toast')).toMatch('in the folded group “Glazes”');
  expect((await follow('d'))[0]).toBe('This object is hidden. Show its layer or its group to see it.');
  // An id that no object has gives false, where a hidden object throws.
  expect((await follow('gone'))[0]).toBe(false);
});
