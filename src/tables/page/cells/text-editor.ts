// Writing in a cell: a field over it, from the first letter to Enter, Tab or leaving it. What can't be taken stays there
// with its reason.

import { sentence } from '../../../bridge/bridge.ts';
import { calendarFor } from '../../../page/date-field.ts';
import { make } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { holds } from '../../field-types.ts';
import { type Column, cellTextLimit, stored } from '../../table.ts';
import { coerce } from '../../values/cell-input.ts';
import { copyCells, isCopiedHere, pasteCells, pasteWritten } from '../grid/clipboard.ts';
import { historyStep, leaveCell } from '../grid/keys.ts';
import { selectCell, selectedCells, setEditing, writeCell } from '../state/selection.ts';
import { state, tableHistory } from '../state/tables.ts';
import type { Cell } from './cell.ts';
import { dropRefused, keepRefused, refusedIn } from './refused.ts';
import { typedValue, writtenValue } from './typed-value.ts';

/** `typed` is the letter that it opens for, '' if a key opens it to change what is there. */
export function editText(element: HTMLElement, cell: Cell, typed?: string): void {
  const field = fieldIn(element) ?? addField(element, cell);
  field.focus({ preventScroll: true });
  // A letter is meant for a new date, as it is where the cell has taken nothing so far.
  const isAnew = field.matches('.invalid') ? !!typed : holds(cell.column.type) === 'day' && typed !== '';
  field.setSelectionRange(isAnew ? 0 : field.value.length, field.value.length);
}

/** Shows again what the cell could not take, wherever the user has been meanwhile. */
export function showRefused(element: HTMLElement, cell: Cell): void {
  const refused = refusedIn(cell.row, cell.column);
  if (refused && !cell.isLocked && !fieldIn(element)) addField(element, cell, refused);
}

const fieldIn = (element: HTMLElement) => element.querySelector<HTMLInputElement>('.project-cell-input');

function addField(
  element: HTMLElement,
  { row, column }: Cell,
  refused?: { readonly text: string; readonly reason: string },
): HTMLInputElement {
  const before = writtenValue(column, stored(row, column.id));
  const isLong = column.type === 'longtext';
  const isDay = holds(column.type) === 'day';
  const field = make(isLong ? 'textarea' : 'input', {
    ...{ className: 'project-cell-input', ariaLabel: column.name, autocomplete: 'off' },
    ...hints(column),
  }) as HTMLInputElement;
  field.value = refused?.text ?? before;
  const reason = make('p', { className: 'project-cell-reason', role: 'alert', hidden: true });
  const calendar = isDay ? [calendarFor(field)] : [];
  const at = { row: row.id, column: column.id };
  let isOpen = true;
  let isWritten = !!refused;

  const end = (): void => {
    if (!isOpen) return;
    isOpen = false;
    const hadFocus = field === document.activeElement;
    for (const part of [field, reason, ...calendar]) part.remove();
    element.classList.remove('project-cell-editing');
    dropRefused([at]);
    if (!hadFocus) return;
    setEditing(false);
    element.focus({ preventScroll: true });
  };
  const refuse = (why: string): void => {
    field.classList.add('invalid');
    reason.textContent = why;
    reason.hidden = false;
    keepRefused(row, column, field.value, why, end);
  };
  /** What can't be taken stays. */
  const save = (): void => {
    if (!isOpen) return;
    if (field.value === before) {
      end();
      return;
    }
    try {
      if (field.value.length > cellTextLimit) throw new Error('Cell text is too long.');
      const value =
        isLong || column.type === 'text'
          ? field.value
          : coerce(column, typedValue(column, field.value), state?.members);
      writeCell(row, column, value);
      end();
    } catch (error) {
      refuse(sentence(error));
    }
  };
  field.addEventListener('blur', () => {
    save();
    setEditing(false);
    // The reason is seen only at its cell.
    if (isOpen) toast(reason.textContent, true);
  });
  field.addEventListener('focus', () => {
    // A text that could not be taken is pressed where it stands.
    if (selectedCells().some((cell) => cell.row.id === row.id && cell.column.id === column.id)) setEditing(true);
    else selectCell(at, { editing: true });
  });
  field.addEventListener('input', () => {
    isWritten = true;
    field.classList.remove('invalid');
    reason.hidden = true;
  });
  const isAllMarked = (): boolean => field.selectionStart === 0 && field.selectionEnd === field.value.length;
  /** Nothing was written, nor is a part of the text marked: the clipboard is about cells. */
  const isUntouched = (): boolean =>
    field.value === before && (field.selectionStart === field.selectionEnd || (isDay && isAllMarked()));
  field.addEventListener('copy', (event) => {
    if (isUntouched()) copyCells(event);
  });
  field.addEventListener('paste', (event) => {
    const text = event.clipboardData!.getData('text/plain').trimEnd();
    // A block from a spreadsheet would be squeezed into one cell.
    const isBlock = isDay || (isLong ? /\t/ : /[\t\n]/).test(text);
    const isForCells = isCopiedHere(event)
      ? isUntouched() || (field.value === before && isAllMarked())
      : isBlock && isUntouched();
    if (!isForCells) return;
    end();
    void run(pasteCells)(event);
  });
  pasteWritten(field, column);
  field.addEventListener('keydown', (event) => {
    const { key } = event;
    const step = historyStep(event);
    // The field has nothing to take back: a press on a cell is no reason to stop undoing.
    if (!isWritten && step) {
      event.preventDefault();
      event.stopPropagation();
      end();
      void run(tableHistory)(step);
      return;
    }
    if (event.isComposing) return;
    // As long as all of a date is marked, these are the grid's.
    if (isDay && !isWritten && isAllMarked() && /^(Arrow|Delete|Backspace)/.test(key)) {
      event.preventDefault();
      event.stopPropagation();
      end();
      element.dispatchEvent(new KeyboardEvent('keydown', event));
      return;
    }
    if (!['Enter', 'Tab', 'Escape'].includes(key)) return;
    if (isLong && key === 'Enter' && !event.ctrlKey && !event.metaKey) return;
    event.preventDefault();
    event.stopPropagation();
    if (key === 'Escape') end();
    else {
      save();
      // What is typed next isn't for a text that stays.
      if (isOpen) element.focus({ preventScroll: true });
      leaveCell(event);
    }
  });
  element.classList.add('project-cell-editing');
  element.append(field, ...calendar, reason);
  if (refused) refuse(refused.reason);
  return field;
}

function hints({ type, format = 'number' }: Column): Partial<HTMLInputElement> {
  switch (holds(type)) {
    case 'number':
      return {
        inputMode: 'decimal',
        title: { number: '', percent: 'Percent (0–100)', currency: 'Currency amount' }[format],
      };
    case 'seconds':
      return { inputMode: 'decimal', title: 'Duration in seconds' };
    case 'timecode':
      return { placeholder: 'HH:MM:SS:FF' };
    default:
      return {};
  }
}
