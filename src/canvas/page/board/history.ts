// Undo and redo. A step applies only where the board still stands as that edit left it; what others have
// changed since stays.

import { apply, type Change } from '../../../model/apply.ts';
import { reversal } from '../../../model/changes.ts';
import { type Shared, sharedAfter } from '../../../model/shared.ts';
import { later } from '../../../page/later.ts';
import { toast } from '../../../page/toast.ts';
import { requireEdit } from './access.ts';
import { markChanged, now, takeOver } from './edits.ts';
import { type Direction, returnStep, takeStep } from './steps.ts';

/**
 * The board after a step. Others may have removed the group that an item now wants to return to, or the picture that a
 * drawing was on: what mends that has arrived long before their first edit.
 */
let taken: (board: Shared, step: readonly Change[]) => Shared = (board, step) => sharedAfter(apply(board, step));
later(
  () => import('../../../model/accepted.ts'),
  ({ accepted }) => (taken = (board, step) => accepted(board, step).board),
);

function travelHistory(direction: Direction): void {
  requireEdit();
  const step = takeStep(direction);
  if (!step) return;
  const before = now();
  const next = taken(before, step);
  const back = reversal(before, next);
  if (!back.length) {
    toast('That edit has since changed. Earlier history is still available.');
    return;
  }
  returnStep(direction, back);
  takeOver(next, 'undo', before);
  markChanged();
}

export const undo = (): void => travelHistory('undo');
export const redo = (): void => travelHistory('redo');
