// Undo and redo. A step applies only where the board still stands as that edit left it; what others have
// changed since stays.

import { type Change, fitted, restore, reversal, shared } from '../../../model/changes.ts';
import { announcement } from '../../../page/announcement.ts';
import { toast } from '../../../page/toast.ts';
import { mendTrees } from '../../nesting.ts';
import { requireEdit } from './access.ts';
import { markChanged, now, takeOver } from './edits.ts';
import { type Direction, returnStep, type Step, takeStep } from './steps.ts';

/** Told after an undo or redo, with the guarded changes as they were applied, for those who send them on. */
export const travelled = announcement<Step>();

const changesTree = ({ collection, create, set = {} }: Change): boolean =>
  collection === 'groups' || !!create || 'groupId' in set;

function travelHistory(direction: Direction): void {
  requireEdit();
  const taken = takeStep(direction);
  if (!taken) return;
  const before = now();
  const step = fitted(before, taken);
  const restored = restore(before, step);
  // Others may have removed the group that an item now wants to return to.
  const next = shared(step.some(changesTree) ? mendTrees(restored) : restored, before);
  const back = reversal(before, next);
  if (!back.length) {
    toast('That edit has since changed. Earlier history is still available.');
    return;
  }
  returnStep(direction, back);
  takeOver(next, 'undo', { before, back });
  markChanged();
  travelled.tell(step);
}

export const undo = (): void => travelHistory('undo');
export const redo = (): void => travelHistory('redo');
