// Who can be named in the texts of a board.

import type { Profile } from '../../cloud/routes.ts';
import { call } from '../../page/results.ts';

/** In milliseconds. */
const fresh = 60_000;
let known: { boardId: string; members: readonly Profile[]; at: number } | undefined;

export async function membersOf(boardId: string): Promise<readonly Profile[]> {
  if (known?.boardId === boardId && Date.now() - known.at < fresh) return known.members;
  const { members } = await call(board.chat('members', { boardId }));
  known = { boardId, members, at: Date.now() };
  return members;
}
