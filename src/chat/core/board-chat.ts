// What the windows of a team board ask of its people and its messages, and how they hear what happens there.

import type { OpenBoard } from '../../boards/core/open-board.ts';
import type { With } from '../../bridge/bridge.ts';
import type { AccountEvents } from '../../cloud/core/account-events.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { keepHearing } from '../../cloud/core/events.ts';
import { accountRoutes } from '../../cloud/routes.ts';
import { type Handlers, type Works, workingOn } from '../../core/answers.ts';
import { isText } from '../../model/reading.ts';
import type { Report } from '../../people/presence.ts';
import { peopleRoutes, taskRoutes } from '../../people/routes.ts';
import type { NewTask } from '../../people/task.ts';
import type { HostWindow } from '../../platform/host.ts';
import { chatMembers } from '../bridge.ts';
import type { BoardChatActions, ChatActions, ChatEvent, EmojiActions } from '../requests.ts';
import { emojiRoutes } from '../routes.ts';
import { idOf, type Place, type PlaceRequests } from './place-requests.ts';

export type BoardChatOptions = {
  api: Api;
  events: AccountEvents;
  openBoard(): Pick<OpenBoard, 'team'>;
  /** The board whose call a window shows; undefined for all other windows. */
  callBoard?(window: HostWindow): string | undefined;
  requests: PlaceRequests;
  /** Hears everything that happens on the boards that windows have subscribed to. */
  heard?(event: ChatEvent): void;
};

/**
 * Requests about a board pass through `placeOf`, which ties them to the board that the asking
 * window shows. News comes the other way, over one stream per window that `subscribe` opens.
 */
export function boardChat({
  api,
  events,
  openBoard,
  callBoard,
  requests,
  heard,
}: BoardChatOptions): Handlers<BoardChatActions> {
  /** By window. */
  const streams = new Map<string, { window: HostWindow; board: string; end: AbortController }>();
  // The board of a call goes before the open one, so a call window keeps its board whatever is
  // open beside it.
  const boardOf = (window: HostWindow): string | undefined => callBoard?.(window) ?? openBoard().team?.id;

  // A window has one stream at most: asking again for the same board changes nothing, and another
  // board ends the stream before it.
  function subscribe(window: HostWindow, board: string): void {
    const known = streams.get(window.id);
    // The faces on the board and the messages beside it are in one window.
    if (known?.board === board) return;
    window.on('closed', () => unsubscribe(window));
    known?.end.abort();
    const end = new AbortController();
    streams.set(window.id, { window, board, end });
    // Asks afresh at each call, so the answer changes as soon as the window shows another board or
    // none.
    const isWanted = (): boolean => boardOf(window) === board;
    const tell = (event: object): void => {
      const news = { boardId: board, ...event } as ChatEvent;
      // The listener in this process hears the news before the window does.
      heard?.(news);
      window.tell(chatMembers.onChatEvent.channel, news);
    };
    void keepHearing(api, { board }, tell, end.signal, { isWanted }).then(() => {
      // A stream that was replaced may end after its successor has been entered. Comparing the
      // controllers keeps it from deleting the newer entry.
      if (streams.get(window.id)?.end === end) streams.delete(window.id);
    });
  }

  // Does nothing for a window without a stream, so it may be called more than once.
  function unsubscribe({ id }: HostWindow): void {
    streams.get(id)?.end.abort();
    streams.delete(id);
  }

  events.hear(({ type }) => {
    if (type !== 'account') return;
    // A sign-in that has expired is renewed beside the open board.
    for (const { window, board } of [...streams.values()]) {
      // The entry has to go first, because `subscribe` returns early for a board it already knows.
      // The loop runs over a copy: each round deletes an entry and adds it at the end of the map,
      // where a live loop would meet it again and again.
      unsubscribe(window);
      subscribe(window, board);
    }
  });

  // The shared requests are spread first, so an action of the same name below takes their place.
  const actions: Works<Place, With<{ boardId: string }, ChatActions>> = {
    ...requests,
    subscribe: ({ window, id }) => subscribe(window, id),
    unsubscribe: ({ window }) => unsubscribe(window),
    members: ({ id }) => ask(api, peopleRoutes.members, { board: id }),
    // Without a text for `user` the query stays empty, and the service is asked for no particular
    // person.
    profile: ({ id }, { user }) => ask(api, peopleRoutes.profile, { board: id, query: isText(user) ? { user } : {} }),
    'profile-save': (_, { boardId, ...fields }) => ask(api, accountRoutes.changeProfile, { body: fields }),
    'invite-call': ({ id }, { users }) =>
      ask(api, peopleRoutes.inviteToCall, { board: id, body: { users: users as string[] } }),
    'call-status': ({ id }) => ask(api, peopleRoutes.inCall, { board: id }),
    tasks: ({ id }) => ask(api, taskRoutes.tasks, { board: id }),
    'task-save': ({ id }, { boardId, ...task }) => ask(api, taskRoutes.save, { board: id, body: task as NewTask }),
    'task-status': ({ id }, { id: task, completed }) =>
      ask(api, taskRoutes.setCompleted, {
        ...{ board: id, task: idOf(task, 'Invalid task.') },
        body: { completed: completed === true },
      }),
    // Only these four fields are passed on, whatever else the page has sent. Call windows are
    // refused, as they have no canvas to report from.
    presence({ window, id }, data) {
      if (callBoard?.(window)) throw new Error('Canvas presence is unavailable in calls.');
      const { sessionId, cursor, view, selection } = data as Report;
      return ask(api, peopleRoutes.presence, { board: id, body: { sessionId, cursor, view, selection } });
    },
  };

  /** The workspace's emoji belong to no board. */
  const emoji: Handlers<EmojiActions> = {
    'emoji-list': () => ask(api, emojiRoutes.all, {}),
    'emoji-image': ({ name }) => ask(api, emojiRoutes.image, { name: String(name) }),
    'emoji-save': ({ name, image }) =>
      ask(api, emojiRoutes.add, { body: { name: name as string, image: image as string } }),
  };

  // The page names the board it means, and that has to be the one its window shows now. A request
  // from a page that still has the previous board in mind is thus refused and doesn't land on the
  // new one.
  function placeOf(window: HostWindow, { boardId }: { boardId: string }): Place {
    const id = boardOf(window);
    if (!id || id !== boardId)
      throw new Error(
        callBoard?.(window) ? 'This call belongs to another board.' : 'Open this team board before using its chat.',
      );
    return { kind: 'boards', id, window };
  }

  // The emoji handlers stay outside `workingOn`, so they answer without an open board.
  return { ...emoji, ...workingOn(placeOf, actions) };
}
