// A record in the grid: its tick and handle, and a cell for each field that is in view. A cell is drawn again only if
// what it shows may have changed.

import { isolated } from '../../../model/isolated.ts';
import { signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { iconButton } from '../../../page/icons.ts';
import { openMenu } from '../../../page/menu.ts';
import { readonlyTypes, referenceTypes } from '../../field-types.ts';
import { type Column, type Row, stored } from '../../table.ts';
import { plainValue } from '../../values/values.ts';
import type { Rails } from '../../views/grid-lines.ts';
import { display } from '../cells/display.ts';
import { cellKind } from '../cells/kinds.ts';
import { refusedIn } from '../cells/refused.ts';
import { showRefused } from '../cells/text-editor.ts';
import { modeIcons, nameMode, openNameModes } from '../fields/name-builder.ts';
import { rowEntries } from '../record/entries.ts';
import { openRecordId } from '../state/open-record.ts';
import { type Shown, shown } from '../state/records.ts';
import { type Bounds, selectedRows, tickRow } from '../state/selection.ts';
import { isCellLocked, isLocked, state } from '../state/tables.ts';
import { view } from '../state/view.ts';
import { type ColumnPlace, gutter } from './columns.ts';

/** What all lines have in common while they are drawn. */
export type Drawing = {
  /** The fields in view. */
  readonly places: readonly ColumnPlace[];
  /**
   * First and last row and column of the selection, counted from 0 and both ends included;
   * undefined leaves every cell without selection marks.
   */
  readonly bounds: Bounds | undefined;
  readonly active: { readonly y: number; readonly x: number } | undefined;
  readonly shown: Shown;
  /**
   * Counts on the same scale as `left` and `right` of the bounds and `x` of the active cell, since
   * `mark` compares them directly.
   */
  columnAt(column: Column): number;
};

/**
 * What a cell looked like after its last drawing. The functions below compare against it and leave
 * the document alone where nothing differs.
 */
type DrawnCell = {
  readonly element: HTMLElement;
  /** Where the value is written: in names there are buttons beside it. */
  readonly content: HTMLElement;
  place?: ColumnPlace;
  /** What the cell was drawn from. */
  shown?: Shown;
  row?: Row;
  column?: Column;
  isLocked?: boolean;
  /**
   * Set only for names and for fields that read other records; for the rest it stays undefined,
   * and the identity of `row` decides.
   */
  text?: string;
  marks?: string;
  label?: string;
};

/**
 * Kept for as long as the line's element lives. `cells` goes by field id and may hold cells that
 * have left the view.
 */
type DrawnLine = {
  readonly cells: Map<string, DrawnCell>;
  readonly tick: HTMLInputElement;
  readonly grip: HTMLElement;
  rails?: string;
  row?: Row;
};

const nameModeLabel = 'Name cell: Text or Name builder';

/**
 * Weak, so that what is remembered of a line goes when its element does. Only `makeRecordLine`
 * adds to it, so `drawRecordLine` must be given an element from there.
 */
const lines = new WeakMap<HTMLElement, DrawnLine>();

const sortedHint = 'Clear sorting to reorder rows';
const movingHint = 'Drag to reorder or move sections · Alt+↑/↓ moves within this section';

/**
 * Builds only the gutter with its handle and tick; the cells come with the first `drawRecordLine`.
 */
export function makeRecordLine(row: Row): HTMLElement {
  const tick = make('input', { type: 'checkbox', tabIndex: -1 });
  // By the time of the click the browser has already switched the box, so `checked` is the new
  // state.
  tick.addEventListener('click', ({ shiftKey }) => tickRow(row.id, tick.checked, shiftKey));
  const grip = make('span', { className: 'project-row-grab', role: 'button', ariaLabel: 'Move row' });
  const side = make('th', { className: 'project-gutter' }, grip, tick);
  side.style.width = `${gutter}px`;
  // With Shift, the browser marks the text from there to the last press.
  side.addEventListener('mousedown', (event) => event.shiftKey && event.preventDefault());
  const line = make('tr', { className: 'project-record', role: 'row' }, side);
  line.dataset['row'] = row.id;
  lines.set(line, { cells: new Map(), tick, grip });
  return line;
}

/**
 * Brings a line up to date in place: first the states of the whole line, then cells that left the
 * view go, then the wanted ones are made, ordered and drawn.
 */
export function drawRecordLine(element: HTMLElement, row: Row, rails: Rails, drawing: Drawing): void {
  const line = lines.get(element)!;
  const isSelected = selectedRows.has(row.id);
  if (line.tick.checked !== isSelected) line.tick.checked = isSelected;
  element.classList.toggle('project-whole-row-selected', isSelected);
  element.classList.toggle('project-record-open', row.id === openRecordId);
  const isStill = isLocked();
  // A locked table takes the handle out of the tab order.
  if (line.grip.tabIndex !== (isStill ? -1 : 0)) line.grip.tabIndex = isStill ? -1 : 0;
  const hint = view.sortColumn ? sortedHint : movingHint;
  if (line.grip.title !== hint) line.grip.title = hint;
  const y = drawing.shown.places.get(row.id);
  element.classList.toggle('project-active-line', !!drawing.active && drawing.active.y === y);
  // Compared by identity: another object for the same record counts as a change, and only then is
  // the name read again.
  if (line.row !== row) {
    line.row = row;
    line.tick.ariaLabel = `Select row ${isolated(nameOf(row))}`;
  }

  const wanted = new Set(drawing.places.map(({ column }) => column.id));
  for (const [id, { element: cell }] of line.cells) {
    if (wanted.has(id)) continue;
    // Out of view, the keyboard may still be there. What was typed stays, whatever has become of its field.
    const isShown = drawing.shown.columns.some((column) => column.id === id);
    if (cell.matches(isShown ? ':focus-within, :has(.invalid)' : '.project-cell-editing, :has(.invalid)')) continue;
    // A cell that is skipped above stays in the map too, so it is found again, with its editor,
    // when its field comes back into view.
    line.cells.delete(id);
    cell.remove();
  }
  // Starts at the gutter, the line's first child; each cell is then expected directly after the
  // one before it.
  let before: Element = element.firstElementChild!;
  for (const place of drawing.places) {
    const { column } = place;
    let cell = line.cells.get(column.id);
    if (!cell) {
      cell = makeCell(row, column);
      line.cells.set(column.id, cell);
    }
    // Moving an element within the document takes the focus from it. So the focused cell stays
    // where it is, and the later ones line up behind it.
    if (before.nextElementSibling !== cell.element && !cell.element.matches(':focus-within'))
      before.after(cell.element);
    before = cell.element;
    placeCell(cell, place);
    drawCell(cell, row, column, drawing.shown);
    // Places count from 0, labels from 1: the record at place 0 is called row 1.
    if (y !== undefined) label(cell, column, y + 1);
    mark(cell, y, drawing.columnAt(column), drawing);
  }
  const name = line.cells.get(state!.table!.columns[0]!.id);
  if (name) drawRails(line, name.element, rails);
}

const nameOf = (row: Row): string => display(row, state!.table!.columns[0]!) || 'Untitled';

function makeCell(row: Row, column: Column): DrawnCell {
  const element = make('td', { tabIndex: -1, role: 'gridcell' });
  Object.assign(element.dataset, { row: row.id, col: column.id, type: column.type });
  // For all fields but the first, the cell is its own content. `drawCell` tells names by the two
  // being different.
  if (column.id !== state!.table!.columns[0]!.id) return { element, content: element };
  const content = make('span', { className: 'project-name', dir: 'auto' });
  element.classList.add('project-name-cell');
  element.append(content);
  const mode = signButton('text', nameModeLabel, () => openNameModes(row.id, mode, element), {
    ...{ tabIndex: -1, className: 'tiny project-name-mode' },
  });
  const more = signButton('more', 'Row actions', () => openRecordMenu(row.id, more), {
    ...{ tabIndex: -1, className: 'tiny project-row-actions' },
  });
  element.append(mode, more);
  return { element, content };
}

/**
 * Looks the record up by its id when the menu opens, since the button outlives the row object it
 * was made with. If the record is gone, nothing opens.
 */
export function openRecordMenu(id: string, beside: Parameters<typeof openMenu>[2]): void {
  const row = state!.table!.rows.find((row) => row.id === id);
  if (!row) return;
  const groups = rowEntries.map((group) => group.map((entry) => entry(row)));
  const place = shown().rows.findIndex((row) => row.id === id) + 1;
  openMenu(`Row ${place}`, groups, beside, { isNamed: true });
}

/** Says which field and which of the shown records it belongs to. */
function label(cell: DrawnCell, { name }: Column, place: number): void {
  const text = `${isolated(name)} row ${place}`;
  if (cell.label === text) return;
  cell.label = cell.element.ariaLabel = text;
  const more = cell.element.querySelector<HTMLElement>(':scope > .project-row-actions');
  if (more) more.title = more.ariaLabel = `Row ${place} actions`;
}

function placeCell(cell: DrawnCell, place: ColumnPlace): void {
  // By identity, so a changed width or offset must arrive as a new `ColumnPlace`; one altered in
  // place would go unnoticed.
  if (cell.place === place) return;
  const { style, classList } = cell.element;
  classList.toggle('project-frozen', place.isFrozen);
  style.left = `${place.left}px`;
  style.width = `${place.width}px`;
  cell.place = place;
}

/**
 * The text of these can change while their own row object stays the same, so `drawCell` has to
 * compare the text itself.
 */
const readsOthers = ({ type }: Column): boolean => readonlyTypes.has(type) || referenceTypes.has(type);

/**
 * Passes two checks before it draws: the same `Shown` and lock end it at once; otherwise row,
 * field, lock and text must all be unchanged.
 */
function drawCell(cell: DrawnCell, row: Row, column: Column, shown: Shown): void {
  const { element, content } = cell;
  const isNowLocked = isCellLocked(row, column);
  if (cell.shown === shown && cell.isLocked === isNowLocked) return;
  // What the cell could not take goes when it gets another value.
  if (element.matches('.project-cell-editing:not(:has(.project-cell-input:focus))')) refusedIn(row, column);
  // What is being typed stays, with what lies below it.
  if (element.matches('.project-cell-editing')) return;
  // Noted only after the return for open editors, so a cell passed over while editing is not taken
  // for up to date at the next drawing.
  cell.shown = shown;
  const isName = content !== element;
  const text = isName || readsOthers(column) ? display(row, column) : undefined;
  if (cell.row === row && cell.column === column && cell.isLocked === isNowLocked && cell.text === text) return;
  Object.assign(cell, { row, column, isLocked: isNowLocked, text });
  element.dataset['type'] = column.type;
  element.classList.toggle('project-cell-empty', !(text ?? plainValue(stored(row, column.id))));
  element.classList.toggle('project-cell-failed', !!text?.startsWith('#ERROR'));
  if (isName) {
    const mode = element.querySelector<HTMLButtonElement>(':scope > .project-name-mode')!;
    iconButton(mode, modeIcons[nameMode(row)], nameModeLabel);
    mode.disabled = isLocked();
  }
  const kind = isName ? undefined : cellKind(column.type);
  // For a name, `content` is the inner span, so setting its text leaves the buttons beside it.
  if (kind?.draw) kind.draw(content, { row, column, isLocked: isNowLocked });
  else content.textContent = text ?? display(row, column);
  // Its name says where it is.
  element.ariaDescription = text ?? display(row, column);
  showRefused(element, { row, column, isLocked: isNowLocked });
}

/**
 * Works out the classes as one string and swaps them if it differs. With rows 2 to 4 of a single
 * column selected, the cell in row 2 gets top, left and right, row 3 left and right, row 4 bottom,
 * left and right.
 */
function mark(cell: DrawnCell, y: number | undefined, x: number, { bounds, active }: Drawing): void {
  let marks = '';
  if (bounds && y !== undefined && y >= bounds.top && y <= bounds.bottom && x >= bounds.left && x <= bounds.right) {
    const isOne = bounds.top === bounds.bottom && bounds.left === bounds.right;
    marks = isOne ? 'project-cell-selected' : 'project-cell-selected project-in-range';
    if (y === bounds.top) marks += ' top';
    if (y === bounds.bottom) marks += ' bottom';
    if (x === bounds.left) marks += ' left';
    if (x === bounds.right) marks += ' right';
  }
  if (active && y === active.y && x === active.x) marks += ' project-cell-active';
  if (marks === (cell.marks ?? '')) return;
  const { classList } = cell.element;
  // Takes away only what the last call added; classes set elsewhere, such as the frozen one,
  // remain.
  classList.remove(...(cell.marks?.split(' ').filter(Boolean) ?? []));
  classList.add(...marks.split(' ').filter(Boolean));
  // Of the cells marked here, only the active one can be reached with Tab.
  cell.element.tabIndex = marks.includes('active') ? 0 : -1;
  cell.marks = marks;
}

/** The tree of sections, before the name. */
export function drawRails(line: { rails?: string }, element: HTMLElement, rails: Rails): void {
  // Joined to a string, because a new array with the same rails is no change.
  const drawn = rails.join();
  if (line.rails === drawn) return;
  line.rails = drawn;
  for (const rail of element.querySelectorAll(':scope > .rail')) rail.remove();
  element.style.setProperty('--depth', String(rails.length));
  element.classList.toggle('project-in-tree', rails.length > 0);
  for (const [level, rail] of rails.entries()) {
    // An empty level draws nothing but keeps its width, since the offset follows from the level:
    // level 0 lies at 14 pixels, level 2 at 14 + 36 = 50.
    if (!rail) continue;
    const part = make('i', { className: `rail ${rail}`, ariaHidden: 'true' });
    part.style.left = `${14 + 18 * level}px`;
    element.append(part);
  }
}
