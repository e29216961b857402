// The call of a team board, in a window of its own: there is one at most. Its page gets the microphone, the camera and
// a picture of the screen only after it has asked for each, and the seat goes back when the window closes.

import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { OpenBoard } from '../../boards/core/open-board.ts';
import { unsentMembers } from '../../chat/bridge.ts';
import type { PlayerFrames } from '../../chat/core/player-frames.ts';
import type { Unsent } from '../../chat/snapshot.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { answerActions, answerWindow, type Works, workingOn } from '../../core/answers.ts';
import { hearFullscreen } from '../../core/fullscreen.ts';
import { isolated } from '../../model/isolated.ts';
import type { Host, HostWindow, SharedView } from '../../platform/host.ts';
import { callHost } from '../../platform/server.ts';
import { type CallActions, type Connection, callBridge, callChatBridge, callMembers, type Source } from '../bridge.ts';
import { isDirect } from '../calls.ts';
import { callRoutes } from '../routes.ts';
import { withAddresses } from './call-servers.ts';
import { hearSeat } from './seat.ts';

export type CallParts = {
  host: Pick<Host, 'open' | 'sharing'>;
  /** Films in its chat. */
  players: PlayerFrames;
  api: Api;
  openBoard(): Pick<OpenBoard, 'team'>;
  /** It shows the chat beside the board, and hears where that is now. */
  canvas(): HostWindow;
  /** Hears of the window before it shows anything. */
  opened(window: HostWindow): void;
  /** The call has been left. */
  left(): void;
  /** The user talks to somebody in another window. */
  isElsewhere(): boolean;
};

/** In milliseconds: how long a choice counts. */
const choiceLasts = 15_000;
/** The service may still be about to open or to close the call. */
const joinPause = 400;
const mostJoins = 8;
/** A page that has been silent for so long isn't in the call any more. */
const longestSilence = 45_000;

const deviceOf = { audio: 'microphone', video: 'camera' } as const;

export type BoardCalls = ReturnType<typeof boardCalls>;

type Seat = { readonly joined: Connection; readonly asking: HostWindow };

export function boardCalls({ host, players, api, openBoard, canvas, opened, left, isElsewhere }: CallParts) {
  let connection: Connection | Pick<Connection, 'boardId' | 'clientId'> | undefined;
  let window: HostWindow | undefined;
  /** What has been written in its chat, which goes on beside the board. */
  let unsent: Unsent | undefined;
  let sources: readonly Source[] = [];
  let chosen: { id: string; until: number } | undefined;
  let view: SharedView | undefined;
  /** When the page has last said that it is in the call. */
  let beaten = 0;
  /** Seats that are being given back. */
  const leaving = new Set<Promise<unknown>>();

  const tellChat = (active: boolean, boardId: string): void =>
    canvas().tell(callMembers.onCallChat.channel, { active, boardId, unsent });

  const tellUnsent = (unsent: Unsent | null): void =>
    canvas().tell(unsentMembers.onUnsentElsewhere.channel, { window: 'call', unsent });

  function leave({ boardId: board, clientId }: Pick<Connection, 'boardId' | 'clientId'>): void {
    const done = ask(api, callRoutes.leave, { board, body: { clientId } }).catch(() => {});
    leaving.add(done);
    void done.then(() => leaving.delete(done)).then(left);
  }

  async function join(board: string, clientId: string): Promise<Connection> {
    for (let tries = 1; ; tries++) {
      try {
        const joined = await ask(api, callRoutes.join, { board, body: { clientId } });
        return { ...joined, boardId: board, clientId, servers: await withAddresses(joined.servers) };
      } catch (error) {
        if (tries === mostJoins || !(error as Error).message.includes('call is starting or closing')) throw error;
        await wait(joinPause);
      }
    }
  }

  function forgetChoice(): void {
    sources = [];
    chosen = undefined;
    view?.stop();
    view = undefined;
  }

  async function open(boardId: string): Promise<true> {
    if (!boardId || openBoard().team?.id !== boardId) throw new Error('Open this team board before joining its call.');
    if (window) {
      if (connection?.boardId !== boardId) throw new Error('Leave your current call before joining another board.');
      await window.show();
      return true;
    }
    if (connection) throw new Error('A call is already connecting.');
    if (isElsewhere()) throw new Error('Leave your direct call first.');
    const seat = { boardId, clientId: randomUUID() };
    connection = seat;
    try {
      const joined = await join(boardId, seat.clientId);
      connection = joined;
      forgetChoice();
      await show(joined);
      return true;
    } catch (error) {
      const opened = window as HostWindow | undefined;
      if (opened) await opened.destroy();
      else {
        connection = undefined;
        leave(seat);
      }
      throw error;
    }
  }

  async function show(joined: Connection): Promise<void> {
    const shown = await host.open({
      page: 'call',
      title: `${isolated(joined.name)} · Board call`,
      size: { w: 880, h: 660 },
      least: { w: 550, h: 420 },
      background: '#1c2025',
      frame: false,
      mayShow: players,
      ...(!isDirect(joined.token) && { hosts: [callHost] }),
      bridge: [
        { name: 'callBridge', members: callBridge },
        { name: 'board', members: callChatBridge },
      ],
    });
    window = shown;
    opened(shown);
    const over = new AbortController();
    const { boardId: board, clientId } = joined;
    beaten = Date.now();
    const sit = async () =>
      Date.now() - beaten < longestSilence && ask(api, callRoutes.heartbeat, { board, body: { clientId } });
    void hearSeat(api, clientId, (news) => shown.tell(callBridge.onNews.channel, news), over.signal, sit);
    hearFullscreen(shown, (isFull) => shown.tell(callBridge.onFullscreen.channel, isFull));
    shown.on('crashed', () => void shown.destroy());
    shown.on('closed', () => {
      over.abort();
      tellChat(false, joined.boardId);
      tellUnsent(null);
      window = connection = unsent = undefined;
      forgetChoice();
      leave(joined);
    });
    tellChat(true, joined.boardId);
  }

  const actions: Works<Seat, CallActions> = {
    bootstrap: ({ joined }) => joined,
    heartbeat({ joined: { boardId: board, clientId } }) {
      beaten = Date.now();
      return ask(api, callRoutes.heartbeat, { board, body: { clientId } });
    },
    signal: ({ joined }, { to, signal }) =>
      ask(api, callRoutes.signal, { seat: joined.clientId, body: { to, signal } }),
    async end({ joined, asking }) {
      await ask(api, callRoutes.end, { board: joined.boardId });
      void asking.destroy();
      return true;
    },
    leave({ asking }) {
      void asking.destroy();
      return true;
    },
    async fullscreen({ asking }, on) {
      await asking.setFullscreen(on === true);
      return on === true;
    },
    async minimize({ asking }) {
      await asking.minimize();
      return true;
    },
    async media({ asking }, device) {
      if (!Object.hasOwn(deviceOf, device)) throw new Error('Invalid media device.');
      await asking.allow(deviceOf[device], true);
      return true;
    },
    async sources({ asking }) {
      const found = await host.sharing.list(asking);
      sources = found.map(({ id, name, thumbnail }) => {
        const picture = Buffer.from(thumbnail).toString('base64');
        return { id, name, thumbnail: `data:image/png;base64,${picture}` };
      });
      return [...sources];
    },
    share(_, id) {
      if (!sources.some((source) => source.id === id)) throw new Error('Choose a screen or window again.');
      chosen = { id, until: Date.now() + choiceLasts };
      sources = [];
      return true;
    },
    async capture() {
      const choice = chosen;
      chosen = undefined;
      if (!choice || choice.until < Date.now()) throw new Error('Choose a screen or window again.');
      view?.stop();
      view = undefined;
      const next = await host.sharing.open(choice.id);
      if (window) view = next;
      else next.stop();
      return true;
    },
    async picture() {
      if (!view) throw new Error('Nothing is shared.');
      return view.next();
    },
    'stop-capture'() {
      view?.stop();
      view = undefined;
      return true;
    },
  };

  answerWindow(callMembers.openCall, (_, boardId) => open(boardId));
  answerWindow(callChatBridge.keepUnsent, (asking, next) => {
    if (asking !== window) return;
    unsent = next;
    tellUnsent(next);
  });
  const seatOf = (asking: HostWindow): Seat => {
    if (asking !== window || !connection || !('token' in connection)) throw new Error('Call unavailable.');
    return { joined: connection, asking };
  };
  answerActions(callBridge.action, workingOn(seatOf, actions));

  return {
    window: (): HostWindow | undefined => window,
    boardId: (): string | undefined => connection?.boardId,
    /** In a call, or about to be. */
    isBusy: (): boolean => !!connection,
    /** The board whose call this window shows. */
    boardOf: (asking: HostWindow): string | undefined => (asking === window ? connection?.boardId : undefined),
    /** Resolves when the service has been told of every call that was left. */
    left: (): Promise<unknown> => Promise.all(leaving),
  };
}
