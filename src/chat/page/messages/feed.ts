// The messages of the conversation that is shown, with the open thread under the message that it belongs to.

import { hearAll } from '../../../page/announcement.ts';
import { button, signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import type { ListPlace } from '../../../page/follow-end.ts';
import { nextFrame } from '../../../page/frames.ts';
import { icon } from '../../../page/icons.ts';
import { dayBegan } from '../../../page/new-day.ts';
import { emptyPage } from '../../message-pages.ts';
import type { MessagePage } from '../../messages.ts';
import { arrived, forgetSent, outgoingChanged, outgoingIn, sent } from '../composer/outgoing.ts';
import { inboxChanged } from '../inbox.ts';
import { navigationChanged } from '../navigation/navigation.ts';
import { context, contextChanged, isOpen, stateChanged, threadId } from '../state.ts';
import { installActions } from './actions.ts';
import { closeQuestion } from './edit.ts';
import { messageList } from './list.ts';
import {
  leaveThread,
  loadEarlier,
  main,
  pagesChanged,
  readAround,
  refresh,
  refreshDone,
  root,
  setReadingAbove,
  thread,
} from './loaded.ts';
import type { MessageRow, Shown } from './message.ts';
import { asSeen, ownChange } from './own-changes.ts';
import { firstUnread, hasUnseen, isAnyUnread, isWatched, sawMessages, whenUsed } from './seen.ts';

export type Feed = {
  readonly element: HTMLElement;
  /** Brings a message into the middle, and marks it for a moment; false when it isn't there. */
  show(id: string): boolean;
  /** The panel has come into view. */
  opened(): void;
  /** Reads again what the user sees further up: somebody has changed a message. */
  renew(): void;
  /** Remembers where the user is. */
  keepPlace(): void;
};

/** Where the user was in each conversation. */
export const places = new Map<string, ListPlace>();

/** What has been read, and behind it what is still on its way there. */
function withOutgoing({ messages }: MessagePage, thread: string | undefined): Shown[] {
  arrived(messages.map(({ id }) => id));
  return [...messages.map(asSeen), ...(context ? outgoingIn(context.id, thread) : [])];
}

/** In milliseconds. */
const markedFor = 4000;
/** Who comes back after weeks begins no further up than so many pages, unless it is an old question that has an answer. */
const [mostPages, mostToQuestion] = [8, 50];

export function messageFeed(): Feed {
  const leave = (): void => {
    leaveThread();
    void refresh();
  };
  const back = button('Back to conversation', leave, { className: 'bare small', ariaLabel: 'Exit thread' });
  back.prepend(icon('left'));
  const latest = button('↓ Latest messages', () => list.follow.latest(), {
    className: 'bc-latest small',
    ariaLabel: 'Jump to latest messages',
  });
  const paintLatest = (): void => {
    const isAbove = !list.follow.isFollowing();
    latest.hidden = !isAbove || !!threadId;
    setReadingAbove(isAbove);
  };
  const list = messageList(false, paintLatest);
  const replies = messageList(true, () => {});
  const close = signButton('close', 'Close thread', leave, { className: 'small' });
  const area = make('section', { className: 'bc-thread', ariaLabel: 'Thread' });
  area.append(make('header', {}, make('span', {}, 'Thread'), close), replies.element);
  const element = make('section', { className: 'bc-feed' });
  element.append(make('header', {}, make('span', {}, 'Conversation'), back), list.element, latest);
  installActions(element, ({ dataset }) => rowOf(dataset['message']!));

  const rowOf = (id: string): MessageRow | undefined => replies.rows.get(id) ?? list.rows.get(id);

  /** The thread that the lists show, whether its replies have come, and where the user was before it opened. */
  let shownThread: string | undefined;
  let hasReplies = false;
  let before: ListPlace | undefined;

  /** The message stands at the top, and all of its thread below it; of a high one only the end. */
  const makeRoom = (): void => {
    const row = list.rows.get(threadId ?? '')?.element;
    area.style.setProperty('--root', `${row?.offsetHeight ?? 0}px`);
    list.follow.reveal(row ?? area, 0);
    if (!endsInView()) list.follow.reveal(area, 1);
    isInView = true;
  };
  const endsInView = (): boolean =>
    area.getBoundingClientRect().bottom < list.element.getBoundingClientRect().bottom + 1;
  /** The user hasn't scrolled away from the thread. */
  let isInView = true;
  list.element.addEventListener('scroll', () => (isInView = endsInView()), { passive: true });
  /** Its picture may still come, and so may replies. */
  const sizes = new ResizeObserver(() => isInView && makeRoom());

  const draw = (): void => {
    const id = threadId;
    const isOther = id !== shownThread;
    if (isOther && id && !shownThread) before = list.follow.place();
    shownThread = id;
    if (id) list.follow.leave();
    const messages = withOutgoing(main, undefined);
    // A thread may belong to an older message than those that are loaded.
    if (id && root && !messages.some((message) => message.id === id)) messages.unshift(asSeen(root));
    const above = id && (root ? id : undefined);
    list.draw({ ...main, messages, isRead: main !== emptyPage }, (each) => (id && each === above ? [area] : []));
    if (id) replies.draw({ ...thread, messages: withOutgoing(thread, id), isRead: thread !== emptyPage });
    back.hidden = !id;
    const isComing = !!id && !hasReplies && thread !== emptyPage;
    hasReplies = thread !== emptyPage;
    if (isComing && !isOther) makeRoom();
    if (isOther) {
      sizes.disconnect();
      const row = id ? list.rows.get(id)?.element : undefined;
      for (const each of [row, area]) if (each) sizes.observe(each);
      if (id) {
        list.reach(id);
        replies.follow.latest();
        makeRoom();
      } else list.follow.restore(before);
    }
    paintLatest();
  };
  /** Messages may have come that nobody has watched: what is unread begins further up than the list stands. */
  let isBack = true;
  let isFresh = false;
  let pagesRead = 0;
  const look = (): void => {
    if (!context || !isWatched()) {
      isBack = true;
      return;
    }
    // Until the newest have come, nobody knows what is unread.
    if (!isFresh || !hasUnseen()) return;
    if (isBack && !threadId) {
      const first = firstUnread();
      const isAbove = first ? first === main.messages[0] : isAnyUnread();
      if (isAbove && main.hasMore && pagesRead++ < (first ? mostPages : mostToQuestion)) {
        void loadEarlier(false).catch(() => {});
        return;
      }
      // It may have come only now, and is still to be drawn.
      if (first && !list.reach(first.id)) return;
      const row = first && list.rows.get(first.id)?.element;
      if (row && !list.follow.inView().includes(first.id)) list.follow.reveal(row, 0);
    }
    isBack = false;
    sawMessages(new Set(list.follow.inView()));
    if (threadId) sawMessages(new Set(replies.follow.inView()), threadId);
  };
  const looking = { measure: look };
  const lookSoon = (): void => nextFrame(looking);
  whenUsed(lookSoon);
  for (const each of [list, replies]) each.element.addEventListener('scroll', lookSoon, { passive: true });

  const work = {
    draw() {
      if (!isOpen()) return;
      draw();
      lookSoon();
    },
  };
  /** A conversation is shown anew, where the user left it. */
  const begin = (): void => {
    shownThread = undefined;
    isBack = true;
    isFresh = false;
    // Only what comes from now on is news to whoever listens.
    list.element.ariaBusy = 'true';
    pagesRead = 0;
    closeQuestion(element);
    list.begin();
    draw();
    const place = context && places.get(context.id);
    list.reach(place?.message);
    list.follow.restore(place);
  };
  /** Names and pictures of people. */
  const people = {
    draw() {
      for (const rows of [list.rows, replies.rows]) for (const row of rows.values()) row.draw(row.message);
    },
  };
  const latestOf = (): void => {
    (threadId ? replies : list).follow.latest();
    if (threadId) makeRoom();
  };
  const keepPlace = (id: string): void => {
    places.set(id, (shownThread && before) || list.follow.place());
  };
  hearAll([pagesChanged, ownChange, outgoingChanged, dayBegan], () => nextFrame(work));
  sent.hear(latestOf);
  refreshDone.hear(({ id }) => {
    forgetSent(id);
    isFresh = id === context?.id;
    nextFrame(work);
    requestAnimationFrame(() => requestAnimationFrame(() => (list.element.ariaBusy = 'false')));
  });
  navigationChanged.hear(lookSoon);
  hearAll([stateChanged, inboxChanged], () => nextFrame(people));
  contextChanged.hear((left) => {
    if (!isOpen()) return;
    if (left) keepPlace(left.id);
    begin();
  });

  return {
    element,
    show(id) {
      draw();
      (threadId ? replies : list).reach(id);
      const row = rowOf(id)?.element;
      if (!row) return false;
      (threadId ? replies : list).follow.reveal(row, 0.5);
      row.classList.add('found');
      setTimeout(() => row.classList.remove('found'), markedFor);
      return true;
    },
    opened: begin,
    renew() {
      const { message } = list.follow.place();
      if (message) void readAround(message).catch(() => {});
    },
    keepPlace: () => context && keepPlace(context.id),
  };
}
