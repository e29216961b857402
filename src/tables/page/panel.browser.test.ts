import { expect, test } from 'vitest';
import { openTables } from '../../../tests/tables.ts';
import { tableOf } from '../example.ts';

declare const boardScene: typeof import('../../canvas/page/board/scene.ts');
declare const boardSelection: typeof import('../../canvas/page/board/selection.ts');
declare const notation: typeof import('../../model/notation.ts');

const tables = await openTables({ boardSelection: '../src/canvas/page/board/selection.ts' });
const { page, board } = tables;
const shots = tableOf('Shots', { Name: 'text', Takes: 'number' }, ['Stair', 8], ['Bowl', 17]);

test('what is typed into a cell is stored with the board, and can be taken back', async () => {
  await tables.show(shots);
  await tables.write('r1', 'Takes', '9');
  expect(await tables.rows()).toEqual([
    { Name: 'Stair', Takes: 9 },
    { Name: 'Bowl', Takes: 17 },
  ]);
  await page.keyboard.press('Control+z');
  await expect.poll(async () => (await tables.rows())[0]!['Takes']).toBe(8);
  expect(await tables.cell('r1', 'Takes').textContent()).toBe('8');
  expect(board.faults).toEqual([]);
});

test('keys in the panel never change the board behind it', async () => {
  await tables.show(shots);
  await page.evaluate(() => {
    boardScene.scene.items.push(notation.scene('a300,300').items[0]!);
    boardSelection.setSelection(['a']);
  });
  await page.click('[aria-label="Redo table change"]', { force: true });
  for (const key of ['Delete', 'Backspace', 'Control+d', 'a']) await page.keyboard.press(key);
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await page.keyboard.press('Delete');
  expect(await board.text()).toBe('a300,300');
});
