// Calls from person to person: one window, which rings first. Never beside the call of a board.

import { randomUUID } from 'node:crypto';
import type { AccountEvents } from '../../cloud/core/account-events.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { answerActions, answerWindow, type Works, workingOn } from '../../core/answers.ts';
import { isolated } from '../../model/isolated.ts';
import { oneForAll } from '../../model/one-for-all.ts';
import type { Host, HostWindow } from '../../platform/host.ts';
import { callMembers, type DirectCallActions, directCallBridge } from '../bridge.ts';
import type { DirectCall, SeatNews } from '../calls.ts';
import { callRoutes, directCallRoutes } from '../routes.ts';
import type { BoardCalls } from './board-calls.ts';
import { withAddresses } from './call-servers.ts';
import { hearSeat } from './seat.ts';

/** In milliseconds; the service tells of each call at once. */
const lookEvery = 60_000;

export type DirectCallParts = {
  host: Pick<Host, 'open'>;
  api: Api;
  events: Pick<AccountEvents, 'hear'>;
  boardCalls: Pick<BoardCalls, 'isBusy' | 'window'>;
  /** Whether calls may ring. */
  callSounds(): boolean;
};

/**
 * `call` is replaced whenever `status` or `accept` brings newer news, and `left` reads its state
 * to choose how the call is given up. `clientId` stays the same, so that the service sees one seat
 * from `accept` to the last heartbeat.
 */
type Seat = {
  call: DirectCall;
  readonly clientId: string;
  /** Ends what the seat hears. */
  readonly over: AbortController;
  /**
   * Set by the first `join`; a page that joins again must not be told everything twice.
   */
  isHeard: boolean;
};

type Shown = { readonly seat: Seat; readonly asking: HostWindow };

export function directCalls({ host, api, events, boardCalls, callSounds }: DirectCallParts) {
  let connection: Seat | undefined;
  let window: HostWindow | undefined;
  const leaving = new Set<Promise<unknown>>();

  // Never rejects, even without a network, so the cleanup and the next look always follow.
  function leave(action: 'decline' | 'cancel' | 'end', { call, clientId }: Pick<Seat, 'call' | 'clientId'>): void {
    const done = ask(api, directCallRoutes[action], { call: call.id, body: { clientId } }).catch(() => {});
    leaving.add(done);
    // Somebody else may have rung meanwhile.
    void done.then(() => leaving.delete(done)).then(look);
  }

  async function open(conversationId: string): Promise<void> {
    // The id comes from a page and might not be a string at all, hence the conversion before the
    // test.
    if (!/^[0-9a-f-]{36}$/i.test(String(conversationId))) throw new Error('Open a direct conversation to call.');
    if (boardCalls.isBusy()) throw new Error('Leave your board call first.');
    const known = connection?.call;
    // The same person is calling at this moment: to call back is to answer.
    const isAnswer = known?.state === 'ringing' && !known.outgoing && known.conversationId === conversationId;
    // One call at a time: with any other call here, its window comes to the front and nothing new
    // is started. While that window is still opening there is nothing to show.
    if (known && !isAnswer) return window?.show();
    const id = randomUUID();
    const { call } = await ask(api, directCallRoutes.start, { body: { id, conversationId } });
    await show(call);
  }

  async function show(call: DirectCall): Promise<void> {
    // Reached when the seat was taken while `open` waited for the service, or when a call that
    // rings here already is called back. With the same id, its window is just shown.
    if (connection) {
      // Somebody else has rung meanwhile. Nobody may answer a call that has no window here.
      if (connection.call.id !== call.id) leave('cancel', { call, clientId: randomUUID() });
      return window?.show();
    }
    const seat: Seat = { call, clientId: randomUUID(), over: new AbortController(), isHeard: false };
    // Taken before the window opens, so that `open` and `look` find the seat occupied during the
    // wait.
    connection = seat;
    // Runs when the window closes, or when it could not be opened. After `finish` the connection
    // is already empty, so this only stops the hearing and doesn't tell the service a second time.
    const left = () => {
      seat.over.abort();
      if (connection !== seat) return;
      connection = window = undefined;
      const { state, outgoing } = seat.call;
      const isOpen = state === 'accepted';
      // An outgoing call that still rings gives "cancel", an incoming one that rings "decline",
      // and an accepted one "end", whoever has called.
      leave(outgoing && !isOpen ? 'cancel' : state === 'ringing' ? 'decline' : 'end', seat);
    };
    try {
      const shown = await host.open({
        page: 'direct-call',
        title: `${isolated(call.peer.name)} · Quillfen call`,
        size: { w: 800, h: 650 },
        least: { w: 420, h: 400 },
        background: '#101515',
        frame: true,
        isUnasked: !call.outgoing,
        themed: false,
        bridge: { name: 'privateCall', members: directCallBridge },
      });
      window = shown;
      shown.on('crashed', () => void shown.destroy());
      shown.on('closed', left);
    } catch (error) {
      // Without a window no "closed" will come, so the seat is given back here.
      left();
      throw error;
    }
  }

  /** Shows who rings, unless the user is in a call already. */
  const look = oneForAll(async () => {
    if (connection || boardCalls.isBusy()) return;
    try {
      const { calls } = await ask(api, directCallRoutes.calls, {});
      const incoming = calls.find(({ outgoing, state }) => !outgoing && state === 'ringing');
      // Asked again after the wait, because the user may have started a call meanwhile. Of several
      // who ring, the first is shown; `leave` looks again for the others.
      if (incoming && !connection && !boardCalls.isBusy()) await show(incoming);
    } catch {
      // Signed out, or without a network: nobody can call.
    }
  });

  /** Ends the call and closes the window, whatever the service says. */
  const finish =
    (action: 'decline' | 'cancel' | 'end') =>
    ({ seat, asking }: Shown) => {
      // Emptied before the window is gone: whatever its page still asks is refused by `shown`, and
      // the next call can already take the seat.
      connection = window = undefined;
      leave(action, seat);
      void asking.destroy();
      return undefined;
    };
  const actions: Works<Shown, DirectCallActions> = {
    bootstrap: ({ seat: { call, clientId } }) => ({ call, clientId, callSounds: callSounds() }),
    async status({ seat }) {
      // Kept on the seat, so that closing the window later acts on the latest state known.
      ({ call: seat.call } = await ask(api, directCallRoutes.call, { call: seat.call.id }));
      return { ...seat.call, callSounds: callSounds() };
    },
    async media({ asking }) {
      for (const device of ['microphone', 'camera'] as const) await asking.allow(device, true);
      return undefined;
    },
    async accept({ seat }) {
      const { call, clientId } = seat;
      const accepted = await ask(api, directCallRoutes.accept, { call: call.id, body: { clientId } });
      // Without this the state would stay "ringing" until the next `status`, and closing the
      // window would decline a call that was just accepted.
      seat.call = accepted.call;
      return accepted;
    },
    async join({ seat, asking }) {
      const { call, clientId, over } = seat;
      const joined = await ask(api, directCallRoutes.join, { call: call.id, body: { clientId } });
      const hear = (news: SeatNews) => asking.tell(directCallBridge.onNews.channel, news);
      // Not awaited, since it goes on until `over` is aborted. The flag follows without a wait
      // between, so two joins at once can't both start it.
      if (!seat.isHeard) void hearSeat(api, clientId, hear, over.signal);
      seat.isHeard = true;
      return { ...joined, servers: await withAddresses(joined.servers) };
    },
    heartbeat: ({ seat: { call, clientId } }) =>
      ask(api, directCallRoutes.heartbeat, { call: call.id, body: { clientId } }),
    // Seats of both kinds of call are signalled through the same route.
    signal: ({ seat }, { to, signal }) => ask(api, callRoutes.signal, { seat: seat.clientId, body: { to, signal } }),
    decline: finish('decline'),
    cancel: finish('cancel'),
    end: finish('end'),
    // Tells the service nothing itself: `left` does so when the window closes, with the action
    // that fits the state.
    close({ asking }) {
      void asking.destroy();
      return undefined;
    },
  };

  events.hear(({ type }) => {
    // Also on "connected", since somebody may have begun to ring before the events came through.
    if (type === 'calls' || type === 'connected') void look();
  });
  // The timer alone doesn't keep the process running.
  setInterval(look, lookEvery).unref();
  answerWindow(callMembers.openDirectCall, (_, conversationId) => open(conversationId));
  const shown = (asking: HostWindow): Shown => {
    if (asking !== window || !connection) throw new Error('Call unavailable.');
    return { seat: connection, asking };
  };
  answerActions(directCallBridge.action, workingOn(shown, actions));

  return {
    window: (): HostWindow | undefined => window,
    look,
    left: (): Promise<unknown> => Promise.all(leaving),
  };
}
