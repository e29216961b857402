// Checklists: one row for each entry, with a tick and a field that grows with its text. Rows are built when the
// list is first seen. Typing commits whenever it rests, a tick at once.

import { changeRow, checklistName, checklistText, removeRow, splitRow } from '../../../model/rows.ts';
import { type Checklist, type ChecklistRow, type Item, limits } from '../../../model/scene.ts';
import { make } from '../../../page/elements.ts';
import { later } from '../../../page/later.ts';
import { run } from '../../../page/results.ts';
import { fontStack } from '../../../text/fonts.ts';
import { fillField } from '../../../text/page/selection.ts';
import { checklistInk, fontSize, noteColor } from '../../text-style.ts';
import { accessChanged, canEdit } from '../board/access.ts';
import { writesIn } from '../board/away.ts';
import { busyWith } from '../board/busy.ts';
import { beginEdit, type Edit } from '../board/edits.ts';
import { boardLeaves, scene } from '../board/scene.ts';
import { setSelection } from '../board/selection.ts';
import { itemLocked, shownChanged } from '../board/shown.ts';
import { setTool, tool } from '../board/tool.ts';
import { followCaret } from '../text/follow-caret.ts';
import { unsettled } from '../text/typing.ts';
import { type Face, type Kind, nodes } from '../view/items.ts';
import { scrollIfLong } from '../view/scrolling.ts';

const bar = later(() => import('./checklist-bar.ts'));

export const checklist: Kind = {
  fits: (item) => !!item.checklist,
  make(item, element) {
    let open: Edit | undefined;
    return mountChecklist(item, element, {
      start: () => void (open = beginEdit()),
      commit: () => open?.commit(),
      editable: () => canEdit() && !itemLocked(item),
      select() {
        if (tool !== 'select') setTool('select');
        setSelection([item.id]);
        void run(async () => (await bar()).checklistFormat(item, element))();
      },
    });
  },
};

export type ChecklistUse = {
  /** May the user change it now? */
  editable(): boolean;
  /** Around each edit. */
  start(): void;
  commit(): void;
  /** Selects this checklist and shows its format bar. */
  select(): void;
};

type List = { ensure(): void; paint(): void; save(): void; drop(): void; focusRow(at: number): void };

/** By its element on the board. */
const lists = new Map<Element, List>();

/** Is someone typing in a checklist, or styling one? */
const checklistEditing = (): boolean => writesIn('.checklist-note textarea, .checklist-format');

/** Puts the cursor in the first row. */
export function openChecklist(item: Item): void {
  const list = lists.get(nodes.get(item.id)!);
  list?.ensure();
  list?.focusRow(0);
}

function mountChecklist(item: Item, element: HTMLElement, use: ChecklistUse): Face {
  const container = make('div', { className: 'checklist-note may-scroll', role: 'group', ariaLabel: 'Checklist' });
  element.prepend(container);
  const rows = new Map<string, Row>();
  let isBuilt = false;
  let isOpen = false;
  let resting = 0;

  function start(): void {
    if (!isOpen) use.start();
    isOpen = true;
  }

  function save(): void {
    clearTimeout(resting);
    if (!isOpen) return;
    isOpen = false;
    item.text = checklistText(item);
    item.name = checklistName(item.checklist!);
    use.commit();
  }

  /** One edit, unless nothing may or can be changed. Answers whether it was made. */
  function change(by: (list: Checklist) => Checklist | undefined, saving: 'now' | 'at rest'): boolean {
    const next = use.editable() ? by(item.checklist!) : undefined;
    if (!next) return false;
    start();
    item.checklist = next;
    clearTimeout(resting);
    if (saving === 'now') save();
    else resting = window.setTimeout(save, 300);
    paint();
    return true;
  }

  function paint(): void {
    const { style } = container;
    const card = item.noteColor ?? noteColor;
    element.style.backgroundColor = card;
    // Ticks are cut out of their circle.
    style.setProperty('--card', card);
    style.color = checklistInk(item);
    style.fontFamily = fontStack(item.fontFamily);
    style.fontSize = `${fontSize(item)}px`;
    if (isBuilt) drawRows();
  }

  function drawRows(): void {
    const entries = item.checklist!.items;
    const editable = use.editable();
    const ids = new Set(entries.map(({ id }) => id));
    for (const [id, row] of rows) {
      if (ids.has(id)) continue;
      row.element.remove();
      rows.delete(id);
    }
    for (const [at, entry] of entries.entries()) {
      let row = rows.get(entry.id);
      if (!row) rows.set(entry.id, (row = makeRow(entry.id)));
      // Moving a row that stands right would take the cursor out of it.
      if (container.children[at] !== row.element) container.insertBefore(row.element, container.children[at] ?? null);
      row.draw(entry, at + 1, editable);
    }
    scrollIfLong(container);
  }

  function makeRow(id: string): Row {
    const row = checklistRow();
    const { tick, field } = row;
    const at = (): number => item.checklist!.items.findIndex((entry) => entry.id === id);

    tick.onclick = () => {
      change((list) => changeRow(list, at(), { checked: !list.items[at()]!.checked }), 'now');
    };
    field.onfocus = () => use.editable() && use.select();
    field.onblur = save;
    // The browser's undo goes back to rows that one has left, and moves the focus only afterwards: a save at that moment
    // would write over what it has changed.
    field.onbeforeinput = () => {
      if (document.activeElement !== field) save();
    };
    field.oninput = () => {
      const { selectionStart, selectionEnd } = field;
      if (/[\r\n]/.test(field.value)) {
        field.value = inOneLine(field.value);
        field.setSelectionRange(selectionStart, selectionEnd);
      }
      change((list) => changeRow(list, at(), { text: field.value }), 'at rest');
    };
    field.onpaste = (event) => {
      const lines = event
        .clipboardData!.getData('text/plain')
        .split(/[\r\n]+/)
        .filter((line) => line.trim());
      if (lines.length < 2) return;
      const { selectionStart, selectionEnd } = field;
      const place = at();
      if (!change((list) => splitRow(list, place, selectionStart, selectionEnd, lines), 'now')) return;
      event.preventDefault();
      focusRow(place + lines.length - 1, lines.at(-1)!.length);
    };
    field.onkeydown = (event) => {
      event.stopPropagation();
      if (event.isComposing) return;
      const place = at();
      if (event.key === 'Enter') {
        event.preventDefault();
        const { selectionStart, selectionEnd } = field;
        if (change((list) => splitRow(list, place, selectionStart, selectionEnd), 'now')) focusRow(place + 1);
      } else if (event.key === 'Backspace' && !field.value) {
        if (!change((list) => removeRow(list, place), 'now')) return;
        event.preventDefault();
        focusRow(Math.max(0, place - 1));
      } else if (leads(event)) {
        const next = place + leads(event);
        if (!item.checklist!.items[next]) return;
        event.preventDefault();
        focusRow(next, field.selectionStart);
      } else if (event.key === 'Escape') {
        field.blur();
        void run(async () => (await bar()).closeChecklistFormat())();
      }
    };
    /** Which way an arrow key leaves the row, as in any text: -1, 1, or 0 as long as it moves within. */
    const leads = ({ key, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): -1 | 0 | 1 => {
      const { selectionStart, selectionEnd, value, clientHeight } = field;
      const isLine = clientHeight < 2 * fontSize(item);
      if (shiftKey || ctrlKey || metaKey || altKey) return 0;
      if (key === 'ArrowUp' && (isLine || !selectionEnd)) return -1;
      return key === 'ArrowDown' && (isLine || selectionStart === value.length) ? 1 : 0;
    };
    return row;
  }

  function focusRow(at: number, caret = 0): void {
    const row = rows.get(item.checklist!.items[at]!.id)!;
    // The browser would scroll the board as well.
    row.field.focus({ preventScroll: true });
    row.field.setSelectionRange(caret, caret);
    const { offsetTop, offsetHeight } = row.element;
    const least = offsetTop + offsetHeight - container.clientHeight;
    container.scrollTop = Math.min(offsetTop, Math.max(container.scrollTop, least));
    followCaret(() => row.tick.getBoundingClientRect());
  }

  function ensure(): void {
    unseen.unobserve(element);
    if (isBuilt) return;
    isBuilt = true;
    drawRows();
  }

  const drop = (): void => {
    clearTimeout(resting);
    if (isOpen) use.commit();
    isOpen = false;
  };
  lists.set(element, { ensure, paint, save, drop, focusRow });
  unseen.observe(element);
  paint();
  return {
    draw: paint,
    end() {
      // Another element takes over; if the list itself has gone, so has what was typed last.
      if (scene.items.includes(item)) save();
      else drop();
      unseen.unobserve(element);
      lists.delete(element);
    },
  };
}

type Row = {
  element: HTMLElement;
  tick: HTMLButtonElement;
  field: HTMLTextAreaElement;
  draw(entry: ChecklistRow, place: number, editable: boolean): void;
};

/** As rows are written here. Others may hold thousands of lines each. */
const inOneLine = (text: string): string => text.replace(/\r\n?|\n/g, ' ');

function checklistRow(): Row {
  const tick = make('button', { type: 'button', role: 'checkbox' });
  const field = make('textarea', { rows: 1, placeholder: 'List item', spellcheck: false, maxLength: limits.rowText });
  return {
    element: make('div', { className: 'checklist-row' }, tick, field),
    tick,
    field,
    draw({ text, checked }, place, editable) {
      const label = `Checklist item ${place}`;
      tick.ariaLabel = text || label;
      tick.ariaChecked = String(checked);
      tick.textContent = checked ? '✓' : '';
      tick.disabled = !editable;
      field.ariaLabel = label;
      field.readOnly = !editable;
      fillField(field, inOneLine(text));
    },
  };
}

/** Lists that have not been in view yet. */
const unseen = new IntersectionObserver((entries) => {
  for (const { isIntersecting, target } of entries) if (isIntersecting) lists.get(target)?.ensure();
});

const each = (act: (list: List) => void) => () => lists.forEach(act);

/** Whether lists may be changed follows access and locks around them, which no item tells of. */
accessChanged.hear(each((list) => list.paint()));
shownChanged.hear(each((list) => list.paint()));
unsettled.add(each((list) => list.save()));
boardLeaves.hear(each((list) => list.drop()));
busyWith.add(checklistEditing);
