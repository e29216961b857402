// Members who are named in the texts of a team board can be pressed.

import { boardLeaves } from '../../../canvas/page/board/scene.ts';
import { liveLoaded } from '../../../canvas/page/commands/load.ts';
import { askChat } from '../../../chat/page/ask-chat.ts';
import { liveBoard } from '../../../cloud/page/live-entry.ts';
import type { Profile } from '../../../cloud/routes.ts';
import { textPainted } from '../../../text/page/paint.ts';
import { decorateMentions } from '../mention-buttons.ts';
import { openProfile } from '../profile.ts';

/** In milliseconds: many texts come at once; and how long a list of members holds. */
const [pause, validity] = [100, 60_000];
/** Those that were painted before this part of the page was there. */
const texts = '.note, .canvas-text-display, .review-comment p';

let known: { boardId: string; at: number; members: readonly Profile[] } | undefined;
const waiting = new Set<Element>();
let isSoon = false;

export function installMentionButtons(): void {
  textPainted.hear(soon);
  liveLoaded.hear(all);
  boardLeaves.hear(() => {
    waiting.clear();
    known = undefined;
  });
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
  if (known?.boardId !== boardId || Date.now() - known.at > validity) {
    const { members } = await askChat('members', boardId, {});
    if (liveBoard() !== boardId) return;
    known = { boardId, at: Date.now(), members };
  }
  for (const element of waiting)
    if (element.isConnected) decorateMentions(element, known.members, (id) => openProfile(id, { id: boardId }));
  waiting.clear();
}
