import { expect, test } from 'vitest';
import { openBoard } from '../../../../tests/board.ts';

declare const boardCamera: typeof import('../board/camera.ts');

const board = await openBoard();

test('handles keep their size on the screen, and nothing else on the board is told the zoom', async () => {
  await board.show('a0 b2000');
  await board.click('a');
  const widths: number[] = [];
  for (const z of [1, 0.25, 3]) {
    await board.page.evaluate((z) => boardCamera.moveCamera({ x: 0, y: 0, z }), z);
    await board.frame();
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
