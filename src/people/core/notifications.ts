// The notifications of the signed-in member, from all boards: the core asks for them, so that there is one list, one
// sound and one notice, however many windows show them.

import { join } from 'node:path';
import type { Canvas } from '../../boards/core/canvas.ts';
import type { OpenBoard } from '../../boards/core/open-board.ts';
import { ask } from '../../cloud/core/ask.ts';
import type { Session } from '../../cloud/core/session.ts';
import type { MemberNotification } from '../../cloud/notification.ts';
import type { Handlers } from '../../core/answers.ts';
import { oneForAll } from '../../model/one-for-all.ts';
import { fields } from '../../model/reading.ts';
import type { Host, HostWindow } from '../../platform/host.ts';
import { peopleMembers } from '../bridge.ts';
import { goneText, noticeText } from '../notification-text.ts';
import type { NotificationActions, Preferences, ShownNotifications } from '../requests.ts';
import { notificationRoutes } from '../routes.ts';
import { SoundPolicy } from '../sound-policy.ts';
import { notificationPreferences } from './preferences.ts';

export type NotificationOptions = {
  host: Pick<Host, 'notice'>;
  profile: string;
  session: Pick<Session, 'api' | 'user' | 'accountId' | 'onChange'>;
  canvas: Pick<Canvas, 'window' | 'show'>;
  openBoard(): Pick<OpenBoard, 'team'>;
  /** Puts a team board on the canvas; false when the canvas stays as it is. */
  showBoard(id: string): Promise<boolean>;
  /** Plays the sound. */
  ring(): void;
  /** The member has been let into another board. */
  boardsChanged(): void;
};

export type Notifications = ReturnType<typeof notificationService>;

/** In milliseconds. The service tells when there is something new; the pause is for what gets lost. */
const [firstLook, pause] = [1500, 60_000];
/** An event that comes later tells nothing new. */
const longestDelay = 30_000;
/** Whoever comes back to a long list finds the rest in it. */
const mostNotices = 5;
const audible: ReadonlySet<string> = new Set(['mention', 'board-mention', 'task']);

export function notificationService(options: NotificationOptions) {
  const { host, session, canvas, openBoard, showBoard, ring, boardsChanged } = options;
  const preferences = notificationPreferences(join(options.profile, 'notification-preferences.json'));
  const policy = new SoundPolicy();
  const windows = new Set<HostWindow>();
  const unread = new Map<'boards' | 'direct', number>();

  /** Whose notifications these are. */
  let me: string | undefined;
  let list: MemberNotification[] = [];
  /** Nothing before the first look: what was there already is no news. */
  let seen: Set<string> | undefined;
  /** Ends what belongs to the last account. */
  let account = new AbortController();
  let told = '';

  const tell = (channel: string, news: unknown): void => {
    for (const window of [canvas.window(), ...windows]) window.tell(channel, news);
  };

  const shown = (): ShownNotifications => ({
    notifications: list,
    me: me ?? null,
    isUnread: [...unread.values()].some((count) => count > 0),
  });

  function show(): void {
    const text = JSON.stringify(shown());
    if (text === told) return;
    told = text;
    tell(peopleMembers.onNotifications.channel, shown());
  }

  /** A page that loads again, because another account is there, knows nothing. */
  function keepTold(window: HostWindow): void {
    const tellAll = (): void => window.tell(peopleMembers.onNotifications.channel, shown());
    window.on('loaded', tellAll);
    tellAll();
  }

  function forget(): void {
    account.abort();
    account = new AbortController();
    me = seen = undefined;
    list = [];
    unread.set('boards', 0);
    show();
  }

  const offer = (message: string): void => {
    // This clock stands still while the computer sleeps, and so what was heard before isn't heard again after.
    if (policy.accept(`message:${message}`, preferences.get().sounds, performance.now())) ring();
  };

  /** True when the user clicked it. */
  async function notice(title: string, body: string): Promise<boolean> {
    if (!preferences.get().enabled) return false;
    const isClicked = await host.notice({ title, body }, account.signal).catch(() => false);
    return isClicked && canvas.show();
  }

  async function announce(news: MemberNotification): Promise<void> {
    if (await notice(news.board_name, noticeText(news))) await open(news.id);
  }

  function take(owner: string, notifications: MemberNotification[]): void {
    if (me && me !== owner) forget();
    me = owner;
    list = notifications;
    const waiting = list.filter(({ read_at }) => !read_at);
    unread.set('boards', waiting.length);
    const news = seen ? waiting.filter(({ id }) => !seen?.has(id)) : [];
    seen = new Set([...(seen ?? []), ...list.map(({ id }) => id)]);
    show();
    if (news.some(({ kind }) => kind === 'board-added')) boardsChanged();
    for (const { kind, message_id } of news) if (audible.has(kind)) offer(message_id);
    for (const each of news.slice(0, mostNotices)) void announce(each).catch(() => {});
  }

  /** Counts the questions; the answer to an older one may come last. */
  let [asked, taken] = [0, 0];

  async function fetchList(): Promise<MemberNotification[]> {
    const { signal } = account;
    const number = ++asked;
    try {
      const answer = await ask(session.api, notificationRoutes.notifications, {});
      // It was asked in the name of somebody who has left.
      if (signal.aborted) throw new Error('This notification is no longer available.');
      if (number > taken) {
        taken = number;
        take(answer.me, answer.notifications);
      }
      return answer.notifications;
    } catch (error) {
      if (!signal.aborted && [401, 403].includes(Number(fields(error)['status']))) forget();
      throw error;
    }
  }

  /** What happens during a look may be missing in its answer, so then there is another one. */
  const look = oneForAll(() => fetchList().catch(() => {}));

  /** The one that the user has opened last. */
  let wanted: unknown;

  async function open(id: unknown): Promise<undefined> {
    wanted = id;
    const found = (await fetchList()).find((each) => each.id === id);
    if (wanted !== id) return;
    if (!found) throw new Error('This notification is no longer available.');
    const { record, board_id } = found;
    if (found.kind === 'table-assignment' && !record?.available) throw new Error(goneText(record));
    if (openBoard().team?.id !== board_id && !(await showBoard(board_id))) return;
    if (wanted !== id) return;
    // Should it fail, the user still gets where he wants to, and finds it unread.
    await ask(session.api, notificationRoutes.read, { body: { id: found.id } }).catch(() => {});
    // The chat may be in a window of its own, and shows messages there.
    if (found.kind !== 'mention') canvas.show();
    tell(peopleMembers.onNotificationOpened.channel, found);
    void look();
  }

  const actions: Handlers<NotificationActions> = {
    settings: preferences.get,
    list: async () => ({ notifications: await fetchList(), ...preferences.get() }),
    preferences: (chosen) => {
      const written = preferences.set(chosen);
      tell(peopleMembers.onSoundSettings.channel, preferences.get());
      return written;
    },
    async read({ id }) {
      await ask(session.api, notificationRoutes.read, { body: { id: String(id) } });
    },
    open: ({ id }) => open(id),
    stay: () => void (wanted = undefined),
  };

  session.onChange(() => {
    if (session.user()?.id !== me) {
      unread.clear();
      forget();
    }
    void look();
  });

  return {
    actions,

    /** Begins to look for news. */
    start(): void {
      keepTold(canvas.window());
      setTimeout(look, firstLook).unref();
      setInterval(look, pause).unref();
    },

    /** Takes every event of boards and conversations: new messages can be heard, and the list is renewed at once. */
    async heard({ type, messageId, senderId, createdAt }: HeardEvent): Promise<unknown> {
      // After a pause of the stream, something may have been missed.
      if (type === 'notifications' || type === 'connected') return look();
      if (!messageId || !senderId || !createdAt || Date.now() - Number(new Date(createdAt)) > longestDelay) return;
      if (senderId !== (me ?? (await session.accountId()))) offer(messageId);
    },

    /** How many conversations have unread messages. */
    setUnread(source: 'direct', count: number): void {
      unread.set(source, Math.max(0, count));
      show();
    },

    /** A silent notice of the system, if the user wants any. True when he clicked it; the board's window is up then. */
    notice: ({ title, body }: { title: string; body: string }) => notice(title, body),

    settings: (): Preferences => preferences.get(),

    /** Another window that shows notifications, until it closes. */
    alsoTell(window: HostWindow): void {
      windows.add(window);
      window.on('closed', () => windows.delete(window));
      keepTold(window);
    },
  };
}

/** Of the events that boards and conversations send, those with these fields tell of a new message. */
type HeardEvent = { type?: string; messageId?: string; senderId?: string; createdAt?: number | string };
