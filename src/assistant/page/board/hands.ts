// What the assistant waits for on the board: the bar says so, and the conversation, which may stand before the board. Under
// somebody's hands it changes nothing, and a cursor that was left in a note counts, too.

import { busy } from '../../../canvas/page/board/busy.ts';
import { announcement } from '../../../page/announcement.ts';
import { Refusal } from '../../refusal.ts';

/** In milliseconds. Whoever lets go soon isn't told of it. */
const [look, soon, pause] = [100, 1000, 500];

/** In words, or empty. */
export let waitsFor = '';
export const heldUp = announcement();
let ending = 0;

function hold(by: string): void {
  if (waitsFor === by) return;
  waitsFor = by;
  heldUp.tell();
  if (by) void board.ai('workbench-waits', { stage: `${by} on the board` });
}

/** Some changes ask the user first, such as the deletion of a table. */
export async function asking<Result>(change: Promise<Result>): Promise<Result> {
  const timer = setInterval(() => document.querySelector('dialog:modal') && hold('Needs your answer'), soon);
  try {
    return await change;
  } finally {
    clearInterval(timer);
    hold('');
  }
}

/** Resolves once nobody drags or types on the board. */
export async function handsOff(longest = 60_000): Promise<void> {
  try {
    for (let waited = 0; busy(); waited += look) {
      clearTimeout(ending);
      if (waited >= soon) hold('Waits for your edit');
      if (waited >= longest)
        throw new Refusal(
          'Somebody is in the middle of an edit on the board. Nothing was changed; try again later.',
          'HANDS_ON',
        );
      await new Promise((resolve) => setTimeout(resolve, look));
    }
  } finally {
    // The next try may follow at once.
    clearTimeout(ending);
    ending = window.setTimeout(hold, pause, '');
  }
}
