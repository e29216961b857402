// Undo and redo. A step applies only where the board still stands as that edit left it; what others have
// changed since stays.

import { reversal } from '../../../model/changes.ts';
import { announcement } from '../../../page/announcement.ts';
import { later } from '../../../page/later.ts';
import { run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { requireEdit } from './access.ts';
import { markChanged, standing, takeOver } from './edits.ts';
import { type Direction, future, isUnseen, knownEnd, past, returnStep, takeStep } from './steps.ts';

/** Nobody has done anything to undo before this has arrived. */
export let accepted: typeof import('../../../model/accepted.ts')['accepted'] | undefined;
export const rules = later(
  () => import('../../../model/accepted.ts'),
  (part) => void ({ accepted } = part),
);

/** A step has been undone or redone. */
export const travelled = announcement<Direction>();

function travelHistory(direction: Direction): void {
  requireEdit();
  if (!accepted) {
    void run(async () => {
      await rules();
      travelHistory(direction);
    })();
    return;
  }
  // What nobody can see goes along with the step before it, or the key would seem to do nothing.
  while (isUnseen(past.at(-1)) && direction === 'undo') travel(direction, accepted);
  travel(direction, accepted);
  while (isUnseen(future.at(-1)) && direction === 'redo') travel(direction, accepted);
}

function travel(direction: Direction, carriedOut: NonNullable<typeof accepted>): void {
  const step = takeStep(direction);
  if (!step) return;
  const before = standing();
  // Others may have removed the group that an item now wants to return to, or the picture that a drawing was on.
  const next = knownEnd(step, before) ?? carriedOut(before, step).board;
  const back = reversal(before, next);
  if (!back.length) {
    if (!isUnseen(step)) toast('That edit has since changed. Earlier history is still available.');
    return;
  }
  returnStep(direction, step, back, { from: next, to: before });
  takeOver(next, 'undo', before);
  markChanged();
  travelled.tell(direction);
}

export const undo = (): void => travelHistory('undo');
export const redo = (): void => travelHistory('redo');

/** The same for whoever has to know that it is done. */
export async function undoNow(): Promise<void> {
  await rules();
  undo();
}
