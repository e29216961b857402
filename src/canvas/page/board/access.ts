// Who may edit, and when. A live team board that is offline stays editable: its changes are kept and sent later.

import type { Access } from '../../../boards/board-files.ts';
import { announcement, openList } from '../../../page/announcement.ts';

/** The role on an open team board; none on a local board. */
export let sceneAccess: Access | undefined;
/** The id of that board. */
export let teamBoard: string | undefined;
/** A board is being opened: from here until all of it has arrived, edits would be lost. */
export let opening = false;
const awaited = new Set<'board' | 'drawings'>();

export const accessChanged = announcement();

/** Whoever holds the board's connection to others adds a reason for which it can't be edited now. */
export const refusals = openList<() => string | undefined>();

export function setAccess(access: Access | undefined, board = access && teamBoard): void {
  sceneAccess = access;
  teamBoard = board;
  accessChanged.tell();
}

/** Either another board is on its way, or the drawings of the one that shows. */
export function setOpening(isOpening: boolean, what: 'board' | 'drawings' = 'board'): void {
  if (awaited.has(what) === isOpening) return;
  if (isOpening) awaited.add(what);
  else awaited.delete(what);
  opening = awaited.size > 0;
  accessChanged.tell();
}

/** Another board is on its way here, and this one still shows. */
export const isBoardComing = (): boolean => awaited.has('board');

/** Resolves when another board that was on its way has come, or this one stays. */
export async function boardSettled(): Promise<void> {
  const next = () =>
    new Promise<void>((resolve) => {
      const stop = accessChanged.hear(() => {
        stop();
        resolve();
      });
    });
  while (awaited.has('board')) await next();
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
