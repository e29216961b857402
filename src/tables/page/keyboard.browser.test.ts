import { expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import { item } from '../../../tests/small-scene.ts';
import { openTables } from '../../../tests/tables.ts';
import { walk } from '../../../tests/walk.ts';

declare const selection: typeof import('../../canvas/page/board/selection.ts');
declare const boardEdits: typeof import('../../canvas/page/board/edits.ts');
declare const boardScene: typeof import('../../canvas/page/board/scene.ts');

const view = await openTables({ selection: '../src/canvas/page/board/selection.ts' });
const { page, board } = view;

const shots = tableOf(
  'Shots',
  {
    Name: 'text',
    Takes: 'number',
    State: { type: 'choice', options: ['Open', 'Done'] },
    Due: 'date',
    Done: 'checkbox',
  },
  ['Stair', 8],
  ['Bowl', 17],
);

test('whatever was pressed in the tables, the next word is written there or nowhere', {
  timeout: 900_000,
}, async () => {
  const faults = await walk({
    ...{ page, within: '.project-table-panel, dialog, [popover]', leaveOut: /^(Export|Import|Open day|Add row on)/ },
    without: '.field-types :nth-child(n + 3)',
    async reset() {
      await page.evaluate(() => {
        for (const dialog of document.querySelectorAll('dialog')) dialog.close('cancel');
        for (const open of document.querySelectorAll<HTMLElement>(':popover-open')) open.hidePopover();
      });
      await view.show(shots);
      await page.evaluate(
        (picture) => {
          boardEdits.edit(() => boardScene.scene.items.push(picture));
          selection.setSelection([picture.id]);
        },
        item('a', { x: 300, y: 300 }),
      );
    },
    watched: async () => `${await board.text()} ${await page.getAttribute('body', 'data-tool')}`,
  });
  expect(faults).toEqual([]);
});
