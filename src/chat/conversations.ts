// Conversations between people, which belong to their accounts and to no board.

import type { Member } from '../people/presence.ts';

/** What a chat is about: a team board, which has no `kind`, or a conversation. */
export type ChatContext = {
  readonly id: string;
  readonly name: string;
  readonly kind?: 'direct' | 'group' | undefined;
  readonly members?: readonly Member[];
};

export type Conversation = {
  id: string;
  kind: 'direct' | 'group';
  /** As the asking member sees it: the other person, or the group's name; without one, the names of the others. */
  name: string;
  /** The asking member is among them. */
  members: Member[];
  unread: number;
  /** All messages up to that `seq` have been read, apart from those in threads. */
  readSeq?: number;
  /** Of the newest message: its id, time and author; null before the first one. */
  lastId: string | null;
  lastAt: number | null;
  senderId: string | null;
};

/** `me` is null when nobody is signed in. */
export type Inbox = { me: string | null; conversations: Conversation[] };
/** With the ids of the members who are there now. */
export type ShownInbox = Inbox & { online: string[] };
