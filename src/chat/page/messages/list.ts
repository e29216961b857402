// The messages of a conversation or of a thread, oldest first, with the days between them.

import { setChildren } from '../../../page/children.ts';
import { make } from '../../../page/elements.ts';
import type { MessagePage } from '../../messages.ts';
import { chatDayLabel } from '../../naming.ts';
import { runInChat } from '../state.ts';
import { type Follow, followEnd } from './follow.ts';
import { loadEarlier } from './loaded.ts';
import { type MessageRow, messageRow, type Shown } from './message.ts';

export type MessageList = {
  readonly element: HTMLElement;
  readonly follow: Follow;
  readonly rows: ReadonlyMap<string, MessageRow>;
  /** `after` answers what stands below a message, such as its thread; without an id, what stands above them all. */
  draw(page: Omit<MessagePage, 'messages'> & { messages: readonly Shown[] }, after?: (id?: string) => Element[]): void;
};

export function messageList(isThread: boolean, changed: () => void): MessageList {
  const content = make('div', { className: 'bc-rows' });
  const element = make('div', { className: 'bc-list', tabIndex: -1 }, content);
  element.ariaLabel = isThread ? 'Thread replies' : 'Board messages';
  const follow = followEnd(element, content, changed);
  const rows = new Map<string, MessageRow>();
  let days = new Map<string, HTMLElement>();

  const earlier = make('button', { type: 'button', className: 'bc-earlier small' }, 'Load earlier messages');
  earlier.addEventListener(
    'click',
    runInChat(async () => {
      earlier.disabled = true;
      follow.leave();
      await loadEarlier(isThread).finally(() => (earlier.disabled = false));
    }),
  );
  const divider = make('div', { className: 'bc-day' }, 'Replies');
  const empty = make('p', { className: 'bc-empty' });
  empty.textContent = isThread
    ? 'Keep the conversation going. Replies stay in this thread.'
    : 'A place to talk it through. Share ideas, ask a question, or drop a file for the team.';

  return {
    element,
    follow,
    rows,
    draw({ messages, hasMore }, after) {
      const now = Date.now();
      const shownDays = new Map<string, HTMLElement>();
      const wanted: Element[] = [...(hasMore ? [earlier] : []), ...(isThread ? [divider] : [])];
      wanted.push(...(after?.() ?? []));
      const gone = new Set(rows.keys());
      let last = '';
      if (!messages.length) wanted.push(empty);
      for (const message of messages) {
        const day = chatDayLabel(message.createdAt, now);
        if (day !== last && !isThread) {
          const label = days.get(day) ?? make('div', { className: 'bc-day', role: 'separator' }, day);
          if (!shownDays.has(day)) wanted.push(label);
          shownDays.set(day, label);
        }
        last = day;
        const row = rows.get(message.id) ?? messageRow(message);
        rows.set(message.id, row);
        gone.delete(message.id);
        if (row.message !== message) row.draw(message);
        wanted.push(row.element, ...(after?.(message.id) ?? []));
      }
      days = shownDays;
      for (const id of gone) {
        rows.get(id)!.stop();
        rows.delete(id);
      }
      follow.during(() => setChildren(content, wanted));
    },
  };
}
