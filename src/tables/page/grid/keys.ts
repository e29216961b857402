// The keys of a selected cell, while it is not being edited.

import { shortcutAction } from '../../../chrome/page/shortcuts.ts';
import { chord, latinKey } from '../../../chrome/shortcut-table.ts';
import { writes } from '../../../page/keyboard.ts';
import { run } from '../../../page/results.ts';
import { shown } from '../state/records.ts';
import { activePlace, clearCells, fillCells, moveCell, range, selectCell, selectPlace } from '../state/selection.ts';

type Grid = {
  /** Opens the active cell's editor for a first letter; without one, to change what is there. */
  edit(typed: string): void;
  /** Does this key belong to an input method? */
  composes(event: KeyboardEvent): boolean;
  /** Opens the menu of the active cell's record. */
  openMenu(): void;
  /** How many records are in view. */
  readonly page: number;
};

/** Answers whether the key was for the grid. */
export function gridKey(event: KeyboardEvent, grid: Grid): boolean {
  if (grid.composes(event)) return true;
  // The first letter goes into the field that it opens.
  if (isLetter(event)) {
    if (activePlace()) grid.edit(event.key);
    if (!(document.activeElement as Element).matches('input, textarea')) event.preventDefault();
    return true;
  }
  if (!handled(event, grid)) return false;
  event.preventDefault();
  return true;
}

const isLetter = (event: KeyboardEvent): boolean => writes(event) && !event.ctrlKey && !event.metaKey && !event.altKey;

function handled(event: KeyboardEvent, { edit, openMenu, page }: Grid): boolean {
  const { key, shiftKey, altKey } = event;
  if (altKey || (!range && !steps[key])) return false;
  const { unfolded, columns } = shown();
  const [bottom, end] = [unfolded.length - 1, columns.length - 1];
  const at = activePlace();
  const go = (y: number | undefined, x: number | undefined): void => {
    if (at) selectPlace({ y: y ?? at.y, x: x ?? at.x }, shiftKey);
    else moveCell({ y: 0, x: 0 });
  };
  if (event.ctrlKey || event.metaKey) {
    const letter = latinKey(event).toLowerCase();
    const edge = edges[key];
    if (edge) go(edge.y && edge.y * bottom, edge.x && edge.x * end);
    else if (letter === 'd') void run(fillCells)('down');
    else if (letter === 'r') void run(fillCells)('right');
    else return false;
    return true;
  }
  const step = steps[key];
  // Whoever comes to a table by the keys begins in its first cell.
  if (!range) selectPlace({ y: 0, x: 0 });
  else if (step) moveCell({ y: step.y * (key.startsWith('Page') ? page : 1), x: step.x }, shiftKey);
  else if (key === 'Tab' || key === 'Enter') leaveCell(event);
  else if (key === 'Home' || key === 'End') go(undefined, key === 'Home' ? 0 : end);
  else if (key === 'Delete' || key === 'Backspace') void run(clearCells)();
  else if (key === 'F2') edit('');
  else if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) openMenu();
  else return false;
  return true;
}

const steps: Readonly<Record<string, { readonly y: number; readonly x: number }>> = {
  ArrowUp: { y: -1, x: 0 },
  ArrowDown: { y: 1, x: 0 },
  ArrowLeft: { y: 0, x: -1 },
  ArrowRight: { y: 0, x: 1 },
  PageUp: { y: -1, x: 0 },
  PageDown: { y: 1, x: 0 },
};

/** With Ctrl: 0 is the first record or field, 1 the last. */
const edges: Readonly<Record<string, { readonly y?: 0 | 1; readonly x?: 0 | 1 }>> = {
  ArrowUp: { y: 0 },
  ArrowDown: { y: 1 },
  ArrowLeft: { x: 0 },
  ArrowRight: { x: 1 },
  Home: { y: 0, x: 0 },
  End: { y: 1, x: 1 },
};

/** To the next field, and from the last one to the next record; from the very last to the first field of its record. */
function moveOn(by: 1 | -1): void {
  const { columns } = shown();
  const isLast = !columns[(activePlace()?.x ?? 0) + by];
  moveCell(isLast ? { y: by, x: by * (1 - columns.length) } : { y: 0, x: by });
}

/** The step that a press asks for. Other programs redo with Ctrl+Y. */
export function historyStep(event: KeyboardEvent): 'undo' | 'redo' | undefined {
  const action = shortcutAction(event);
  if (action === 'undo' || action === 'redo') return action;
  return !action && chord(event) === 'Ctrl+Y' ? 'redo' : undefined;
}

/** Where an editor goes on to when its value is stored: after Tab, Enter, and Escape, which stays. */
export function leaveCell({ key, shiftKey }: KeyboardEvent): void {
  const by = shiftKey ? -1 : 1;
  if (key === 'Tab') moveOn(by);
  else if (key === 'Enter') moveCell({ y: by, x: 0 });
  else selectCell(range?.end, { extend: true });
}
