/*
 * Measures in a real browser what zooming does to handles, group names, counts and the rename
 * field. Each test lays out its own board from a short line of text, moves the camera inside the
 * page and waits for a frame before it measures. All share one page, so a test can't count on the
 * board or zoom that it finds.
 */
import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';

/**
 * Only a type: the value is a global of the page. Functions given to evaluate run there without
 * the local variables of the test, so z is handed over as an argument.
 */
declare const boardCamera: typeof import('../board/camera.ts');

const board = await openBoard();

test('handles keep their size on the screen, and nothing else on the board is told the zoom', async () => {
  await board.show('a0 b2000');
  await board.click('a');
  const widths: number[] = [];
  for (const z of [1, 0.25, 3]) {
    await board.page.evaluate((z) => boardCamera.moveCamera({ x: 0, y: 0, z }), z);
    await board.frame();
    // At zoom 0.25, a scale handed down from the world would read 4 on b; at zoom 1 it is 1 either
    // way.
    const [width, other] = await board.page.evaluate(() => [
      document.querySelector('.resize-handle')!.getBoundingClientRect().width,
      getComputedStyle(document.querySelector('[data-id="b"]')!).getPropertyValue('--shared-badge-scale'),
    ]);
    widths.push(Math.round(width as number));
    // Handed down to every element, it would make zooming a large board unbearably slow.
    expect(other).toBe('1');
  }
  expect(widths).toEqual([8, 8, 8]);
});

test('from afar, a group within another leaves the place to the name of that one, unless it lies apart', async () => {
  await board.show('#out #in@out #apart@out a0@in b0,900@apart');
  const shown = async (z: number) => {
    await board.page.evaluate((z) => boardCamera.moveCamera({ x: 100, y: 100, z }), z);
    await board.frame();
    return board.page.evaluate(() =>
      ['out', 'in', 'apart'].filter((id) => document.querySelector(`[data-group="${id}"] > header`)!.clientHeight),
    );
  };
  expect(await shown(1)).toEqual(['out', 'in', 'apart']);
  // The 900 between the items is 180 pixels on the screen at this zoom.
  expect(await shown(0.2)).toEqual(['out', 'apart']);
  // What was beside it has gone up.
  await board.show('#out #in@out #apart@out a0,-900@in b0@apart');
  expect(await shown(0.2)).toEqual(['out', 'apart']);
});

test('from afar, the count beside the name of a group leaves the place to the names of groups within', async () => {
  await board.show('#out #in@out #beside@out a0@in b1200@beside');
  const width = async (z: number) => {
    await board.page.evaluate((z) => boardCamera.moveCamera({ x: 100, y: 100, z }), z);
    await board.frame();
    return board.page.$eval('[data-group="out"] .group-count', (count) => count.getBoundingClientRect().width);
  };
  expect(await width(1)).toBeGreaterThan(50);
  expect(await width(0.2)).toBe(0);
  // The groups lie one below the other now.
  await board.show('#out #in@out #beside@out a0@in b0,600@beside c1200,600@out');
  // c keeps the outer group wide, so it is the move of the inner group to below that frees the
  // row.
  expect(await width(0.2)).toBeGreaterThan(50);
});

test('from afar, the field for the name of a group has room for it', async () => {
  await board.show('#a #b@a a0@a b300@b');
  await board.page.evaluate(() => boardCamera.moveCamera({ x: 200, y: 200, z: 0.5 }));
  await board.frame();
  await board.page.click('[data-group="a"] .group-label');
  await board.page.keyboard.type('Doors and stairs');
  // Text that doesn't fit makes scrollWidth exceed clientWidth.
  const cut = await board.page.$eval('.rename-field', (field) => field.scrollWidth - field.clientWidth);
  expect(cut).toBe(0);
  await board.page.keyboard.press('Escape');
});
