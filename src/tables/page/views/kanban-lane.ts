// A lane of the kanban board: its heading, its cards, and the place to add one.

import { isolated } from '../../../model/isolated.ts';
import { button, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { run } from '../../../page/results.ts';
import { holds } from '../../field-types.ts';
import type { Column } from '../../table.ts';
import { type Lane, moveLane, removeLane, renameLane } from '../../views/lanes.ts';
import { optionColor } from '../cells/choices.ts';
import { openForm } from '../chrome/form.ts';
import { startMove, type Target } from '../grid/moving.ts';
import { isLocked, mutate } from '../state/tables.ts';
import { askName } from './ask-name.ts';
import { createRow } from './new-record.ts';

/**
 * `name` is empty until the first `draw`. The board reads it for the caption while a card is
 * dragged.
 */
export type KanbanLane = {
  readonly element: HTMLElement;
  readonly cards: HTMLElement;
  readonly name: string;
  draw(lane: Lane, column: Column, count: number): void;
};

/**
 * The value is fixed for the life of the lane, while name, colour and count come with each `draw`.
 * The field is passed as a function because another column may have been chosen by the time a
 * button is pressed; the buttons rely on there being one.
 */
export function makeLane(value: string, field: () => Column | undefined): KanbanLane {
  const swatch = make('i', { className: 'swatch' });
  const name = make('span', { className: 'one-line', dir: 'auto' });
  const count = make('small');
  const rename = button([swatch, name, count], () =>
    askName({
      ...{ title: 'Rename column', confirm: 'Rename', value },
      save: (typed) => mutate((copy) => renameLane(copy, field()!.id, value, typed)),
    }),
  );
  rename.className = 'project-lane-name';
  const more = signButton('more', `Kanban column actions: ${value}`, () => askToRemove(value, field()!.id), {
    className: 'small',
  });
  const cards = make('div', { className: 'project-cards' });
  // The new record starts with this lane's value in the lane field, so it appears in this lane.
  const add = button([icon('plus'), 'Add card'], () => createRow({ [field()!.id]: value }), {
    className: 'project-add-card',
  });
  const element = make('section', { className: 'project-lane' }, make('header', {}, rename, more), cards, add);
  // Both kinds of dragging find the lane under the pointer by this value. It is empty for the lane
  // of records without a value.
  element.dataset['lane'] = value;
  // The heading serves two ends: a press renames, a drag moves the lane. Where renaming is
  // disabled, dragging is too.
  rename.addEventListener('pointerdown', (event) => {
    if (event.button === 0 && !rename.disabled) dragLane(event, value, () => field()!.id);
  });
  const lane = {
    ...{ element, cards, name: '' },
    // Changes the same object that `makeLane` returned, so whoever holds the lane sees the new
    // name without asking again.
    draw({ name: text }: Lane, column: Column, many: number): void {
      lane.name = element.ariaLabel = text;
      // Only the lanes of a choice field stand for options that can be renamed, moved or deleted.
      // Lanes of other fields, and the one without a value, can merely take cards.
      const isOption = holds(column.type) === 'choice' && value !== '';
      const color = isOption ? optionColor(column, value) : undefined;
      swatch.hidden = !color;
      // An old colour may stay set on the swatch; that does not show, because the swatch is hidden
      // when there is none.
      if (color) swatch.style.setProperty('--c', color);
      name.textContent = text;
      count.textContent = `· ${many}`;
      rename.ariaLabel = `Rename lane ${isolated(text)}`;
      rename.disabled = !isOption || isLocked();
      element.classList.toggle('without-value', value === '');
      more.hidden = !isOption;
      more.disabled = add.disabled = isLocked();
    },
  };
  return lane;
}

/**
 * The lock is read at opening for the look of the button. Deleting goes by the option's value and
 * keeps the records.
 */
const askToRemove = (value: string, fieldId: string): unknown =>
  openForm(
    {
      ...{ title: `Column: ${value}`, confirm: 'Delete column', look: { className: 'danger', disabled: isLocked() } },
      save: () => mutate((copy) => removeLane(copy, fieldId, value)),
    },
    make('p', {}, 'Cards in this column move to No value.'),
  );

/**
 * `before` is the value of the lane in front of which the dragged one goes; if it is missing, the
 * drop does nothing.
 */
type Landing = Target & { readonly before?: string };

/**
 * The field id is asked for at the drop and not at the start of the drag, so the change goes to
 * the field that is current then.
 */
function dragLane(event: PointerEvent, value: string, fieldId: () => string): void {
  startMove<Landing>(event, {
    scrolls: () => false,
    find({ x, y }) {
      const target = document.elementFromPoint(x, y)?.closest<HTMLElement>('.project-lane');
      const before = target?.dataset['lane'];
      // `!before` covers a place outside the lanes and also the lane without a value, whose value
      // is empty. Neither of them, nor the dragged lane itself, gives a place to insert.
      if (!target || !before || before === value) return { caption: 'Drag to another column' };
      const { left, top, height } = target.getBoundingClientRect();
      // The mark stands just left of the lane under the pointer: for a lane starting at 300 it
      // runs from 295 to 297.
      return { caption: `Insert before ${before}`, before, line: { left: left - 5, top, height, width: 2 } };
    },
    drop: run(({ before }) => before && mutate((copy) => moveLane(copy, fieldId(), value, before))),
  });
}
