/*
 * Drives a real board in a browser page and checks which elements take part in it and where they
 * stand on the screen. Each test shows a scene of its own on the one shared board, then moves the
 * camera, edits the scene or uses mouse and keyboard. Checks right after `board.frame()` are about
 * what a single frame must achieve; those that poll or wait are about work that is put off until
 * later.
 */
import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';
import { group, item } from '../../../../tests/small-scene.ts';

const board = await openBoard();
const { page } = board;
const visible = (selector: string) => page.locator(`${selector}:visible`).count();

test('on a large board only what is near the view takes part in the page', async () => {
  const note = { type: 'note', text: 'What we said about this one. '.repeat(40) } as const;
  await board.show({
    items: Array.from({ length: 1000 }, (_, at) =>
      item(`i${at}`, { x: at * 200, ...(at > 900 && note), groupId: 'g' }),
    ),
    groups: [group('g')],
  });
  // Those beyond the first screens were never there.
  expect(await visible('.reference')).toBeLessThan(620);
  // It stands at x = 190000. Once more than 600 elements take part, `placeAt` hides a new one that
  // is far from the view.
  expect(await visible('[data-id=i950]')).toBe(0);

  await page.evaluate(() => boardCamera.moveCamera({ x: -950 * 200, y: 0, z: 1 }));
  await board.frame();
  // What is in view doesn't count against the number that may come near in a frame, so one frame
  // has to do.
  expect(await visible('[data-id=i950]')).toBe(1);
  // Without a layout the note had no height to measure, so the class can only come from measuring
  // after its return.
  await page.locator('[data-id=i950] .scrolls').waitFor();

  // At rest, the others go.
  await expect.poll(() => visible('[data-id=i0]')).toBe(0);
  expect(await visible('.group')).toBe(1);
  await page.evaluate(() => boardCamera.moveCamera({ x: 0, y: 0, z: 1 }));
  await board.frame();
  expect(await visible('[data-id=i0]')).toBe(1);
});

test('whoever looks closer and steps back sees the whole board again', async () => {
  // Fifty columns and forty rows: i1999 stands at x = 19600, y = 15600.
  const at = (i: number) => ({ x: (i % 50) * 400, y: Math.floor(i / 50) * 400, w: 300, h: 300 });
  await board.show({ items: Array.from({ length: 2000 }, (_, i) => item(`i${i}`, at(i))) });
  // From 0.05 up to about 0.79, then the same way back.
  const steps = Array.from({ length: 30 }, (_, step) => 0.05 * 1.1 ** step);
  for (const z of [...steps, ...steps.toReversed()]) {
    await page.evaluate((z) => boardCamera.moveCamera({ x: 0, y: 0, z }), z);
    await board.frame();
    const missing = await page.evaluate((z) => {
      // The camera stays at 0, 0 and no item lies left of or above it, so comparing the near
      // corner is enough.
      const isInView = ({ left, top }: CSSStyleDeclaration): boolean =>
        Number.parseFloat(left) * z < innerWidth && Number.parseFloat(top) * z < innerHeight;
      return [...document.querySelectorAll<HTMLElement>('.reference')].filter(
        ({ style }) => style.display === 'none' && isInView(style),
      ).length;
    }, z);
    expect(missing).toBe(0);
  }
  // What lies around the view comes in its turn.
  await expect.poll(() => visible('.reference')).toBe(2000);
});

/**
 * Only types for the compiler: the functions given to `evaluate` run in the page and find these
 * names there.
 */
declare const boardCamera: typeof import('../board/camera.ts');
declare const boardEdits: typeof import('../board/edits.ts');
declare const boardScene: typeof import('../board/scene.ts');

test('a long text scrolls that changed while its group was folded', async () => {
  await board.show({ items: [item('a', { type: 'note', text: 'A', groupId: 'g' })], groups: [group('g')] });
  await page.evaluate(async () => {
    const { items, groups } = boardScene.scene;
    const steps = [
      () => Object.assign(groups[0]!, { collapsed: true }),
      () => Object.assign(items[0]!, { text: 'What we said about this one. '.repeat(40) }),
      () => Object.assign(groups[0]!, { collapsed: false }),
    ];
    // The pause lets each step be drawn by itself, so the text changes while its element is hidden
    // and measures as short.
    for (const step of steps) {
      boardEdits.edit(step);
      await new Promise((done) => setTimeout(done, 50));
    }
  });
  await page.locator('[data-id=a] .scrolls').waitFor();
});

test('thousands of items that are dragged together stand where they belong, and so does what stays behind', async () => {
  // With 800 items, more than 600, and one other, less than a tenth of them, `convoyOf` moves the
  // whole layer.
  const at = (i: number) => ({ x: 200 + (i % 40) * 20, y: 150 + Math.floor(i / 40) * 20, w: 15, h: 15 });
  const locked = { x: 1050, y: 150, w: 15, h: 15, locked: true };
  await board.show({ items: [...Array.from({ length: 800 }, (_, i) => item(`i${i}`, at(i))), item('still', locked)] });
  const seen = (id: string): Promise<number[]> =>
    page.locator(`[data-id=${id}]`).evaluate((element) => {
      const { x, y } = element.getBoundingClientRect();
      return [Math.round(x), Math.round(y)];
    });
  const [first, last, still] = [await seen('i0'), await seen('i799'), await seen('still')];
  const expectAt = async (by: number): Promise<void> => {
    await board.frame();
    // The locked item lies in that same layer, so it stays put only if it is shifted back by as
    // much.
    expect([await seen('i0'), await seen('i799'), await seen('still')]).toEqual([
      first.map((place) => place + by),
      last.map((place) => place + by),
      still,
    ]);
  };
  // Not at the edge, where the selection has its handles.
  const [x, y] = (await seen('i420')).map((place) => place + 7) as [number, number];
  await page.keyboard.press('Control+a');
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 20, y + 20);
  await page.mouse.move(x + 40, y + 40);
  // The button is still down, so this sees the items on their way.
  await expectAt(40);
  await page.keyboard.press('Escape');
  await expectAt(0);
  await page.keyboard.press('Control+a');
  await board.drag('i420', 40, 40);
  await expectAt(40);
  await page.keyboard.press('Control+z');
  await expectAt(0);
  await page.keyboard.press('Control+Shift+z');
  await expectAt(40);
});
