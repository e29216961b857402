// The conversations of the signed-in member, and who of the others is there, as the core tells them.

import { announcement } from '../../page/announcement.ts';
import { call } from '../../page/results.ts';
import type { Conversation, Inbox } from '../conversations.ts';

export let conversations: readonly Conversation[] = [];
/** Whose they are; nothing while nobody is signed in, or before the first look. */
export let inboxMember: string | null = null;
export let online: ReadonlySet<string> = new Set();

/** Whoever was signed in last: what is left of him is for nobody else. */
let last: string | null = null;

export const inboxChanged = announcement();
/** Somebody else has signed in, or nobody is any more: nothing of the one before may stay. */
export const memberChanged = announcement();

export const isOnline = (id: string | undefined): boolean => !!id && online.has(id);

/** Those who were there stay so when the answer doesn't say. */
export function heardInbox({ me, conversations: next, online: there }: Inbox & { online?: readonly string[] }): void {
  const before = inboxMember;
  const shown = inShort();
  [inboxMember, conversations, online] = [me, next, there ? new Set(there) : online];
  const isOther = me ? !!last && me !== last : !!before;
  last = me ?? last;
  if (isOther) memberChanged.tell();
  if (inShort() !== shown) inboxChanged.tell();
}

/** All of it, but of each picture no more than tells it from others. */
const inShort = (): string =>
  JSON.stringify([inboxMember, conversations, [...online]], (key, value) =>
    key === 'avatar' ? `${value.length} ${value.slice(-24)}` : value,
  );

/** Without an answer, what was known stays. */
export async function readInbox(): Promise<void> {
  heardInbox(await call(board.direct('inbox')));
}
