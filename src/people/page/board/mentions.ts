// Members who are named in the texts of a team board can be pressed.

import { boardLeaves } from '../../../canvas/page/board/scene.ts';
import { liveLoaded } from '../../../canvas/page/commands/load.ts';
import { liveBoard } from '../../../cloud/page/live-entry.ts';
import { textPainted } from '../../../text/page/paint.ts';
import { membersOf } from '../board-members.ts';
import { decorateMentions } from '../mention-buttons.ts';
import { openProfile } from '../profile.ts';

/** In milliseconds: many texts come at once. */
const pause = 100;
/** Those that were painted before this part of the page was there. */
const texts = '.note, .canvas-text-display, .review-comment p';

const waiting = new Set<Element>();
let isSoon = false;

export function installMentionButtons(): void {
  textPainted.hear(soon);
  liveLoaded.hear(all);
  boardLeaves.hear(() => waiting.clear());
  all();
}

function all(): void {
  for (const element of document.querySelectorAll(texts)) soon(element);
}

function soon(element: Element): void {
  if (!liveBoard() || !element.textContent?.includes('@')) return;
  waiting.add(element);
  if (isSoon) return;
  isSoon = true;
  setTimeout(() => {
    isSoon = false;
    void decorate().catch(() => {});
  }, pause);
}

async function decorate(): Promise<void> {
  const boardId = liveBoard();
  if (!boardId) return;
  const members = await membersOf(boardId);
  if (liveBoard() !== boardId) return;
  for (const element of waiting)
    if (element.isConnected) decorateMentions(element, members, (id) => openProfile(id, { id: boardId }));
  waiting.clear();
}
