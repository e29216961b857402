// What has been loaded of a conversation: one page, oldest message first, which grows at both ends and never has a hole.

import type { Message, MessagePage } from './messages.ts';

/** Before anything has been read. */
export const emptyPage: MessagePage = { messages: [], hasMore: false };

/** Whether nothing can be missing between what was loaded before and a page of newer messages: their numbers have gaps. */
export function meets(loaded: MessagePage, newer: MessagePage): boolean {
  if (!loaded.messages.length || !newer.hasMore) return true;
  const ids = new Set(newer.messages.map(({ id }) => id));
  return loaded.messages.some(({ id }) => ids.has(id));
}

/**
 * What is loaded after the newest messages have been read again. Where messages between them are missing, only the newest
 * stay: the others come back as earlier ones.
 */
export function refreshed(loaded: MessagePage, newest: MessagePage): MessagePage {
  const first = newest.messages[0];
  if (!first || !meets(loaded, newest)) return newest;
  const older = loaded.messages.filter(({ seq }) => seq < first.seq);
  return {
    messages: [...older, ...newest.messages],
    hasMore: older.length ? loaded.hasMore : newest.hasMore,
  };
}

/** With older messages in front. */
export function extended(loaded: MessagePage, older: MessagePage): MessagePage {
  const first = loaded.messages[0]?.seq ?? Number.POSITIVE_INFINITY;
  return {
    messages: [...older.messages.filter(({ seq }) => seq < first), ...loaded.messages],
    hasMore: older.hasMore,
  };
}

/** With newer versions of messages that are there already. */
export function revised(loaded: MessagePage, versions: readonly Message[]): MessagePage {
  const byId = new Map(versions.map((message) => [message.id, message]));
  return { ...loaded, messages: loaded.messages.map((message) => byId.get(message.id) ?? message) };
}

/** Without the first ones, if there are more than `most`: they come back as earlier ones. */
export const shortened = (loaded: MessagePage, most: number): MessagePage =>
  loaded.messages.length > most ? { messages: loaded.messages.slice(-most / 2), hasMore: true } : loaded;
