// Whoever goes on in another program keeps nobody waiting: what he was writing on the board ends soon, and opens again when
// he comes back.

import { announcement } from '../../../page/announcement.ts';

/** In milliseconds: most only look something up. */
const lookingUp = 5000;

export const wentAway = announcement();
export const cameBack = announcement();
let leaving = 0;
let isAway = false;

/** Does the cursor stand in such a field, and is the user there? */
export const writesIn = (fields: string): boolean => !isAway && !!document.activeElement?.closest(fields);

addEventListener('blur', () => {
  clearTimeout(leaving);
  leaving = window.setTimeout(() => {
    // It can be in a frame of this page.
    if (document.hasFocus()) return;
    isAway = true;
    wentAway.tell();
  }, lookingUp);
});
addEventListener('focus', () => {
  clearTimeout(leaving);
  if (!isAway) return;
  isAway = false;
  cameBack.tell();
});
