// Where people write to each other: a board, for everybody who may open it, or a conversation, for its members.

import { type BoardRow, roleOn } from '../../cloud/service/board-access.ts';
import { member } from '../../cloud/service/guards.ts';
import type { Account } from '../../cloud/service/sessions.ts';
import { Refusal } from '../../service/refusal.ts';
import type { Store } from '../../service/store.ts';
import { boardPlace, conversationPlace } from '../../service/streams.ts';
import type { Guard } from '../../service/subject.ts';

export type ConversationRow = { id: string; kind: 'direct' | 'group'; name: string };
export type Place = {
  /** Its name in the database and among the event streams. */
  key: string;
} & ({ board: BoardRow; conversation?: undefined } | { conversation: ConversationRow; board?: undefined });

/** Undefined for whoever isn't in it, and for those who have left. */
const conversationOf = (store: Store, id: string, account: string): ConversationRow | undefined =>
  store.get<ConversationRow>(
    `SELECT id, kind, name FROM conversations JOIN conversation_members ON conversation = id
     WHERE id = ? AND account = ? AND has_left = 0`,
    ...[id, account],
  );

/** By name, without those who have left a group. Whoever has left a direct conversation still is the other one there. */
export const membersOf = (store: Store, conversation: string): string[] =>
  store
    .all<{ account: string }>(
      `SELECT account FROM conversation_members JOIN conversations c ON c.id = conversation
       JOIN accounts a ON a.id = account
       WHERE conversation = ? AND (has_left = 0 OR kind = 'direct') ORDER BY a.name COLLATE NOCASE`,
      conversation,
    )
    .map(({ account }) => account);

export function placeOf(store: Store, kind: string, id: string, account: string): Place {
  if (kind === 'boards') {
    const found = roleOn(store, id, account);
    if (!found) throw new Refusal(404, 'This board is not available to you.');
    return { key: boardPlace(id), board: found.board };
  }
  const conversation = kind === 'conversations' ? conversationOf(store, id, account) : undefined;
  if (!conversation) throw new Refusal(404, 'This conversation is not available to you.');
  return { key: conversationPlace(id), conversation };
}

/** Whoever takes part there; others don't learn that there is such a place. */
export const participant: Guard<{ account: Account; place: Place }, 'kind' | 'place'> = (request, service) => {
  const { account } = member(request, service);
  return { account, place: placeOf(service.store, request.path.kind, request.path.place, account.id) };
};

export const inConversation: Guard<{ account: Account; conversation: ConversationRow }, 'conversation'> = (
  request,
  service,
) => {
  const { account } = member(request, service);
  const conversation = conversationOf(service.store, request.path.conversation, account.id);
  if (!conversation) throw new Refusal(404, 'This conversation is not available to you.');
  return { account, conversation };
};
