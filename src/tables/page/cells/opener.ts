// Cells whose value is changed in something that opens: a press on the value opens it, and so does "+" in an empty cell.

import { isolated } from '../../../model/isolated.ts';
import { button } from '../../../page/dialog.ts';
import type { Cell } from './cell.ts';

export const plus = (label: string, isLocked: boolean, open: () => unknown): HTMLButtonElement =>
  button('+', open, { className: 'project-empty-action', ariaLabel: label, disabled: isLocked, tabIndex: -1 });

export const textButton = { className: 'record-cell-text', tabIndex: -1, dir: 'auto' };

export function drawOpener(element: HTMLElement, { column, isLocked }: Cell, text: string, open: () => unknown): void {
  const label = `${isolated(column.name)}: ${isolated(text) || 'empty'}`;
  element.replaceChildren(
    text
      ? button(text, open, { ...textButton, title: text, ariaLabel: label, disabled: isLocked })
      : plus(label, isLocked, open),
  );
}
