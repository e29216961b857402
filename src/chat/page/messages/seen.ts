// What the user has seen: messages that stood in view of a window that he uses. Only those count as read.

import { call } from '../../../page/results.ts';
import { notifications } from '../../../people/page/news.ts';
import type { Message } from '../../messages.ts';
import { conversations } from '../inbox.ts';
import { isListOpen } from '../navigation/navigation.ts';
import { type ChatContext, context, isOpen, isPassing } from '../state.ts';
import { main, revise, root, thread } from './loaded.ts';

/** In milliseconds: whoever has touched nothing for so long may have gone. */
const absence = 60_000;
let touchedAt = Date.now();

export const isWatched = (): boolean =>
  isOpen() &&
  !isPassing() &&
  !isListOpen &&
  !document.hidden &&
  document.hasFocus() &&
  Date.now() - touchedAt < absence;

/** Hears whatever the user does in this window. */
export function whenUsed(work: () => void): void {
  const note = (): void => {
    touchedAt = Date.now();
    work();
  };
  for (const type of ['pointermove', 'pointerdown', 'wheel', 'keydown', 'focus'])
    addEventListener(type, note, { capture: true, passive: true });
}

/** By conversation, or its thread: the number up to which all has been read, as far as the service was told from here. */
const marks = new Map<string, number>();
/** After another account has signed in. */
export const forgetMarks = (): void => marks.clear();

const keyOf = ({ id }: ChatContext, thread = ''): string => `${id} ${thread}`;
const markOf = (place: ChatContext): number =>
  Math.max(marks.get(keyOf(place)) ?? 0, conversations.find(({ id }) => id === place.id)?.readSeq ?? 0);
const isNews =
  (mark: number) =>
  ({ seq, mine, deleted }: Message): boolean =>
    seq > mark && !mine && !deleted;

/** The first message that is to be read, or else that has replies to be read, among those that are loaded. */
export const firstUnread = (): Message | undefined =>
  context?.kind
    ? (main.messages.find(isNews(markOf(context))) ?? main.messages.find(({ unreadReplies }) => unreadReplies))
    : undefined;

/** Does the service count anything there that hasn't been read, loaded or not? */
export function isAnyUnread(): boolean {
  const known = context?.kind && conversations.find(({ id }) => id === context?.id);
  // It may not know yet what has been read just now.
  return !!known && known.unread > 0 && (known.readSeq ?? 0) >= markOf(known);
}

/** The service has been told of these already, or is about to be. */
const mentionsRead = new Set<string>();
const mentions = () =>
  notifications().filter(
    ({ id, kind, board_id, read_at }) =>
      kind === 'mention' && !read_at && board_id === context?.id && !mentionsRead.has(id),
  );

/** Is there anything that a look could find? */
export const hasUnseen = (): boolean =>
  !!firstUnread() || !!root?.unreadReplies || isAnyUnread() || mentions().length > 0;

/** These stand in view: of the conversation, or of its open thread. */
export function sawMessages(ids: ReadonlySet<string>, threadId?: string): void {
  const place = context;
  if (!place) return;
  for (const { id, message_id } of mentions())
    if (ids.has(message_id)) {
      mentionsRead.add(id);
      call(board.notifications('read', { id })).catch(() => mentionsRead.delete(id));
    }
  if (!place.kind) return;
  const key = keyOf(place, threadId);
  const mark = threadId ? (marks.get(key) ?? 0) : markOf(place);
  const last = (threadId ? thread : main).messages.findLast((message) => ids.has(message.id) && isNews(mark)(message));
  if (!last) return;
  marks.set(key, last.seq);
  call(board.direct('read', { conversationId: place.id, seq: last.seq, thread: threadId })).then(
    () => {
      if (threadId && root?.id === threadId && last === thread.messages.at(-1)) revise({ ...root, unreadReplies: 0 });
    },
    () => marks.delete(key),
  );
}
