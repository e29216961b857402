// A page's way to the people and the messages of its team board, and to conversations.

import { call } from '../../page/results.ts';
import type { ChatActions, DirectActions, EmojiActions, InboxActions, PlaceActions } from '../requests.ts';

export const askChat = <Action extends keyof ChatActions>(
  action: Action,
  boardId: string,
  data: ChatActions[Action][0],
): Promise<ChatActions[Action][1]> => call(board.chat(action, { ...data, boardId })) as Promise<ChatActions[Action][1]>;

export const askDirect = <Action extends keyof DirectActions>(
  action: Action,
  conversationId: string,
  data: DirectActions[Action][0],
): Promise<DirectActions[Action][1]> =>
  call(board.direct(action, { ...data, conversationId })) as Promise<DirectActions[Action][1]>;

/** Of a board, which has no `kind`, and of a conversation alike. */
export const askPlace = <Action extends keyof PlaceActions>(
  action: Action,
  { id, kind }: { id: string; kind?: 'direct' | 'group' | undefined },
  data: PlaceActions[Action][0],
): Promise<PlaceActions[Action][1]> =>
  (kind ? askDirect(action, id, data as never) : askChat(action, id, data as never)) as Promise<
    PlaceActions[Action][1]
  >;

export const askInbox = <Action extends keyof InboxActions>(
  action: Action,
  data: InboxActions[Action][0],
): Promise<InboxActions[Action][1]> => call(board.direct(action, { ...data })) as Promise<InboxActions[Action][1]>;

export const askEmoji = <Action extends keyof EmojiActions>(
  action: Action,
  data: EmojiActions[Action][0],
): Promise<EmojiActions[Action][1]> => call(board.chat(action, { ...data })) as Promise<EmojiActions[Action][1]>;
