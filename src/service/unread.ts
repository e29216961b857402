// Answers wait in memory until they are read. Whoever asks again and again and never reads could fill it, and end the
// service for everybody.

import type { ServerResponse } from 'node:http';

/** In bytes. Smaller ones don't count. */
const notable = 1024 * 1024;
const mostUnread = 512 * 1024 * 1024;

/** Answers what hears of each answer that has been sent. When there are too many, those that have waited longest go. */
export function unreadAnswers(most = mostUnread): (response: ServerResponse) => void {
  const unread = new Set<ServerResponse>();
  return (response) => {
    if (response.writableLength < notable) return;
    unread.add(response);
    response.once('close', () => unread.delete(response));
    let size = 0;
    for (const each of [...unread].reverse()) if ((size += each.writableLength) > most) each.destroy();
  };
}
