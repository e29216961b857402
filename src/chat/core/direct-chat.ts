// Conversations between people: the inbox that every window shows, and the one conversation that is open.

import { setTimeout as wait } from 'node:timers/promises';
import type { With } from '../../bridge/bridge.ts';
import type { AccountEvents } from '../../cloud/core/account-events.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { keepHearing } from '../../cloud/core/events.ts';
import { accountRoutes } from '../../cloud/routes.ts';
import { type Handlers, type Works, workingOn } from '../../core/answers.ts';
import { oneForAll } from '../../model/one-for-all.ts';
import { isText } from '../../model/reading.ts';
import type { Notifications } from '../../people/core/notifications.ts';
import type { HostWindow } from '../../platform/host.ts';
import { directMembers } from '../bridge.ts';
import type { Conversation, ShownInbox } from '../conversations.ts';
import type { ChatEvent, ConversationActions, DirectActions, DirectEvent, InboxActions } from '../requests.ts';
import { conversationRoutes } from '../routes.ts';
import { inboxReader } from './inbox.ts';
import type { Place, PlaceRequests } from './place-requests.ts';

export type DirectChatOptions = {
  api: Api;
  events: AccountEvents;
  canvas(): HostWindow;
  /** The chat's own window, while there is one. */
  chatWindow?(): HostWindow | undefined;
  requests: PlaceRequests;
  notifications: Pick<Notifications, 'heard' | 'setUnread' | 'notice'>;
};

/** In milliseconds. News come by the account's stream; this is for those that it can't bring. */
const pollEvery = 60_000;
/** In milliseconds, from a message to the system's notice of it. */
const glance = 1000;

/**
 * `look` reads the inbox, compares it with the state kept here and tells the windows. Events of
 * the account, a timer and successful actions merely cause another look. The stream of the open
 * conversation runs beside this.
 */
export function directChat(options: DirectChatOptions): Handlers<ConversationActions> {
  const { api, events, canvas, chatWindow, requests, notifications } = options;
  const readInbox = inboxReader(api);
  // Put together anew for each message, because the chat's own window may come and go.
  const windows = (): HostWindow[] => [canvas(), chatWindow?.()].filter((window) => window !== undefined);
  const tellAll = (channel: string, news: ShownInbox | DirectEvent): void => {
    for (const window of windows()) window.tell(channel, news);
  };

  // One for all windows: subscribing from one window ends the stream that another had.
  let stream: { window: HostWindow; conversation: string; end: AbortController } | undefined;
  let me: string | undefined;
  /** The newest message of each conversation, as of the last look; unknown before the first one of a member. */
  let newest: Map<string, string | null> | undefined;
  /** The conversations with something to read. */
  let unread = new Set<string>();
  /** Counts the changes of the account: what was asked before one is nobody's business after it. */
  let turn = 0;

  function subscribe(window: HostWindow, conversation: string): void {
    unsubscribe();
    const end = new AbortController();
    stream = { window, conversation, end };
    // A closed window ends its stream. The listener is taken off again when the stream is over for
    // whatever reason, or one would remain after every change of conversation.
    const stopWatching = window.on('closed', () => end.abort());
    const tell = (event: object): void => {
      const news = { boardId: conversation, ...event } as ChatEvent;
      void notifications.heard(news);
      window.tell(directMembers.onDirectEvent.channel, news);
    };
    void keepHearing(api, { conversation }, tell, end.signal).finally(stopWatching);
  }

  function unsubscribe(): void {
    stream?.end.abort();
    stream = undefined;
  }

  // A failed look is dropped here. The state stays as it was, and the next event or the timer
  // brings another try.
  const poll = oneForAll(() => look().catch(() => {}));

  async function look(): Promise<void> {
    // Kept so that an answer can be recognized as too old: if the account changed while the inbox
    // was on its way, `turn` has moved on and nothing of the answer is used.
    const asked = turn;
    const inbox = await readInbox().catch((error) => {
      if ([401, 403].includes(error.status)) signedOut();
      throw error;
    });
    if (asked !== turn) return;
    const { conversations } = inbox;
    unread = new Set(conversations.flatMap(({ id, unread }) => (unread ? id : [])));
    notifications.setUnread('direct', conversations.filter(({ unread }) => unread > 0).length);
    // Another member than at the last look. On the very first look `me` is undefined, and a stream
    // that is already open is left alone. Clearing `newest` keeps old messages from being
    // announced.
    if (inbox.me !== me) {
      if (me !== undefined) unsubscribe();
      me = inbox.me;
      newest = undefined;
    }
    // Taken before `newest` is replaced, since news is what differs from the look before. Without
    // an earlier look there is nothing to compare, and nothing is announced.
    const known = newest;
    newest = new Map(conversations.map(({ id, lastId }) => [id, lastId]));
    if (known) for (const conversation of conversations) if (isNews(conversation, known)) void announce(conversation);
    tellAll(directMembers.onDirectInbox.channel, inbox);
  }

  // If "a" was the last message known and the inbox now says "b", that is news, unless it is one's
  // own or already read. A conversation missing from `known` gives undefined, so its first message
  // counts as well.
  const isNews = ({ id, lastId, senderId, unread }: Conversation, known: ReadonlyMap<string, string | null>): boolean =>
    !!lastId && lastId !== known.get(id) && senderId !== me && unread > 0;

  async function announce(conversation: Conversation): Promise<void> {
    const { kind, name, lastId, senderId, lastAt } = conversation;
    void notifications.heard({ messageId: lastId!, senderId: senderId!, createdAt: lastAt! });
    // Whoever looks at the conversation has read it by then.
    await wait(glance, undefined, { ref: false });
    // `unread` may have been replaced by a later look during the wait. Reading the conversation
    // causes such a look, and signing out empties the set, so neither leaves a notice behind.
    if (!unread.has(conversation.id)) return;
    const body = kind === 'direct' ? 'New direct message' : 'New group message';
    if (!(await notifications.notice({ title: name, body }))) return;
    tellAll(directMembers.onDirectEvent.channel, { type: 'open', conversation });
  }

  /** Nothing of the account stays. */
  function signedOut(): void {
    // Already signed out, or not yet known: polls that keep failing don't tell the windows the
    // same empty inbox each time.
    if (me === undefined) return;
    unsubscribe();
    me = newest = undefined;
    unread.clear();
    notifications.setUnread('direct', 0);
    tellAll(directMembers.onDirectInbox.channel, { me: null, conversations: [], online: [] });
  }

  const general: Handlers<InboxActions> = {
    inbox: readInbox,
    people: ({ q }) => ask(api, conversationRoutes.people, { query: { q: isText(q) ? q : '' } }),
    create: ({ users, name }) =>
      thenPoll(ask(api, conversationRoutes.create, { body: { users: users as string[], name: String(name ?? '') } })),
  };
  // These need a conversation, which `placeOf` checks first. The entries after the spread win, so
  // `send` here replaces the one from `requests` and adds a look at the inbox.
  const actions: Works<Place, With<{ conversationId: string }, Omit<DirectActions, 'unsubscribe'>>> = {
    ...requests,
    subscribe: ({ window, id }) => subscribe(window, id),
    members: ({ id }) => ask(api, conversationRoutes.members, { conversation: id }),
    profile: ({ id }, { user }) =>
      ask(api, conversationRoutes.profile, { conversation: id, query: { user: isText(user) ? user : '' } }),
    'profile-save': (_, { conversationId, ...fields }) => ask(api, accountRoutes.changeProfile, { body: fields }),
    rename: ({ id }, { name }) =>
      thenPoll(ask(api, conversationRoutes.rename, { conversation: id, body: { name: name as string } })),
    read: ({ id }, { seq, thread }) =>
      thenPoll(
        ask(api, conversationRoutes.read, {
          conversation: id,
          body: { seq: seq as number, thread: isText(thread) ? thread : undefined },
        }),
      ),
    leave: ({ id }) => thenPoll(ask(api, conversationRoutes.leave, { conversation: id })),
    send: (place, data) => thenPoll(requests.send(place, data)),
  };

  // Looks at the inbox after a success, without making the caller wait for it. A failure goes on
  // to the caller and causes no look.
  async function thenPoll<T>(answer: Promise<T>): Promise<T> {
    const value = await answer;
    void poll();
    return value;
  }

  const timer = setInterval(poll, pollEvery);
  timer.unref();
  events.hear(({ type }) => {
    if (type === 'account') {
      // Must come before the poll below, so that a look begun for the previous account is thrown
      // away when its answer arrives.
      turn++;
      unsubscribe();
    }
    if (['account', 'connected', 'inbox', 'members'].includes(type)) void poll();
  });

  function placeOf(window: HostWindow, { conversationId: id }: { conversationId: string }): Place {
    // The id comes from a page, so it must be 36 characters of hex digits and dashes before it is
    // used. Lower case gives one conversation one spelling.
    if (!isText(id) || !/^[\da-f-]{36}$/i.test(id)) throw new Error('Choose a conversation.');
    return { kind: 'conversations', id: id.toLowerCase(), window };
  }

  // `unsubscribe` stands outside `workingOn`, as it takes no conversation id that could be
  // checked.
  return { ...general, ...workingOn(placeOf, actions), unsubscribe };
}
