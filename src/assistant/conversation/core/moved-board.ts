// A board gets another key by its first save to the cloud. What was said and done about it is still about it.

import type { Inspected } from '../../native.ts';
import { jobsOf, type StoredConversation } from '../conversation.ts';
import type { ActiveRun, Store } from './parts.ts';

type Board = Pick<Inspected, 'boardKey' | 'formerKey'>;

/** Answers whether the conversation is about that board. */
function rename(session: StoredConversation, { boardKey, formerKey }: Board): boolean {
  const named = [session, ...session.messages, ...jobsOf(session)].filter((each) => each.boardKey === formerKey);
  for (const each of named) each.boardKey = boardKey;
  return named.length > 0;
}

export function followBoard(run: ActiveRun, board: Board): void {
  if (!board.formerKey || run.boardKey !== board.formerKey) return;
  run.boardKey = board.boardKey;
  rename(run.session, board);
}

/** In all that the user has ever said. */
export async function followBoards(store: Store, owner: string, board: Board): Promise<void> {
  if (!board.formerKey) return;
  const moved = (await store.load(owner)).sessions.filter((session) => rename(session, board));
  if (moved.length > 0) await store.save(owner, ...moved);
}
