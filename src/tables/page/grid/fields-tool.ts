// Which fields the grid shows. The first one always is.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { ticked } from '../../../page/inputs.ts';
import type { Block } from '../chrome/block.ts';
import { toolButton } from '../chrome/tool-button.ts';
import { table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { openPopover } from '../views/popover.ts';

/**
 * The count on the button is that of hidden fields, not of shown ones. Each box changes the view
 * at once, so Done merely closes the popover.
 */
export const fieldsTool = (): Block =>
  toolButton({
    ...{ label: 'Fields', icon: 'columns' },
    count: () => view.hidden.length,
    press(beside) {
      const boxes = table().columns.map(({ id, name }, at) => {
        const box = make('input', { type: 'checkbox', checked: !view.hidden.includes(id), disabled: at === 0 });
        box.addEventListener('change', () => {
          // The hidden fields are read when a box changes, not when the popover opens, so several
          // changes add up: with A hidden, clearing B gives A and B. Taking the id out first keeps
          // it from standing there twice.
          const others = view.hidden.filter((other) => other !== id);
          updateView({ hidden: box.checked ? others : [...others, id] });
        });
        return ticked(name, box);
      });
      const close = openPopover('Visible columns', beside, [
        make('div', { className: 'project-ticks' }, ...boxes),
        make(
          'footer',
          {},
          button('Done', () => close(), { className: 'primary' }),
        ),
      ]);
    },
  });
