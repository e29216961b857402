// Who can be named in the texts of a board.

import { askChat } from '../../chat/page/ask-chat.ts';
import type { Profile } from '../../cloud/routes.ts';

/** In milliseconds. */
const fresh = 60_000;
let known: { boardId: string; members: readonly Profile[]; at: number } | undefined;

export async function membersOf(boardId: string): Promise<readonly Profile[]> {
  if (known?.boardId === boardId && Date.now() - known.at < fresh) return known.members;
  const { members } = await askChat('members', boardId, {});
  known = { boardId, members, at: Date.now() };
  return members;
}
