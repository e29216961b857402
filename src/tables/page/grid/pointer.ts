// Selecting cells with the pointer: a press takes one, Shift and a press all up to there, a drag all that it passes. A
// click into a cell that takes text begins to write; a double-click opens what changes any other.

import { inTurn, keysWait } from '../../../page/hold-keys.ts';
import { workForKey } from '../../../page/next-key.ts';
import type { CellId } from '../cells/cell.ts';
import { cellKind } from '../cells/kinds.ts';
import { shown } from '../state/records.ts';
import { bounds, range, selectCell, selectedCells } from '../state/selection.ts';
import { gutter } from './columns.ts';
import { headHeight } from './head.ts';

/** So far within the grid's edges it looks for cells, in pixels; and so often while the pointer rests, in milliseconds. */
const inside = 16;
const pace = 60;

/** Answers the way to stop. */
export function selectByPointer(grid: HTMLElement, edit: (cell: CellId, asks?: boolean) => void): () => void {
  let pressed: { readonly row: string; readonly column: string; isMoved: boolean; isAdding: boolean } | undefined;

  const cellAt = (target: Element | null) => {
    const { row, col: column } = target?.closest<HTMLElement>('td[data-row]')?.dataset ?? {};
    return row && column ? { row, column } : undefined;
  };

  const press = (event: PointerEvent): void => {
    const target = event.target as Element;
    const cell = cellAt(target);
    if (!cell || event.button !== 0 || target.closest('.project-cell-input')) return;
    const isOwn = target.closest('button, input, a, [role="button"]');
    if (isOwn && !event.shiftKey) {
      // The button does its work on this cell, or on the range that it stands in.
      if (!isInRange(cell)) selectCell(cell);
      return;
    }
    // Text isn't selected.
    event.preventDefault();
    if (event.isTrusted && keysWait()) {
      inTurn(() => pressAgain(event));
      return;
    }
    target.closest('td')!.focus({ preventScroll: true });
    pressed = { ...cell, isMoved: false, isAdding: event.shiftKey };
    // Whoever writes into one of several selected cells writes into all of them.
    if (event.shiftKey || !(isInRange(cell) && takesText(cell.column))) selectCell(cell, { extend: event.shiftKey });
  };

  let point = { x: 0, y: 0 };
  let timer = 0;
  /** The range ends where the pointer is. Beyond the grid's edge it grows on, and the grid follows it. */
  const follow = (): void => {
    if (!pressed) return;
    const { left, right, top, bottom } = grid.getBoundingClientRect();
    const x = Math.min(Math.max(point.x, left + gutter + inside), right - inside);
    const y = Math.min(Math.max(point.y, top + headHeight + inside), bottom - inside);
    const cell = cellAt(document.elementFromPoint(x, y));
    if (!cell || (cell.row === range?.end.row && cell.column === range.end.column)) return;
    if (!pressed.isMoved && cell.row === pressed.row && cell.column === pressed.column) return;
    if (!pressed.isMoved && !pressed.isAdding) selectCell(pressed);
    pressed.isMoved = true;
    selectCell(cell, { extend: true });
  };
  const move = ({ clientX, clientY, buttons }: PointerEvent): void => {
    if (!pressed || !(buttons & 1)) return;
    point = { x: clientX, y: clientY };
    timer ||= window.setInterval(follow, pace);
    follow();
  };

  const release = (): void => {
    const last = pressed;
    pressed = undefined;
    clearInterval(timer);
    timer = 0;
    if (!last || last.isMoved || last.isAdding || !takesText(last.column)) return;
    edit(last);
  };

  grid.addEventListener('pointerdown', press);
  grid.addEventListener('dblclick', ({ target }) => {
    const cell = cellAt(target as Element);
    if (cell && !(target as Element).closest('button, input, .project-cell-input')) edit(cell, true);
  });
  document.addEventListener('pointermove', move);
  document.addEventListener('pointerup', release);
  return () => {
    clearInterval(timer);
    document.removeEventListener('pointermove', move);
    document.removeEventListener('pointerup', release);
  };
}

/** Presses whatever is there by now: another table may have come. */
function pressAgain(event: PointerEvent): void {
  workForKey();
  const target = document.elementFromPoint(event.clientX, event.clientY);
  for (const type of ['pointerdown', 'pointerup']) target?.dispatchEvent(new PointerEvent(type, event));
}

const isInRange = (cell: { readonly row: string; readonly column: string }): boolean => {
  const at = bounds();
  if (!at || (at.top === at.bottom && at.left === at.right)) return false;
  return selectedCells().some(({ row, column }) => row.id === cell.row && column.id === cell.column);
};

function takesText(id: string): boolean {
  const column = shown().columns.find((column) => column.id === id);
  return !!column && !!cellKind(column.type).isText;
}
