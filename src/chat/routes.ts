// What the online service answers about messages, conversations and emoji.

import { type Bytes, type Done, get, patch, post, put, remove } from '../bridge/route.ts';
import type { Profile } from '../cloud/routes.ts';
import type { Conversation } from './conversations.ts';
import type { Attachment, MessagePage, NewMessage } from './messages.ts';

/** The workspace's own emoji; pictures are data addresses of a PNG. */
export const emojiRoutes = {
  all: get('/api/custom-emoji')<{ answer: { items: { name: string }[] } }>(),
  add: post('/api/custom-emoji', 'again')<{ body: { name: string; image: string }; answer: Done }>(),
  image: get('/api/custom-emoji/:name')<{ answer: { image: string } }>(),
};

/** Messages, on boards and in conversations alike: `:kind` is "boards" or "conversations". */
export const chatRoutes = {
  /** The newest ones, or those before that `seq`; with `thread`, the replies to that message alone. */
  messages: get('/api/:kind/:place/chat')<{
    query: { thread?: string | undefined; before?: string | undefined };
    answer: MessagePage;
  }>(),
  /** A message counts once, however often it comes. */
  send: post('/api/:kind/:place/chat/messages', 'again')<{ body: NewMessage; answer: Done }>(),
  edit: patch('/api/:kind/:place/chat/messages/:message', 'in turn')<{ body: { text: string }; answer: Done }>(),
  remove: remove('/api/:kind/:place/chat/messages/:message', 'again')<{ answer: Done }>(),
  react: post('/api/:kind/:place/chat/reactions/:message', 'in turn')<{
    body: { emoji: string; remove: boolean };
    answer: Done;
  }>(),
  typing: post('/api/:kind/:place/chat/typing')<{ answer: Done }>(),
  /** Then the file is uploaded, with the attachment as its target. */
  attach: post('/api/:kind/:place/chat/files', 'named')<{
    body: { name: string; size: number };
    answer: { file: Attachment };
  }>(),
  file: get('/api/:kind/:place/chat/files/:file')<{ answer: Bytes }>(),
  /** The key for GIF search, which the workspace's owner sets; empty without one. */
  gifKey: get('/api/:kind/:place/chat/giphy')<{ answer: { key: string; canConfigure: boolean } }>(),
  setGifKey: put('/api/:kind/:place/chat/giphy', 'in turn')<{ body: { key: string }; answer: Done }>(),
};

export const conversationRoutes = {
  /** `pictures` stands for those of all members. Whoever names the same gets none. `online` are the ids of all who are there now. */
  inbox: get('/api/conversations')<{
    query: { pictures?: string };
    answer: { me: string; conversations: Conversation[]; pictures: string; online: string[] };
  }>(),
  people: get('/api/conversations/people')<{
    query: { q?: string };
    answer: { people: { id: string; name: string; avatar: string }[] };
  }>(),
  /** With one person, finds the conversation that there is. */
  create: post('/api/conversations', 'named')<{
    body: { users: readonly string[]; name: string };
    answer: { conversation: { id: string } };
  }>(),
  members: get('/api/conversations/:conversation/members')<{ answer: { members: Profile[]; me: string } }>(),
  /** Without `user`, the caller's own. */
  profile: get('/api/conversations/:conversation/profile')<{
    query: { user?: string | undefined };
    answer: { profile: Profile };
  }>(),
  rename: put('/api/conversations/:conversation/name', 'in turn')<{
    body: { name: string };
    answer: { name: string };
  }>(),
  /** All up to that message has been read, in that thread or beside all threads. */
  read: post('/api/conversations/:conversation/read', 'again')<{
    body: { seq: number; thread?: string | undefined };
    answer: Done;
  }>(),
  leave: post('/api/conversations/:conversation/leave')<{ answer: Done }>(),
};
