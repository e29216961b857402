// How records are grouped and in which order they stand: two tools with their popovers, and the height of rows.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { type Choice, choicesOf, labelled, selectOf } from '../../../page/inputs.ts';
import { groupableTypes } from '../../field-types.ts';
import { sectionLimit } from '../../table.ts';
import type { ViewOptions } from '../../views/view-config.ts';
import type { Block } from '../chrome/block.ts';
import { toolButton } from '../chrome/tool-button.ts';
import { askForSection } from '../sections/move-records.ts';
import { askNewSection } from '../sections/section-dialogs.ts';
import { isLocked, table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { openPopover } from './popover.ts';
import { removeFromSection, selectedRecords } from './selection-tools.ts';
import { listSetting } from './settings.ts';

/**
 * Grouping by a field and showing sections replace each other: each button in the footer writes
 * both settings together. The count is therefore 1 for either of them, never 2.
 */
export const groupTool = (): Block =>
  toolButton({
    ...{ label: 'Group', icon: 'group' },
    count: () => (view.groupBy || view.sections ? 1 : 0),
    press(beside) {
      const field = selectOf(
        choicesOf(
          table().columns.filter(({ type }) => groupableTypes.has(type)),
          'None',
        ),
        view.groupBy,
      );
      // Makes the handler for a button: `by('')` turns both off, and `by('', true)` shows
      // sections. The list of collapsed groups is emptied along with it, as it was made for the
      // grouping before. "Apply grouping" calls it inside another function so that the field is
      // read at the press and not at opening.
      const by =
        (groupBy: string, sections = false) =>
        () => {
          close();
          updateView({ groupBy, sections, collapsed: [] });
        };
      // Closes the popover before the work starts, so a dialog that the work opens does not stand
      // beside it.
      const section = (label: string, work: () => unknown, disabled: boolean): HTMLElement =>
        button(
          label,
          () => {
            close();
            return work();
          },
          { disabled, className: 'small' },
        );
      // Judged once at opening, whereas the records to move are read again at the press.
      const isStill = isLocked() || !selectedRecords().length;
      const close = openPopover('Group rows', beside, [
        labelled('Group by', field),
        make(
          'div',
          { className: 'project-action-row' },
          section('New section', askNewSection, isLocked() || (table().sections?.length ?? 0) >= sectionLimit),
          section('Move selected to section', () => askForSection(selectedRecords()), isStill),
          section('Remove from section', removeFromSection, isStill),
        ),
        make(
          'footer',
          {},
          button('No grouping', by('')),
          button('Show sections', by('', true)),
          button('Apply grouping', () => by(field.value)(), { className: 'primary' }),
        ),
      ]);
    },
  });

/**
 * Field and direction are saved together by "Apply"; changing either list alone does nothing to
 * the view.
 */
export const sortTool = (): Block =>
  toolButton({
    ...{ label: 'Sort', icon: 'sort' },
    count: () => (view.sortColumn ? 1 : 0),
    press(beside) {
      const field = selectOf(choicesOf(table().columns, 'None'), view.sortColumn);
      const directions: Choice[] = [
        ['1', 'Ascending'],
        ['-1', 'Descending'],
      ];
      // A view without a direction counts as ascending: the missing value becomes 1 and then "1",
      // which is the id in the list.
      const direction = selectOf(directions, String(view.sortDirection ?? 1));
      const apply = button(
        'Apply',
        () => {
          close();
          // A list gives text, but the view keeps a number, so "-1" becomes -1 and the other
          // choice 1.
          updateView({ sortColumn: field.value, sortDirection: direction.value === '-1' ? -1 : 1 });
        },
        { className: 'primary' },
      );
      const close = openPopover('Sort rows', beside, [
        labelled('Sort field', field),
        labelled('Direction', direction),
        make('footer', {}, apply),
      ]);
    },
  });

/**
 * The ids on the left are what the view stores, so changing one would leave saved views with a
 * height that is not listed.
 */
const heights: readonly Choice[] = [
  ['short', 'Short'],
  ['medium', 'Medium'],
  ['tall', 'Tall'],
  ['extra', 'Extra tall'],
];

/** Only the grid has rows. */
export function rowHeight(): Block {
  // A view without a height shows "Medium". The cast holds as long as the ids in `heights` are
  // those that the view's type allows, because the list offers no others.
  const list = listSetting({
    ...{ label: 'Row height', choices: () => heights, value: () => view.rowHeight ?? 'medium' },
    store: (rowHeight) => updateView({ rowHeight: rowHeight as NonNullable<ViewOptions['rowHeight']> }),
  });
  return {
    element: list.element,
    // The list is brought up to date even while hidden, so it is right when the user comes back to
    // the grid.
    draw() {
      list.element.hidden = view.view !== 'table';
      list.draw();
    },
  };
}
