// The messages of a conversation or of a thread, oldest first, with the days between them.

import { setChildren } from '../../../page/children.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { type Follow, followEnd } from '../../../page/follow-end.ts';
import { pressedOnce } from '../../../page/results.ts';
import { chatDayLabel } from '../../naming.ts';
import { changeOf } from '../composer/drafts.ts';
import { runInChat } from '../state.ts';
import { resumeEdit } from './edit.ts';
import { loadEarlier, root } from './loaded.ts';
import { type MessageRow, messageRow, type Shown } from './message.ts';

export type MessageList = {
  readonly element: HTMLElement;
  readonly follow: Follow;
  readonly rows: ReadonlyMap<string, MessageRow>;
  /** Another conversation follows. */
  begin(): void;
  /** Has a message in the page, however far up it stands. Answers whether there is such a one. */
  reach(id: string | undefined): boolean;
  /** `after` answers what stands below a message, such as its thread; without an id, what stands above them all. */
  draw(page: ShownPage, after?: (id?: string) => Element[]): void;
};
type ShownPage = {
  readonly messages: readonly Shown[];
  readonly hasMore: boolean;
  /** The service has answered. */
  readonly isRead: boolean;
};

/** So many messages are in the page at first, and come when the user scrolls up to the first of them. */
const step = 50;
/** Who follows a conversation for days has no more than so many in the page. */
const most = 200;
/** In pixels, from the upper edge. */
const soon = 1500;

export function messageList(isThread: boolean, changed: () => void): MessageList {
  const content = make('div', { className: 'bc-rows' });
  const element = make('div', { className: 'bc-list', tabIndex: -1, role: 'log' }, content);
  element.ariaLabel = isThread ? 'Thread replies' : 'Board messages';
  const follow = followEnd(element, content, changed);
  const rows = new Map<string, MessageRow>();
  let days = new Map<string, HTMLElement>();
  /** The first message in the page, when there are others above it. */
  let first: string | undefined;
  let hasBegun = false;
  let last: Parameters<MessageList['draw']> = [{ messages: [], hasMore: false, isRead: false }];

  const firstOf = (messages: readonly Shown[]): number => {
    const at = messages.findIndex(({ id }) => id === first);
    return at < 0 && (first || !hasBegun) ? Math.max(0, messages.length - step) : Math.max(0, at);
  };
  const drawFrom = (at: number): void => {
    const [{ messages }] = last;
    first = at > 0 ? messages[at]?.id : undefined;
    draw(...last);
  };
  element.addEventListener(
    'scroll',
    () => {
      if (first && element.scrollTop < soon) drawFrom(firstOf(last[0].messages) - step);
    },
    { passive: true },
  );

  const rowOf = (message: Shown): MessageRow => {
    const row = messageRow(message);
    resumeEdit(row);
    rows.set(message.id, row);
    return row;
  };

  const readEarlier = runInChat(async (button: HTMLButtonElement) => {
    follow.leave();
    await pressedOnce(button, () => loadEarlier(isThread));
  });
  const earlier = button('Load earlier messages', readEarlier, { className: 'bc-earlier small' });
  const divider = make('div', { className: 'bc-day' }, 'Replies');
  const empty = make('p', { className: 'bc-empty' });
  empty.textContent = isThread
    ? 'Keep the conversation going. Replies stay in this thread.'
    : 'A place to talk it through. Share ideas, ask a question, or drop a file for the team.';

  function draw(page: ShownPage, after?: (id?: string) => Element[]): void {
    const isNew = page !== last[0];
    last = [page, after];
    const { length } = page.messages;
    const before = firstOf(page.messages);
    const at = isNew && length - before > most && follow.isFollowing() ? length - step : before;
    const messages = at ? page.messages.slice(at) : page.messages;
    first = at ? messages[0]!.id : undefined;
    hasBegun ||= messages.length > 0;
    const now = Date.now();
    const shownDays = new Map<string, HTMLElement>();
    const wanted: Element[] = [...(page.hasMore && !first ? [earlier] : []), ...(isThread ? [divider] : [])];
    wanted.push(...(after?.() ?? []));
    const gone = new Set(rows.keys());
    // Replies begin on the day of their message.
    let lastDay = isThread && root ? chatDayLabel(root.createdAt, now) : '';
    if (!messages.length && page.isRead) wanted.push(empty);
    for (const message of messages) {
      const day = chatDayLabel(message.createdAt, now);
      if (day !== lastDay) {
        const label = days.get(day) ?? make('div', { className: 'bc-day', role: 'separator' }, day);
        if (!shownDays.has(day)) wanted.push(label);
        shownDays.set(day, label);
      }
      lastDay = day;
      const row = rows.get(message.id) ?? rowOf(message);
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
  }

  return {
    element,
    follow,
    rows,
    draw,
    begin() {
      first = undefined;
      hasBegun = false;
      // Somebody may have gone on with it in another window.
      for (const [id, row] of rows)
        if (row.form || changeOf(id) !== undefined) {
          row.stop();
          rows.delete(id);
        }
    },
    reach(id) {
      const at = last[0].messages.findIndex((message) => message.id === id);
      if (at >= 0 && !rows.has(id!)) drawFrom(Math.max(0, at - step / 2));
      return at >= 0;
    },
  };
}
