// A core for the chat's page modules: it keeps the messages of a board and of a few conversations within the page.

import type { Conversation } from '../src/chat/conversations.ts';
import type { Message } from '../src/chat/messages.ts';
import type { ChatEvent } from '../src/chat/requests.ts';

type Data = { [field: string]: unknown } & { id?: string; boardId?: string; conversationId?: string };

const pageSize = 50;
const people = ['Noor', 'Ilse', 'Matteo'].map((name) => ({ id: name, name }));
export const me = 'Noor';
export const boardPlace = { id: 'board', name: 'Salt & Clay' };
export const conversations: Conversation[] = [];

const messages = new Map<string, Message[]>();
/** Each action that was asked for, in order. */
export const asked: string[] = [];
/** Actions that fail, with their sentences and what the service says; and those that wait until they are taken out again. */
export const failing = new Map<string, string | { error: string; status: number }>();
export const waiting = new Set<string>();

/** What counts as read: by conversation or thread, up to which message. */
export const reads: [place: string, seq: number][] = [];

const listeners = new Map<string, Set<(news: unknown) => void>>();
export function tell(name: string, news: unknown): void {
  for (const listener of listeners.get(name) ?? []) listener(news);
}

/** Data addresses. */
export const pictures = {
  preview: `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"/>')}`,
  avatar: '',
};

let count = 0;
/** Long ago: the messages of a test are all of one day, also of one that runs at midnight. */
const noon = new Date(2026, 2, 9, 12).getTime();

/** Somebody writes, in the first board or another place. */
export function say(author: string, text: string, more: Partial<Message> = {}, place = boardPlace.id): Message {
  const message: Message = {
    ...{ id: `m${++count}`, seq: count * 10, userId: author, author, text, createdAt: noon + count },
    ...{ editedAt: null, deleted: false, mine: author === me, parentId: null, replies: 0 },
    ...{ files: [], gif: null, reactions: [], ...more },
  };
  const all = messages.get(place) ?? [];
  messages.set(place, [...all, message]);
  const parent = all.find(({ id }) => id === message.parentId);
  if (parent) parent.replies++;
  return message;
}

/** Tells the page that there is something new. */
export const ring = (boardId = boardPlace.id): void =>
  tell('onChatEvent', { boardId, type: 'messages' } satisfies ChatEvent);

const actions: Record<string, (place: string, data: Data) => unknown> = {
  members: () => ({ members: people.map((each) => ({ ...each, avatar: pictures.avatar })), me }),
  profile: (_, { user }) => ({
    profile: { id: user, name: user, avatar: '', email: '', website: '', socials: '[]' },
  }),
  inbox: () => ({ me, conversations }),
  'emoji-list': () => ({ items: [] }),
  'giphy-config': () => ({ key: '', canConfigure: false }),
  people: () => ({ people: people.filter(({ id }) => id !== me).map((each) => ({ ...each, avatar: '' })) }),
  list(place, { thread, before = Number.POSITIVE_INFINITY }) {
    const all = (messages.get(place) ?? []).filter(
      ({ parentId, seq }) => parentId === (thread ?? null) && seq < (before as number),
    );
    return { messages: structuredClone(all.slice(-pageSize)), hasMore: all.length > pageSize };
  },
  send: (place, { id, text, parentId }) =>
    void say(me, text as string, { id: id!, parentId: (parentId as string) ?? null }, place),
  edit: (place, { id, text }) => change(place, id, { text: text as string, editedAt: Date.now() }),
  delete: (place, { id }) => change(place, id, { text: '', deleted: true, files: [], reactions: [] }),
  reaction(place, { id, emoji, remove }) {
    const reactions = remove ? [] : [{ emoji: emoji as string, count: 1, mine: true, people: '["Noor"]' }];
    change(place, id, { reactions });
  },
  preview: () => pictures.preview,
  read: (place, { seq, thread }) => void reads.push([(thread as string) ?? place, seq as number]),
  rename: (_, { name }) => ({ name }),
  create: (_, { users, name }) => ({ conversation: meet(users as string[], name as string) }),
};

/** A conversation of the user with these people. */
export function meet(users: readonly string[], name = '', unread = 0): Conversation {
  const kind = users.length > 1 ? 'group' : 'direct';
  const members = [me, ...users].map((id) => ({ id, name: id, avatar: '' }));
  const newest = { lastId: null, lastAt: null, senderId: null };
  const conversation = {
    id: users.join(),
    kind,
    name: name || users.join(', '),
    members,
    unread,
    readSeq: 0,
    ...newest,
  } as const;
  conversations.push(conversation);
  return conversation;
}

function change(place: string, id: string | undefined, to: Partial<Message>): void {
  const message = messages.get(place)?.find((each) => each.id === id);
  Object.assign(message!, to);
}

async function answer(action: string, data: Data = {}): Promise<unknown> {
  asked.push(action);
  while (waiting.has(action)) await new Promise((resolve) => setTimeout(resolve, 5));
  const error = failing.get(action);
  if (error) return { ok: false, ...(typeof error === 'string' ? { error } : error) };
  return { ok: true, value: actions[action]?.(data.conversationId ?? data.boardId ?? '', data) };
}

Object.assign(globalThis, {
  board: new Proxy(
    { chat: answer, direct: answer, notifications: async () => ({ ok: true, value: { sounds: true } }) },
    {
      has: () => true,
      get(own, name: string) {
        if (name in own || typeof name !== 'string') return own[name as 'chat'];
        if (!name.startsWith('on')) return async () => ({ ok: true, value: null });
        return (listener: (news: unknown) => void) => {
          listeners.set(name, (listeners.get(name) ?? new Set()).add(listener));
          return () => listeners.get(name)!.delete(listener);
        };
      },
    },
  ),
});
