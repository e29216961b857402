// What pages ask about the people and the messages of a team board, through `board.chat(action, data)`, and of a
// conversation, through `board.direct(action, data)`. What pages hear of both.

import type { With } from '../bridge/bridge.ts';
import type { Profile, ProfileFields } from '../cloud/routes.ts';
import type { Presence, Report } from '../people/presence.ts';
import type { NewTask, Task } from '../people/task.ts';
import type { Conversation } from './conversations.ts';
import type { Attachment, MessagePage, NewMessage } from './messages.ts';

/** On a board and in a conversation alike. */
export type PlaceActions = {
  /** From then on the window hears `onChatEvent` or `onDirectEvent`. */
  subscribe(): void;
  unsubscribe(): void;
  members(): { members: Profile[]; me: string };
  /** Without `user`, one's own. */
  profile(data: { user?: string }): { profile: Profile };
  'profile-save'(data: ProfileFields): unknown;
  typing(): unknown;
  /** The newest messages, or those before that `seq`; with `thread`, the replies to that message. */
  list(data: { thread?: string | undefined; before?: number | undefined }): MessagePage;
  send(data: NewMessage): unknown;
  edit(data: { id: string; text: string }): unknown;
  delete(data: { id: string }): unknown;
  reaction(data: { id: string; emoji: string; remove: boolean }): unknown;
  /** Attaches files, after asking for them where there are no paths. `onChatProgress` tells how far it is. */
  upload(data: { requestId: string; paths?: readonly string[] | undefined }): Attachment[];
  /** The same for the picture on the clipboard. */
  'paste-image'(data: { requestId: string }): Attachment[];
  /** The address of a video, for `loadable`. */
  video(data: { id: string }): string;
  /** A picture as a data address: as it is, or fitting into 640 × 480. */
  preview(data: { id: string; large?: boolean }): string;
  /** False when the user cancels. */
  download(data: { id: string; name: string }): boolean;
  'giphy-config'(): { key: string; canConfigure: boolean };
  'giphy-connect'(data: { key: string }): unknown;
};

export type ChatActions = PlaceActions & {
  presence(data: Report): { people: Presence[] };
  'invite-call'(data: { users: readonly string[] }): unknown;
  'call-status'(): { participants: unknown[]; enabled: boolean };
  tasks(): { tasks: Task[] };
  'task-save'(data: NewTask): unknown;
  'task-status'(data: { id: string; completed: boolean }): unknown;
};

export type DirectActions = PlaceActions & {
  rename(data: { name: string }): { name: string };
  /** All messages up to that `seq` have been read, in that thread or beside all threads. */
  read(data: { seq: number; thread?: string | undefined }): unknown;
  leave(): unknown;
};

/** What is about no conversation, or makes one. */
export type InboxActions = {
  inbox(): { me: string; conversations: Conversation[] };
  /** Those whose name contains `q`; the asking member isn't among them. */
  people(data: { q: string }): { people: { id: string; name: string; avatar: string }[] };
  /** One person alone: the conversation that there is already, if any. */
  create(data: { users: readonly string[]; name: string }): { conversation: { id: string } };
};

/** The emoji that the workspace has added; they are for all boards and conversations. */
export type EmojiActions = {
  'emoji-list'(): { items: { name: string }[] };
  'emoji-image'(data: { name: string }): { image: string };
  'emoji-save'(data: { name: string; image: string }): unknown;
};

/** What pages ask through `board.chat` and `board.direct`. */
export type BoardChatActions = With<{ boardId: string }, ChatActions> & EmojiActions;
export type ConversationActions = With<{ conversationId: string }, DirectActions> & InboxActions;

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
