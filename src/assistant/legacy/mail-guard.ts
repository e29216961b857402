// Lets the model read only what searches of the same request have found: its own ideas of ids lead nowhere.

import { fields, isList } from '../../model/reading.ts';
import type { Execute } from './read-failure.ts';

/**
 * Status 400 marks a refusal by the guard itself: the wrapped call was never made.
 */
const refuse = (message: string): never => {
  throw Object.assign(new Error(message), { status: 400 });
};

/** What a search or a thread lists. */
export const listed = (result: unknown): readonly { id: string; threadId?: string }[] => {
  // A list under messages wins over one under emails. With neither the answer is an empty list, so
  // such a result makes no id readable. The entries themselves are cast, not checked.
  const { messages, emails } = fields(result);
  const list = isList(messages) ? messages : isList(emails) ? emails : [];
  return list as readonly { id: string; threadId?: string }[];
};

/**
 * The sets belong to one guarded function, so each request needs its own, or ids found for one
 * would open mails to another.
 */
export function mailGuard(execute: Execute): Execute {
  const messages = new Set<unknown>();
  const threads = new Set<unknown>();
  /** Of each query, the pages that are known to follow. */
  const pages = new Set<string>();
  // JSON ties a token to its query: token 10 of lamps is kept as ["lamps","10"], and the same
  // token with chairs isn't found.
  const pageOf = (query: unknown, token: unknown): string => JSON.stringify([query, token]);

  return async (name, args) => {
    const { id, query, pageToken } = args;
    if (name === 'list_email_thread' && !threads.has(id))
      refuse('Use a thread ID returned by the current Gmail search.');
    if (name === 'read_email' && !messages.has(id))
      refuse(
        'This email ID was not returned by the current search. Search Gmail again and copy an exact returned message id; do not use a thread id or invent an id.',
      );
    if (name === 'search_email' && pageToken && !pages.has(pageOf(query, pageToken)))
      refuse(
        'This page token does not belong to the current search query. Start that query without a page token, then use its returned nextPageToken unchanged.',
      );
    const result = await execute(name, args);
    // A mail's own content must not add ids, so it returns before the learning below.
    if (name === 'read_email') return result;
    // Threads teach ids too, so a reply that no search matched can be read once its thread is
    // listed.
    for (const message of listed(result)) {
      messages.add(message.id);
      if (message.threadId) threads.add(message.threadId);
    }
    const { nextPageToken } = result;
    if (name === 'search_email' && nextPageToken) pages.add(pageOf(query, nextPageToken));
    return result;
  };
}
