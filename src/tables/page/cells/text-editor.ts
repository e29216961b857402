// Writing in a cell: a field over it, from the first letter to Enter, Tab or leaving it. What can't be taken stays there
// with its reason.

import { sentence } from '../../../bridge/bridge.ts';
import { make } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { type Column, cellTextLimit, stored } from '../../table.ts';
import { coerce } from '../../values/cell-input.ts';
import { typedNumber, writtenNumber } from '../../values/typed-number.ts';
import { plainValue } from '../../values/values.ts';
import { copyCells, isCopied, pasteCells } from '../grid/clipboard.ts';
import { historyStep, leaveCell } from '../grid/keys.ts';
import { applyCellValue, setEditing } from '../state/selection.ts';
import { state, tableHistory } from '../state/tables.ts';
import type { Cell } from './kinds.ts';

export function editText(element: HTMLElement, { row, column }: Cell): void {
  const open = element.querySelector<HTMLElement>('.project-cell-input');
  if (open) {
    open.focus();
    return;
  }
  const isNumber = ['number', 'duration'].includes(column.type);
  const plain = plainValue(stored(row, column.id));
  const before = isNumber ? writtenNumber(plain) : plain;
  const isLong = column.type === 'longtext';
  const field = make(isLong ? 'textarea' : 'input', {
    ...{ className: 'project-cell-input', ariaLabel: column.name, autocomplete: 'off' },
    ...hints(column),
  }) as HTMLInputElement;
  field.value = before;
  const reason = make('p', { className: 'project-cell-reason', role: 'alert', hidden: true });
  let isOpen = true;
  let isWritten = false;

  const end = (): void => {
    isOpen = false;
    const hadFocus = field === document.activeElement;
    field.remove();
    reason.remove();
    element.classList.remove('project-cell-editing');
    setEditing(false);
    if (hadFocus) element.focus({ preventScroll: true });
  };
  /** Answers whether the cell can be left. */
  const save = (): boolean => {
    if (!isOpen) return true;
    // Half a date has no value, and must not empty the cell.
    const isWhole = !field.validity.badInput;
    if (isWhole && field.value === before) {
      end();
      return true;
    }
    try {
      if (!isWhole) throw new Error(`Check ${column.name}.`);
      if (field.value.length > cellTextLimit) throw new Error('Cell text is too long.');
      const text = isNumber ? typedNumber(field.value) : field.value;
      const value = isLong || column.type === 'text' ? text : coerce(column, text, state?.members);
      const storing = applyCellValue(row, column, value);
      end();
      void run(() => storing)();
      return true;
    } catch (error) {
      field.classList.add('invalid');
      reason.textContent = sentence(error);
      reason.hidden = false;
      return false;
    }
  };
  field.addEventListener('blur', () => {
    if (save()) return;
    setEditing(false);
  });
  field.addEventListener('focus', () => setEditing(true));
  field.addEventListener('input', () => {
    isWritten = true;
    field.classList.remove('invalid');
    reason.hidden = true;
  });
  // As long as nothing was written, the clipboard is about cells: a block from a spreadsheet would be squeezed into one.
  const isUntouched = (): boolean => field.value === before && field.selectionStart === field.selectionEnd;
  field.addEventListener('copy', (event) => {
    if (isUntouched()) copyCells(event);
  });
  field.addEventListener('paste', (event) => {
    const text = event.clipboardData!.getData('text/plain').trimEnd();
    // Nothing can be pasted into a field for dates.
    const isForCells = field.type === 'date' || (isNumber && isCopied(text)) || (isLong ? /\t/ : /[\t\n]/).test(text);
    if (!isUntouched() || !isForCells) return;
    end();
    void run(pasteCells)(event);
  });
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
    if (event.isComposing || !['Enter', 'Tab', 'Escape'].includes(key)) return;
    if (isLong && key === 'Enter' && !event.ctrlKey && !event.metaKey) return;
    event.preventDefault();
    event.stopPropagation();
    if (key === 'Escape') end();
    else if (save()) leaveCell(event);
  });
  element.classList.add('project-cell-editing');
  element.append(field, reason);
  field.focus({ preventScroll: true });
  if (field.type !== 'date') field.setSelectionRange(before.length, before.length);
}

function hints({ type, format = 'number' }: Column): Partial<HTMLInputElement> {
  switch (type) {
    case 'date':
      return { type: 'date' };
    case 'number':
      return {
        inputMode: 'decimal',
        title: { number: '', percent: 'Percent (0–100)', currency: 'Currency amount' }[format],
      };
    case 'duration':
      return { inputMode: 'decimal', title: 'Duration in seconds' };
    case 'timecode':
      return { placeholder: 'HH:MM:SS:FF' };
    default:
      return {};
  }
}
