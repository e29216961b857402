// Who may edit, and when. A live team board that is offline stays editable: its changes are kept and sent later.

import type { Access } from '../../../boards/board-files.ts';
import { announcement, openList } from '../../../page/announcement.ts';

/** The role on an open team board; none on a local board. */
export let sceneAccess: Access | undefined;
/** The id of that board. */
export let teamBoard: string | undefined;
/** A board is being opened: from here until it has arrived, edits to the old one would be lost. */
export let opening = false;

export const accessChanged = announcement();

/** Whoever holds the board's connection to others adds a reason for which it can't be edited now. */
export const refusals = openList<() => string | undefined>();

export function setAccess(access: Access | undefined, board = access && teamBoard): void {
  sceneAccess = access;
  teamBoard = board;
  accessChanged.tell();
}

export function setOpening(isOpening: boolean): void {
  if (opening === isOpening) return;
  opening = isOpening;
  accessChanged.tell();
}

export const viewOnly = 'This board is view only.';
/** Is the user here to look, and no more? */
export const isViewer = (): boolean => refusal() === viewOnly;

/** Why the board can't be edited now. */
export const refusal = (): string | undefined => {
  for (const reason of refusals) {
    const sentence = reason();
    if (sentence) return sentence;
  }
  if (sceneAccess === 'viewer') return viewOnly;
  if (opening) return 'Wait until the board has opened.';
  return undefined;
};

/** Do the changes made here go to a team board? Viewers have none to send. */
export const uploads = (): boolean => !!sceneAccess && sceneAccess !== 'viewer';

export const canEdit = (): boolean => !refusal();

export function requireEdit(): void {
  const sentence = refusal();
  if (sentence) throw new Error(sentence);
}
