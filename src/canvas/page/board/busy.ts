// Is someone dragging or typing? States of the board that arrive from elsewhere wait until they have finished.

import { openList } from '../../../page/announcement.ts';

/** Gestures and editors each add their own test. */
export const busyWith = openList<() => boolean>();

export function busy(): boolean {
  for (const isBusy of busyWith) if (isBusy()) return true;
  return false;
}
