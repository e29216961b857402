// Under somebody's hands the assistant changes nothing: it waits, and the bar says so. A cursor that was left in a note counts,
// too.

import { busy } from '../../../canvas/page/board/busy.ts';
import { announcement } from '../../../page/announcement.ts';
import { Refusal } from '../../refusal.ts';

/** In milliseconds. Whoever lets go soon isn't told of it. */
const [look, soon, pause] = [100, 1000, 500];

/** Does it wait for the user's hands? */
export let isHeldUp = false;
export const heldUp = announcement();
let ending = 0;

function hold(is: boolean): void {
  if (isHeldUp === is) return;
  isHeldUp = is;
  heldUp.tell();
}

/** Resolves once nobody drags or types on the board. */
export async function handsOff(longest = 60_000): Promise<void> {
  try {
    for (let waited = 0; busy(); waited += look) {
      clearTimeout(ending);
      if (waited >= soon) hold(true);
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
    ending = window.setTimeout(hold, pause, false);
  }
}
