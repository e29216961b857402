// Whose records the calendar shows.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { ticked } from '../../../page/inputs.ts';
import { holds } from '../../field-types.ts';
import type { Block } from '../chrome/block.ts';
import { state, table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { openPopover } from './popover.ts';

/**
 * Gives the button that limits the schedule to the records of some members. Ticks stay in the
 * popover until they are applied; then the members' IDs go into the view as `assignees`, where an
 * empty list means everyone. Drawing reads them back from the view: with two members chosen, the
 * button says "Assignee · 2" and looks active.
 */
export function assigneeFilter(): Block {
  const element = button('Assignee', ask, { className: 'outlined' });
  return {
    element,
    draw() {
      const many = view.assignees?.length;
      // Without a field that holds persons there is nothing to filter by.
      element.hidden = !table().columns.some(({ type }) => holds(type) === 'person');
      element.textContent = many ? `Assignee · ${many}` : 'Assignee';
      element.classList.toggle('active', !!many);
    },
  };
}

function ask(beside: HTMLElement): void {
  const { members = [] } = state!;
  const boxes = members.map(({ id, name }) => {
    const box = make('input', { type: 'checkbox', checked: !!view.assignees?.includes(id) });
    return { id, name, box };
  });
  const choose = (assignees: string[]): void => {
    close();
    updateView({ assignees });
  };
  // The IDs come in the order of the members, not of the ticking. As only present members have a
  // box, applying also drops IDs of people who are no longer among them.
  const apply = (): void => choose(boxes.flatMap(({ id, box }) => (box.checked ? [id] : [])));
  const close = openPopover('Filter schedule by assignee', beside, [
    make('div', { className: 'project-ticks' }, ...boxes.map(({ name, box }) => ticked(name, box))),
    make(
      'footer',
      {},
      button('Everyone', () => choose([])),
      make('span', { className: 'gap' }),
      button('Cancel', () => close()),
      button('Apply', apply, { className: 'primary' }),
    ),
  ]);
}
