// The call of each board, and what seats of any call tell each other.

import { eventRoutes } from '../../cloud/routes.ts';
import { member, viewer } from '../../cloud/service/guards.ts';
import { isObject, isText } from '../../model/reading.ts';
import { peopleRoutes } from '../../people/routes.ts';
import { Refusal } from '../../service/refusal.ts';
import { boardPlace } from '../../service/streams.ts';
import { type Handler, on, type Service } from '../../service/subject.ts';
import { directToken } from '../calls.ts';
import { callRoutes } from '../routes.ts';
import type { CallServersFor } from './call-servers.ts';
import type { Rooms } from './rooms.ts';

/** A description of a connection has some kilobytes. */
const longestSignal = 60_000;

/**
 * Seats live in the rooms that are handed in, under the place of the board; only the openers are
 * kept here, in memory, so a restart forgets them.
 */
export function boardCallHandlers(rooms: Rooms, { now }: Pick<Service, 'now'>, servers: CallServersFor): Handler[] {
  /** Who has opened the call of a board. */
  const openers = new Map<string, string>();
  return [
    on(peopleRoutes.inCall, viewer, ({ board }) => {
      // Seats are windows, not people: someone with two windows in the call has two seats, and the
      // map by user id makes one participant of them.
      const people = new Map(rooms.in(boardPlace(board.id)).map(({ userId: id, name }) => [id, { id, name }]));
      return { participants: [...people.values()], enabled: true };
    }),
    on(callRoutes.join, viewer, async ({ account, board, role, body }) => {
      const clientId = readClient((await body()).clientId);
      const room = boardPlace(board.id);
      // Must come before sit, after which the room is no longer empty. The first to come into an
      // empty room replaces the opener of an earlier call.
      if (!rooms.in(room).length) openers.set(board.id, account.id);
      rooms.sit(room, { clientId, userId: account.id, name: account.name });
      const canEnd = role === 'owner' || openers.get(board.id) === account.id;
      return { name: board.name, token: directToken(clientId), canEnd, servers: servers(account.id, now()) };
    }),
    on(callRoutes.heartbeat, viewer, async ({ account, board, body }) => {
      const clientId = readClient((await body()).clientId);
      // Sits down just as join does, but never names an opener.
      rooms.sit(boardPlace(board.id), { clientId, userId: account.id, name: account.name });
      return {};
    }),
    // Whoever may no longer open the board leaves as well.
    on(callRoutes.leave, member, async ({ account, body }) => {
      rooms.leave(readClient((await body()).clientId), account.id);
      return {};
    }),
    on(callRoutes.end, viewer, ({ account, board, role }) => {
      // The same rule as canEnd, asked again here because that answer only tells the page what to
      // offer.
      if (role !== 'owner' && openers.get(board.id) !== account.id)
        throw new Refusal(403, 'Only the owner of the board or who has started the call can end it for everyone.');
      rooms.end(boardPlace(board.id));
      return {};
    }),
    on(eventRoutes.seat, member, ({ account, path, query }) =>
      rooms.listen(path.seat, account.id, Number(query.after) || 0),
    ),
    on(callRoutes.signal, member, async ({ account, path, body }) => {
      const { to, signal } = await body(longestSignal);
      if (!isText(to, 100) || !isObject(signal)) throw new Refusal(400, 'Invalid signal.');
      // The seat in the path is the sender's, and the account goes along so that nobody can speak
      // from a seat of somebody else. What the signal contains isn't looked at, beyond its being
      // an object.
      rooms.signal(path.seat, account.id, to, signal);
      return {};
    }),
  ];
}

export function readClient(value: unknown): string {
  // The empty string counts as text, so it needs a check of its own.
  if (!isText(value, 100) || !value) throw new Refusal(400, 'Invalid call.');
  return value;
}
