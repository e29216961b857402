// The lines between records: the header of a section or a group, and the place to add a record to a section.

import { isolated } from '../../../model/isolated.ts';
import { button } from '../../../page/dialog.ts';
import { make, update } from '../../../page/elements.ts';
import { icon, iconButton } from '../../../page/icons.ts';
import { renameField } from '../../../page/rename-field.ts';
import { run } from '../../../page/results.ts';
import { fullTable, rowLimit } from '../../table.ts';
import type { GridLine } from '../../views/grid-lines.ts';
import { drawSectionImages } from '../record/section-images.ts';
import { dragSection } from '../sections/drag-section.ts';
import { openSection } from '../sections/section-dialogs.ts';
import { addTableRow } from '../state/add-record.ts';
import { mutateSection } from '../state/mutate-part.ts';
import { isLocked, table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { drawRails } from './record-line.ts';

/**
 * Builds and redraws the grid lines that belong to no record: group headers and the places to add
 * a row. A make function builds the elements and ties their handlers to a key; the matching draw
 * function then fills in what can change, such as names, counts, locks and rails. Folding, adding
 * and renaming go through the shared view and table state, which the draw functions read again. A
 * line has to come from makeLine, because drawing counts on finding its entry here.
 */
const railsDrawn = new WeakMap<HTMLElement, { rails?: string }>();

/** Cells that belong to no record stretch over the whole line. */
function makeLine(className: string, ...content: Node[]): HTMLElement {
  const cell = make('td', { role: 'gridcell' }, ...content);
  const line = make('tr', { className, role: 'row' }, cell);
  // No rails are drawn yet. The draw functions hand this same object to drawRails, so it has to
  // exist before the first drawing.
  railsDrawn.set(line, {});
  return line;
}

export function makeGroupLine(key: string): HTMLElement {
  const swatch = make('i', { className: 'swatch' });
  const name = make('b', { dir: 'auto' });
  const count = make('small');
  const toggle = make('button', { type: 'button', className: 'project-group-toggle' }, icon('chevron'), swatch);
  toggle.append(name, count);
  toggle.addEventListener('click', ({ target }) => {
    // Only a click on the name itself renames. The chevron, the count and a press of Enter, whose
    // target is the button, fold the group, and so does the name while the table is locked.
    if (target === name && view.sections && !isLocked()) {
      renameSection(toggle, key);
      return;
    }
    // Makes a new list instead of changing the view's own: with a and b folded, a click on a
    // leaves b, and another gives b, a.
    const { collapsed = [] } = view;
    updateView({
      collapsed: collapsed.includes(key) ? collapsed.filter((other) => other !== key) : [...collapsed, key],
    });
  });
  const add = addButton(key);
  add.classList.add('icon-button', 'tiny', 'project-section-add');
  // Only the sign is left of the button's label, so drawGroupLine names it by ariaLabel.
  add.replaceChildren(icon('plus'));
  const more = iconButton(make('button', { type: 'button' }), 'more', 'Section actions')!;
  more.classList.add('tiny', 'project-section-add');
  more.addEventListener('click', () => openSection(key));
  // The order counts: drawGroupLine takes the first button of the shared class as the one that
  // adds and the second as the menu.
  const line = makeLine('project-section-row', toggle, add, more);
  line.dataset['groupKey'] = key;
  line.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    if (view.sections) openSection(key);
  });
  line.addEventListener('pointerdown', (event) => {
    // The toggle is no icon button, so a section can be dragged by its name too, but not by its
    // small buttons or while its name is typed.
    const isHeld = view.sections && key !== 'unsectioned' && !(event.target as Element).closest('.icon-button, input');
    if (isHeld) dragSection(event, key, line.closest('.project-grid-wrap')!);
  });
  return line;
}

function renameSection(place: HTMLElement, id: string): void {
  const name = table().sections?.find((section) => section.id === id)?.name;
  // Compared with undefined, so that a section with an empty name can still be renamed.
  if (name === undefined) return;
  const store = (typed: string) => mutateSection(id, (section) => void (section.name = typed));
  renameField(place, name, { label: 'Section name', limit: 80, confirm: (typed) => void run(store)(typed) });
}

export function drawGroupLine(element: HTMLElement, line: GridLine & { kind: 'group' }): void {
  const { group, isCollapsed, rails } = line;
  const cell = element.firstElementChild as HTMLElement;
  const toggle = cell.querySelector<HTMLButtonElement>('.project-group-toggle')!;
  const [add, more] = cell.querySelectorAll<HTMLButtonElement>('.project-section-add');
  // querySelectorAll answers in the order of the page, not of the selector; these names fit
  // because makeGroupLine puts swatch, name and count in that order.
  const [swatch, name, count] = toggle.querySelectorAll<HTMLElement>('.swatch, b, small');
  // There are three cases: a real section, the records without one in a view by sections, and a
  // plain group. Only the first has a swatch, buttons and images.
  const isSection = !!view.sections && group.key !== 'unsectioned';
  element.classList.toggle('project-unsectioned', !!view.sections && !isSection);
  if (isSection) element.dataset['section'] = group.key;
  toggle.ariaExpanded = String(!isCollapsed);
  // While its name is being typed, the field stands in its place.
  if (!cell.querySelector('.rename-field')) toggle.hidden = !!view.sections && !isSection;
  swatch!.hidden = !isSection;
  swatch!.style.setProperty('--c', group.color ?? 'var(--vq-color-field)');
  // Set even without a description, so that an earlier one doesn't stay.
  element.title = table().sections?.find(({ id }) => id === group.key)?.description ?? '';
  name!.textContent = group.name;
  count!.textContent = String(group.rows.length);
  add!.hidden = more!.hidden = !isSection;
  add!.ariaLabel = `Add row to ${isolated(group.name)}`;
  more!.ariaLabel = `Section actions: ${isolated(group.name)}`;
  allowToAdd(add!);
  if (isSection) drawSectionImages(element, name!, group.key);
  drawRails(railsDrawn.get(element)!, cell, rails);
}

export const makeAddLine = (sectionId: string): HTMLElement => {
  const line = makeLine(sectionId ? 'project-section-add-row' : 'project-add-row', addButton(sectionId));
  if (sectionId) line.dataset['sectionFooter'] = sectionId;
  return line;
};

export function drawAddLine(element: HTMLElement, { rails, sectionId }: GridLine & { kind: 'add' }): void {
  const cell = element.firstElementChild as HTMLElement;
  const button = cell.querySelector('button')!;
  const section = sectionId && table().sections?.find(({ id }) => id === sectionId)?.name;
  // Only a table without any records, on a line without a named section, says "Add record".
  const label = table().rows.length || section ? 'Add row' : 'Add record';
  // Changes the last child alone, since setting the text of the whole button would remove the
  // icon.
  update(button.lastChild!, { textContent: label });
  button.ariaLabel = section ? `Add row beneath ${isolated(section)}` : label;
  allowToAdd(button);
  drawRails(railsDrawn.get(element)!, cell, rails);
}

function allowToAdd(button: HTMLButtonElement): void {
  // Counts all records of the table, also those that a filter hides. Only this case gets a title;
  // a locked table just disables the button.
  const isFull = table().rows.length >= rowLimit;
  button.disabled = isFull || isLocked();
  button.title = isFull ? fullTable : '';
}

const addButton = (sectionId: string): HTMLButtonElement =>
  button([icon('plus'), 'Add row'], () => addTableRow(sectionId), { className: 'project-add' });
