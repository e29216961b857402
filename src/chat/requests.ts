// What pages ask about the people and the messages of a team board, through `board.chat(action, data)`, and of a
// conversation, through `board.direct(action, data)`: the data beside the id of the place, and the answer. What pages
// hear of both. src/chat/page/ask-chat.ts has the way there.

import type { Profile, ProfileFields } from '../cloud/routes.ts';
import type { Presence, Report } from '../people/presence.ts';
import type { NewTask, Task } from '../people/task.ts';
import type { Conversation } from './conversations.ts';
import type { Attachment, MessagePage, NewMessage } from './messages.ts';

/** `boardId` is needed by everything but custom emoji. */
export type ChatRequest = { boardId?: string; [field: string]: unknown };
export type DirectRequest = { conversationId?: string; [field: string]: unknown };

/** On a board and in a conversation alike. */
export type PlaceActions = {
  /** From then on the window hears `onChatEvent` or `onDirectEvent`. */
  subscribe: [data: object, answer: undefined];
  unsubscribe: [data: object, answer: undefined];
  members: [data: object, answer: { members: Profile[]; me: string }];
  /** Without `user`, one's own. */
  profile: [data: { user?: string }, answer: { profile: Profile }];
  'profile-save': [data: ProfileFields, answer: unknown];
  typing: [data: object, answer: unknown];
  /** The newest messages, or those before that `seq`; with `thread`, the replies to that message. */
  list: [data: { thread?: string | undefined; before?: number | undefined }, answer: MessagePage];
  send: [data: NewMessage, answer: unknown];
  edit: [data: { id: string; text: string }, answer: unknown];
  delete: [data: { id: string }, answer: unknown];
  reaction: [data: { id: string; emoji: string; remove: boolean }, answer: unknown];
  /** Attaches files, after asking for them where there are no paths. `onChatProgress` tells how far it is. */
  upload: [data: { requestId: string; paths?: readonly string[] | undefined }, answer: Attachment[]];
  /** The same for the picture on the clipboard. */
  'paste-image': [data: { requestId: string }, answer: Attachment[]];
  /** The address of a video, for `loadable`. */
  video: [data: { id: string }, answer: string];
  /** A picture as a data address: as it is, or fitting into 640 × 480. */
  preview: [data: { id: string; large?: boolean }, answer: string];
  /** False when the user cancels. */
  download: [data: { id: string; name: string }, answer: boolean];
  'giphy-config': [data: object, answer: { key: string; canConfigure: boolean }];
  'giphy-connect': [data: { key: string }, answer: unknown];
};

export type ChatActions = PlaceActions & {
  presence: [data: Report, answer: { people: Presence[] }];
  'invite-call': [data: { users: readonly string[] }, answer: unknown];
  'call-status': [data: object, answer: { participants: unknown[]; enabled: boolean }];
  tasks: [data: object, answer: { tasks: Task[] }];
  'task-save': [data: NewTask, answer: unknown];
  'task-status': [data: { id: string; completed: boolean }, answer: unknown];
};

export type DirectActions = PlaceActions & {
  rename: [data: { name: string }, answer: { name: string }];
  /** All messages up to that `seq` have been read. */
  read: [data: { seq: number }, answer: unknown];
  leave: [data: object, answer: unknown];
};

/** What is about no conversation, or makes one. */
export type InboxActions = {
  inbox: [data: object, answer: { me: string; conversations: Conversation[] }];
  /** Those whose name contains `q`; the asking member isn't among them. */
  people: [data: { q: string }, answer: { people: { id: string; name: string; avatar: string }[] }];
  /** One person alone: the conversation that there is already, if any. */
  create: [data: { users: readonly string[]; name: string }, answer: { conversation: { id: string } }];
};

/** The emoji that the workspace has added; they are for all boards and conversations. */
export type EmojiActions = {
  'emoji-list': [data: object, answer: { items: { name: string }[] }];
  'emoji-image': [data: { name: string }, answer: { image: string }];
  'emoji-save': [data: { name: string; image: string }, answer: unknown];
};

/** What happens in a place, as the online service tells it. `boardId` is the id of the board or the conversation. */
export type ChatEvent = { boardId: string } & (
  | { type: 'connected' }
  /** A new message comes with these three; an edit, a deletion or a reaction without. */
  | { type: 'messages'; messageId?: string; senderId?: string; createdAt?: number }
  | { type: 'typing'; userId: string; name: string }
  | { type: 'members' }
  | { type: 'notifications' }
  | { type: 'presence'; people: Presence[] }
  | { type: 'canvas'; revision?: number }
  /** Somebody has joined the call of the board, or left it. */
  | { type: 'call' }
);
/** "open" when the user has clicked on the notice of a new message. */
export type DirectEvent = ChatEvent | { type: 'open'; conversation: Conversation };

/** How far an upload is. `boardId` is the id of the board or the conversation. */
export type ChatProgress = { boardId: string; requestId: string } & (
  | { pending: Attachment /** The id under which it was announced before. */; replaces?: string }
  | { name: string; loaded: number; total: number }
  | { completed: Attachment }
);
