// What the user has just done to messages, and the service has not confirmed yet: it is seen at once, whatever is read of
// the message meanwhile, and taken back if the service refuses.

import { sentence } from '../../../bridge/bridge.ts';
import { announcement } from '../../../page/announcement.ts';
import type { Message } from '../../messages.ts';
import { toggleReaction } from '../../reactions.ts';
import { askPlace } from '../ask-chat.ts';
import { context, me, members, showStatus } from '../state.ts';
import { messageOf, refresh, revise } from './loaded.ts';

/** Names the message. */
export const ownChange = announcement<string>();

const deleted = new Set<string>();
/** By message and emoji: whether the user wants to have reacted so. */
const wishes = new Map<string, Map<string, boolean>>();

/** The message as the user should see it; the same object while there is nothing to change. */
export function asSeen(message: Message): Message {
  if (deleted.has(message.id) && !message.deleted) return withoutContent(message);
  let { reactions } = message;
  for (const [emoji, isWanted] of wishes.get(message.id) ?? []) {
    const isThere = reactions.some((reaction) => reaction.emoji === emoji && !!reaction.mine);
    if (isThere !== isWanted) ({ reactions } = toggleReaction(reactions, emoji, ownName()));
  }
  return reactions === message.reactions ? message : { ...message, reactions };
}

const withoutContent = (message: Message): Message => ({
  ...message,
  ...{ deleted: true, text: '', files: [], gif: null, reactions: [] },
});
const ownName = (): string | undefined => members.find(({ id }) => id === me)?.name;

/** Gives a reaction, or takes it back. */
export async function react({ id }: Pick<Message, 'id'>, emoji: string): Promise<void> {
  const message = messageOf(id);
  const place = context;
  const waiting = wishes.get(id) ?? new Map<string, boolean>();
  if (!message || !place || waiting.has(emoji)) return;
  const { remove } = toggleReaction(asSeen(message).reactions, emoji);
  wishes.set(id, waiting.set(emoji, !remove));
  ownChange.tell(id);
  const isHere = (): boolean => context?.id === place.id;
  try {
    await askPlace('reaction', place, { id, emoji, remove });
    const now = messageOf(id);
    // Older messages aren't read again by themselves.
    if (now) revise(asSeen(now));
    if (isHere()) await refresh();
  } catch {
    if (isHere()) showStatus('Reaction could not be saved. Try again.', true);
  } finally {
    waiting.delete(emoji);
    if (!waiting.size) wishes.delete(id);
    ownChange.tell(id);
  }
}

export async function deleteMessage({ id }: Pick<Message, 'id'>): Promise<void> {
  const place = context;
  if (!place) return;
  deleted.add(id);
  ownChange.tell(id);
  const isHere = (): boolean => context?.id === place.id;
  try {
    await askPlace('delete', place, { id });
    const now = messageOf(id);
    if (now) revise(withoutContent(now));
    if (isHere()) await refresh();
  } catch (error) {
    deleted.delete(id);
    ownChange.tell(id);
    if (!isHere()) return;
    const again = { label: 'Retry delete', press: () => deleteMessage({ id }) };
    showStatus(`Delete failed: ${sentence(error)}`, true, { button: again });
  }
}
