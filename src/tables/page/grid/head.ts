// The header of the grid: the fields' names, which can be dragged to another place, their widths and their menus.

import { isolated } from '../../../model/isolated.ts';
import { button, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { type Beside, placeBeside } from '../../../page/floating.ts';
import { whileHeld } from '../../../page/held.ts';
import { icon } from '../../../page/icons.ts';
import { openMenu } from '../../../page/menu.ts';
import { run } from '../../../page/results.ts';
import { type Column, columnLimit } from '../../table.ts';
import { fieldEntries } from '../fields/column-entries.ts';
import { addField, editField } from '../fields/field-editor.ts';
import { shown } from '../state/records.ts';
import { selectedRows, selectRows } from '../state/selection.ts';
import { isLocked, mutate, table } from '../state/tables.ts';
import { setWidth, view } from '../state/view.ts';
import { type ColumnPlace, endWidth, fitColumn, gridWidth, gutter, withinWidths } from './columns.ts';
import { startMove, type Target } from './moving.ts';

/**
 * Draws the header row and turns what is done on it into changes of the table or the view. The
 * cells at both ends are built once; those of the fields are laid out at each changed drawing from
 * the places handed in, and kept while their column and the lock are the same. Widths go to the
 * view by setWidth, while a dragged title goes through startMove to mutate. The grid also counts
 * in this height when it scrolls a record clear of the header.
 */
export const headHeight = 32;

export function gridHead(): { readonly element: HTMLElement; draw(places: readonly ColumnPlace[]): void } {
  const all = make('input', { type: 'checkbox', ariaLabel: 'Select all rows' });
  // Takes the records shown, so those that a filter hides are not selected by it.
  all.addEventListener('change', () => selectRows(all.checked ? shown().rows.map(({ id }) => id) : []));
  const side = make('th', { className: 'project-gutter' }, all);
  side.style.width = `${gutter}px`;
  const add = signButton('plus', 'Add column', addField);
  const addLabel = make('span', {}, 'Add column');
  add.append(addLabel);
  const end = make('th', { className: 'project-new-column' }, add);
  const element = make('tr', { className: 'project-grid-head muted', role: 'row' }, side, end);
  // What the last drawing was made from. The lock and blank flags start undefined, so the first
  // drawing is never skipped.
  let drawn: readonly ColumnPlace[] = [];
  let wasLocked: boolean | undefined;
  let wasBlank: boolean | undefined;

  return {
    element,
    draw(places) {
      const { rows } = shown();
      const many = rows.reduce((sum, { id }) => sum + Number(selectedRows.has(id)), 0);
      // Counts only selected records that are shown: 2 of 5 gives the half-ticked state, 5 of 5
      // the tick. Without the test for more than 0, an empty grid would be ticked, as 0 equals 0.
      all.checked = many > 0 && many === rows.length;
      all.indeterminate = many > 0 && many < rows.length;
      const isBlank = !table().rows.length;
      // The tick is set before this, since the selection can change while the places don't. Places
      // are compared by identity, so a changed width or order is seen only if it comes in a new
      // array.
      if (places === drawn && wasLocked === isLocked() && wasBlank === isBlank) return;
      wasLocked = isLocked();
      wasBlank = isBlank;
      drawn = places;
      addLabel.hidden = !isBlank;
      add.classList.toggle('project-add', isBlank);
      add.classList.toggle('icon-button', !isBlank);
      add.disabled = wasLocked || table().columns.length >= columnLimit;
      // The grid's width includes this last cell, so its left edge is found from the right: 900 in
      // all with 100 for the cell puts it at 800.
      end.style.left = `${gridWidth(places) - endWidth()}px`;
      end.style.width = `${endWidth()}px`;
      const known = new Map(
        [...element.querySelectorAll<HTMLElement>(':scope > [data-column]')].map((cell) => [
          `${cell.dataset['column']}`,
          cell,
        ]),
      );
      // A cell's handlers keep the column they were made with. So another object for the same id
      // needs a new cell, and so does a change of the lock, which decides whether the title is
      // disabled.
      const cells = places.map((place) => {
        const old = known.get(place.column.id);
        const cell =
          old && headOf.get(old) === place.column && !!old.dataset['still'] === wasLocked
            ? old
            : headCell(place.column);
        const { style } = cell;
        style.left = `${place.left}px`;
        style.width = `${place.width}px`;
        // A field whose width was set keeps it. Otherwise the lone field gets a width in CSS, and
        // the end cell must follow by the same formula: 325.72 pixels where the full width is
        // 1000, and never under 230.
        if (isBlank && table().columns.length === 1 && !(place.column.id in view.widths)) {
          style.width = alone;
          end.style.left = `calc(${gutter}px + ${alone})`;
        }
        cell.classList.toggle('project-frozen', place.isFrozen);
        return cell;
      });
      // An edge that is being dragged would lose the pointer.
      const row = [side, ...cells, end];
      // While a width is dragged the same cells come back in the same order, so only their styles
      // change and the row isn't touched.
      if (row.length !== element.children.length || row.some((cell, at) => cell !== element.children[at]))
        element.replaceChildren(...row);
    },
  };
}

/** The width of the only field of a table without records: a third of the grid. */
const alone = 'max(230px, 34% - 14.28px)';

/**
 * By header cell, the very column object it was made for; draw compares it to decide whether the
 * cell can stay.
 */
const headOf = new WeakMap<HTMLElement, Column>();

function headCell(column: Column): HTMLElement {
  const title = button(column.name, () => editField(column), {
    ...{ className: 'project-column-title', dir: 'auto', disabled: isLocked() },
    title: column.description || `Edit ${isolated(column.name)}`,
  });
  const cell = make('th', { role: 'columnheader', ariaLabel: column.name }, title);
  cell.dataset['column'] = column.id;
  cell.dataset['type'] = column.type;
  // Marks a cell made while the table was locked, for draw to compare with the lock of now.
  if (isLocked()) cell.dataset['still'] = 'yes';
  headOf.set(cell, column);
  if (column.description) cell.append(descriptionMark(column));
  const open = (beside: Beside): void => {
    // The entries are made at each opening, not with the cell.
    const groups = fieldEntries.map((group) => group.map((entry) => entry(column)));
    openMenu(column.name, groups, beside, { isNamed: true });
  };
  const menu = signButton('chevron', `Column menu: ${isolated(column.name)}`, () => open(cell), { className: 'tiny' });
  cell.append(menu);
  cell.addEventListener('contextmenu', open);
  cell.append(grip(column, cell));
  cell.addEventListener('pointerdown', (event) => {
    // The menu button, the grip and the description mark are targets of their own, so pressing
    // them doesn't start a move.
    const isOnTitle = event.target === cell || event.target === title;
    if (event.button === 0 && isOnTitle && !isLocked()) moveColumn(event, column, cell);
  });
  return cell;
}

/** What changes the width. */
function grip(column: Column, cell: HTMLElement): HTMLElement {
  const element = make('span', {
    className: 'project-column-resize',
    title: 'Drag to resize; double-click to fit',
  });
  whileHeld(element, ({ clientX: start }) => {
    // Each move is reckoned from the width at the start: 180 wide and held at 400, a pointer at
    // 450 asks for 230, which withinWidths then limits.
    const width = cell.offsetWidth;
    return { move: ({ clientX }) => setWidth(column.id, withinWidths(width + clientX - start)) };
  });
  element.addEventListener('dblclick', () => fitColumn(column));
  return element;
}

/** The description shows while the pointer or the focus is on its mark. */
function descriptionMark({ name, description = '' }: Column): HTMLElement {
  const mark = make('button', { type: 'button', ariaLabel: `Field description: ${isolated(name)}` }, icon('alignleft'));
  mark.className = 'project-description';
  let tip: HTMLElement | undefined;
  const hide = (): void => {
    tip?.remove();
    tip = undefined;
  };
  const show = (): void => {
    // Pointer and focus can both ask for the tip; without this the first one would stay in the
    // page with nothing to remove it.
    hide();
    tip = make(
      'div',
      { className: 'project-description-tip on-picture', role: 'tooltip', popover: 'manual' },
      description,
    );
    // A popover must be in the document before it can be shown, and has a size to place it by only
    // once it is shown.
    document.body.append(tip);
    tip.showPopover();
    placeBeside(tip, mark, { gap: 5 });
  };
  mark.addEventListener('pointerenter', show);
  mark.addEventListener('focus', show);
  mark.addEventListener('pointerleave', hide);
  mark.addEventListener('blur', hide);
  return mark;
}

/** The first field stays the first. */
function moveColumn(event: PointerEvent, column: Column, cell: HTMLElement): void {
  const from = table().columns.findIndex(({ id }) => id === column.id);
  // Stops for the first field, at 0, and for one that is no longer in the table, at -1.
  if (from <= 0) return;
  event.preventDefault();
  const scrolls = cell.closest<HTMLElement>('.project-grid-wrap')!;
  startMove<Target & { to?: number }>(event, {
    scrolls,
    find({ x, y }) {
      const over = document.elementFromPoint(x, y)?.closest<HTMLElement>('.project-grid-head > [data-column]');
      const at = table().columns.findIndex(({ id }) => id === over?.dataset['column']);
      // Over the first field or outside the header there is no line and no `to`, so a drop there
      // changes nothing.
      if (!over || at <= 0) return { caption: column.name };
      const { left, right, top } = over.getBoundingClientRect();
      const isAfter = x > (left + right) / 2;
      // The slot is counted with the dragged field still in its place. With fields A B C D, B
      // dropped on the right half of D gives slot 4; taking B out moves the rest down by one, so
      // `to` is 3. Dropped on the left half of C, slot 2 becomes 1, where B already is.
      const slot = at + Number(isAfter);
      const line = { left: (isAfter ? right : left) - 1, top, width: 2, height: scrolls.clientHeight };
      return { caption: column.name, line, to: slot > from ? slot - 1 : slot };
    },
    drop: run(({ to }) => {
      // `to` is never 0, as the first field is no target; the first test only catches a drop
      // without a place.
      if (!to || to === from) return undefined;
      return mutate(({ columns }) => {
        // Looked up again, as the fields may have changed during the drag. The inner splice runs
        // first, so `to` counts in the list without the field.
        const now = columns.findIndex(({ id }) => id === column.id);
        if (now > 0) columns.splice(to, 0, ...columns.splice(now, 1));
      });
    }),
  });
}
