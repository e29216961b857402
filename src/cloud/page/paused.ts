// Whether the service can be reached from the live team board on this page.

import { announcement } from '../../page/announcement.ts';

/** The service isn't heard at the moment: what the board's own changes need of it has to wait. */
export let isPaused = false;
export const resumed = announcement();

export function setPaused(isSilent: boolean): void {
  if (isSilent === isPaused) return;
  isPaused = isSilent;
  if (!isSilent) resumed.tell();
}
