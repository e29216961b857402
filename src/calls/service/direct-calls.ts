// Calls from person to person: who rings, and whether it was answered. What the two pages tell each other then goes by
// their seats, as in a board's call.

import { directPeer } from '../../chat/service/conversations.ts';
import { member } from '../../cloud/service/guards.ts';
import { isText } from '../../model/reading.ts';
import { Pace } from '../../service/pace.ts';
import { Refusal } from '../../service/refusal.ts';
import { accountPlace } from '../../service/streams.ts';
import { type Handler, on, type Service } from '../../service/subject.ts';
import { type DirectCall, type DirectCallState, directToken } from '../calls.ts';
import { directCallRoutes } from '../routes.ts';
import { readClient } from './board-calls.ts';
import type { CallServersFor } from './call-servers.ts';
import type { Rooms } from './rooms.ts';

/** In milliseconds. */
const longestRing = 60_000;
/** A caller asks every second whether somebody has answered. */
const lostCaller = 10_000;
const lostPeer = 30_000;
/** For whoever asks what became of it. */
const memory = 120_000;

type Side = {
  readonly id: string;
  readonly name: string;
  /** Both may have called each other; neither has to answer then. */
  hasCalled: boolean;
  /** The window that he talks in. */
  clientId?: string;
  /**
   * When this side last gave a sign of life. While the call rings only the caller's is looked at,
   * once it is accepted both.
   */
  heard: number;
};
type Call = {
  id: string;
  conversationId: string;
  state: DirectCallState;
  /**
   * When the state last changed: it measures the ringing at first and, once the call is over, how
   * long it is still remembered.
   */
  since: number;
  /**
   * The order decides who may answer, and it stays even when both have called.
   */
  sides: [caller: Side, called: Side];
};

export function directCallHandlers({ store, streams, now }: Service, rooms: Rooms, servers: CallServersFor): Handler[] {
  // Kept in memory only. No timer watches them: what is overdue ends when a request sweeps, so a
  // state read without `sweep` may be outdated.
  const calls = new Map<string, Call>();
  /** Each rings. */
  const pace = new Pace();

  const roomOf = ({ id }: Call): string => `direct:${id}`;
  // Each change of state after the start goes through here, since the age has to begin anew, the
  // seats have to go at the end, and both sides have to hear of it.
  function settle(call: Call, state: DirectCallState): void {
    call.state = state;
    call.since = now();
    if (state === 'over') rooms.end(roomOf(call));
    tell(call);
  }
  function tell({ sides }: Call): void {
    // The news does not say which call it is or what happened; the pages have to ask.
    for (const { id } of sides) streams.tell(accountPlace(id), { type: 'calls' });
  }

  /** Ends what nobody waits for any more, and forgets what has ended long ago. */
  function sweep(): void {
    const time = now();
    for (const call of calls.values()) {
      const age = time - call.since;
      if (call.state === 'over' && age > memory) calls.delete(call.id);
      // For example, a call that has rung for 61 seconds ends here, and so does one of 15 seconds
      // whose caller was last heard of 11 seconds ago. Its two minutes of memory start only now.
      const isLost =
        (call.state === 'ringing' && (age > longestRing || time - call.sides[0].heard > lostCaller)) ||
        (call.state === 'accepted' && call.sides.some(({ heard }) => time - heard > lostPeer));
      if (isLost) settle(call, 'over');
    }
  }

  const sideOf = (call: Call | undefined, account: string) => call?.sides.find(({ id }) => id === account);

  function find(id: string, account: string): { call: Call; side: Side } {
    // Before anything is renewed: whoever comes back after 31 silent seconds finds the accepted
    // call over and cannot revive it. Ended calls are still found for a while, so whoever needs a
    // live one has to check the state.
    sweep();
    const call = calls.get(id);
    const side = sideOf(call, account);
    if (!call || !side) throw new Refusal(404, 'This call has ended.');
    return { call, side };
  }

  // `side` has to be the very object from `call.sides`, since the peer is whichever is not
  // identical to it.
  const shown = (call: Call, side: Side): DirectCall => ({
    id: call.id,
    conversationId: call.conversationId,
    state: call.state,
    outgoing: side.hasCalled,
    peer: { name: call.sides.find((each) => each !== side)!.name },
  });

  // An unknown, foreign or ended call is no error here: there is nothing to stop, and the answer
  // is the same.
  const stop = (
    route: typeof directCallRoutes.end | typeof directCallRoutes.decline | typeof directCallRoutes.cancel,
  ) =>
    on(route, member, async ({ account, path, body }) => {
      const clientId = readClient((await body()).clientId);
      const call = calls.get(path.call);
      const side = sideOf(call, account.id);
      // Another window of the same person may have answered.
      const isElsewhere = side?.clientId !== undefined && side.clientId !== clientId;
      if (call && side && !isElsewhere && call.state !== 'over') settle(call, 'over');
      return {};
    });

  return [
    on(directCallRoutes.calls, member, ({ account }) => {
      sweep();
      return {
        calls: [...calls.values()].flatMap((call) => {
          const side = call.state !== 'over' && sideOf(call, account.id);
          return side ? [shown(call, side)] : [];
        }),
      };
    }),
    on(directCallRoutes.start, member, async ({ account, body }) => {
      const { id, conversationId } = await body();
      if (!isText(id, 100) || !id || !isText(conversationId, 100)) throw new Refusal(400, 'Invalid call.');
      const known = calls.get(id);
      // A start sent twice gets its call again, and before the pace is taken, so repeating costs
      // nothing. The id of a call between others is refused by `find`.
      if (known) return { call: shown(known, find(id, account.id).side) };
      const peer = directPeer(store, conversationId, account.id);
      if (!peer) throw new Refusal(404, 'Open a direct conversation to call.');
      pace.take(account.id, now());
      // Has to come before the search: otherwise a ring whose caller has been gone for 11 seconds
      // could be taken for a call in the opposite direction and accepted.
      sweep();
      const other = [...calls.values()].find(
        ({ state, sides: [caller, called] }) =>
          state === 'ringing' && caller.id === peer.id && called.id === account.id,
      );
      const heard = now();
      if (other) {
        const [, called] = other.sides;
        called.hasCalled = true;
        for (const side of other.sides) side.heard = heard;
        settle(other, 'accepted');
        // The id asked for is dropped; the page has to go on with the one in this answer.
        return { call: shown(other, called) };
      }
      // Whoever calls anew has given up before: nobody has to decline hundreds of calls.
      for (const each of calls.values())
        if (each.state === 'ringing' && each.sides[0].id === account.id && each.sides[1].id === peer.id)
          settle(each, 'over');
      const call: Call = {
        id,
        conversationId,
        state: 'ringing',
        since: heard,
        sides: [
          { id: account.id, name: account.name, hasCalled: true, heard },
          { ...peer, hasCalled: false, heard },
        ],
      };
      calls.set(id, call);
      tell(call);
      return { call: shown(call, call.sides[0]) };
    }),
    on(directCallRoutes.call, member, ({ account, path }) => {
      const { call, side } = find(path.call, account.id);
      side.heard = now();
      return { call: shown(call, side) };
    }),
    on(directCallRoutes.accept, member, async ({ account, path, body }) => {
      const clientId = readClient((await body()).clientId);
      // The body has been awaited before this, and nothing is awaited from here on: so two windows
      // that answer at once cannot both find the call ringing.
      const { call, side } = find(path.call, account.id);
      // Said again, since the answer was lost.
      if (call.state === 'accepted' && side.clientId === clientId) return { call: shown(call, side) };
      if (call.state !== 'ringing' || side !== call.sides[1])
        throw new Refusal(409, 'This call is not ringing any more.');
      side.clientId = clientId;
      // The called one may never have asked for this very call, and the list renews nothing. If he
      // answers after 40 seconds of ringing, his time from the start would already exceed the 30
      // seconds, and the next sweep would end the call.
      for (const each of call.sides) each.heard = now();
      settle(call, 'accepted');
      return { call: shown(call, side) };
    }),
    on(directCallRoutes.join, member, async ({ account, path, body }) => {
      const clientId = readClient((await body()).clientId);
      const { call, side } = find(path.call, account.id);
      // After `accept` only the window that answered fits. The caller has none yet, so the first
      // window he joins with becomes his; when both have called, this goes for either.
      if (call.state !== 'accepted' || (side.clientId !== undefined && side.clientId !== clientId))
        throw new Refusal(409, 'This call has ended.');
      side.clientId = clientId;
      side.heard = now();
      rooms.sit(roomOf(call), { clientId, userId: account.id, name: account.name });
      return { token: directToken(clientId), servers: servers(account.id, now()) };
    }),
    on(directCallRoutes.heartbeat, member, async ({ account, path, body }) => {
      const clientId = readClient((await body()).clientId);
      const { call, side } = find(path.call, account.id);
      // Stricter than `join`: a heartbeat cannot claim a side that has no window yet.
      if (call.state !== 'accepted' || side.clientId !== clientId) throw new Refusal(409, 'This call has ended.');
      side.heard = now();
      // Renews the seat, or takes it again if it had lapsed in the meantime.
      rooms.sit(roomOf(call), { clientId, userId: account.id, name: account.name });
      return {};
    }),
    stop(directCallRoutes.decline),
    stop(directCallRoutes.cancel),
    stop(directCallRoutes.end),
  ];
}
