// Who sits in which call at this moment, and what their pages tell each other to get connected. Nothing of it is
// stored: when the service starts anew, each seat's next heartbeat brings it back.

import type { ServerResponse } from 'node:http';
import { Refusal } from '../../service/refusal.ts';
import { Reply } from '../../service/reply.ts';
import { longestLine } from '../../service/streams.ts';
import type { Service } from '../../service/subject.ts';
import { mostSeats, type Seat, type SeatNews } from '../calls.ts';

/** In milliseconds after the last heartbeat; sooner for those who don't even listen any more. */
const lapse = 60_000;
const lapseUnheard = 25_000;
/** Of those that a seat may have missed while its stream was broken. */
const mostSignals = 200;
/** Signs of all these together. Whoever connects to eleven others gets by with a tenth. */
const mostKept = 1_000_000;
/** In all calls together: a window that crashed holds its seat for a while. */
const mostSeatsEach = 3;
const mostOwners = 10_000;

type Signal = Extract<SeatNews, { type: 'signal' }>;
/** As text: a value takes many times the room, if somebody wants it to. */
type Kept = { number: number; line: string };
type Held = { seat: Seat; room: string; heard: number; streams: number; lapse: NodeJS.Timeout; signals: Kept[] };

const placeOf = (clientId: string): string => `seat:${clientId}`;

export class Rooms {
  readonly #service: Pick<Service, 'streams' | 'now'>;
  readonly #changed: (room: string) => void;
  readonly #seats = new Map<string, Held>();
  /** Everybody in a call learns the names of its seats: so each stays with its account, also while nobody holds it. */
  readonly #owners = new Map<string, { account: string; hasLeft: boolean }>();
  #number = 0;

  constructor(service: Pick<Service, 'streams' | 'now'>, changed: (room: string) => void) {
    this.#service = service;
    this.#changed = changed;
  }

  /** In the order in which they came. */
  in(room: string): Seat[] {
    return [...this.#seats.values()].flatMap((held) => (held.room === room ? [held.seat] : []));
  }

  /** Takes a seat, or keeps it. */
  sit(room: string, seat: Seat): void {
    const { clientId } = seat;
    const held = this.#seats.get(clientId);
    const owner = this.#owners.get(clientId);
    if ((owner && owner.account !== seat.userId) || (held && held.room !== room))
      throw new Refusal(409, 'This seat is taken.');
    if (owner?.hasLeft) throw new Refusal(409, 'This call has ended.');
    if (held) {
      held.heard = this.#service.now();
      this.#watch(held);
      return;
    }
    if (this.in(room).length >= mostSeats)
      throw new Refusal(409, `This call is full: it has room for ${mostSeats} people.`);
    this.#makeRoomFor(seat.userId);
    const heard = this.#service.now();
    const taken: Held = { seat, room, heard, streams: 0, lapse: setTimeout(() => {}), signals: [] };
    this.#seats.set(clientId, taken);
    this.#note(seat, false);
    this.#watch(taken);
    this.#tell(room);
  }

  /** Whoever comes with one window more leaves with the one that nobody listens in, or with the oldest. */
  #makeRoomFor(account: string): void {
    const own = [...this.#seats.values()].filter(({ seat }) => seat.userId === account);
    if (own.length >= mostSeatsEach) this.#end(own.find(({ streams }) => !streams) ?? own[0]!);
  }

  /** For good. */
  leave(clientId: string, account: string): void {
    if ((this.#owners.get(clientId)?.account ?? account) !== account) return;
    this.#note({ clientId, userId: account }, true);
    const held = this.#seats.get(clientId);
    if (held) this.#give(held);
  }

  end(room: string): void {
    for (const held of [...this.#seats.values()]) if (held.room === room) this.#end(held);
  }

  #end(held: Held): void {
    this.#service.streams.tell(placeOf(held.seat.clientId), { type: 'over' });
    this.#note(held.seat, true);
    this.#give(held);
  }

  /** What others have to tell this seat, after the signal with this number. */
  listen(clientId: string, account: string, after: number): Reply {
    const held = this.#own(clientId, account);
    const { status, headers, write } = this.#service.streams.open(placeOf(clientId), account);
    return new Reply(status, headers, (response: ServerResponse) => {
      held.streams++;
      response.once('close', () => {
        held.streams--;
        this.#watch(held);
      });
      write(response);
      response.write(`${JSON.stringify(this.#seatsOf(held.room))}\n`);
      for (const { number, line } of held.signals) if (number > after) response.write(`${line}\n`);
      this.#watch(held);
    });
  }

  signal(from: string, account: string, to: unknown, signal: unknown): void {
    const sender = this.#own(from, account);
    const held = typeof to === 'string' ? this.#seats.get(to) : undefined;
    // Who has just left needs no answer any more.
    if (!held || held.room !== sender.room) return;
    const news: Signal = { type: 'signal', number: ++this.#number, from, signal };
    // Numbers may be written shorter than they are passed on.
    const line = JSON.stringify(news);
    if (line.length > longestLine) throw new Refusal(413, 'This signal is too long.');
    held.signals.push({ number: news.number, line });
    let sum = held.signals.reduce((sum, { line }) => sum + line.length, 0);
    while (held.signals.length > mostSignals || sum > mostKept) sum -= held.signals.shift()!.line.length;
    this.#service.streams.tell(placeOf(held.seat.clientId), news);
  }

  #own(clientId: string, account: string): Held {
    const held = this.#seats.get(clientId);
    if (held?.seat.userId !== account) throw new Refusal(404, 'You are not in this call.');
    return held;
  }

  #note({ clientId, userId: account }: Pick<Seat, 'clientId' | 'userId'>, hasLeft: boolean): void {
    this.#owners.delete(clientId);
    this.#owners.set(clientId, { account, hasLeft });
    for (const oldest of this.#owners.keys()) {
      if (this.#owners.size <= mostOwners) break;
      if (!this.#seats.has(oldest)) this.#owners.delete(oldest);
    }
  }

  #give(held: Held): void {
    const { clientId } = held.seat;
    clearTimeout(held.lapse);
    if (this.#seats.get(clientId) !== held) return;
    this.#seats.delete(clientId);
    this.#service.streams.end(placeOf(clientId));
    this.#tell(held.room);
  }

  /** Gives the seat back when nothing has been heard of it for too long. */
  #watch(held: Held): void {
    clearTimeout(held.lapse);
    if (this.#seats.get(held.seat.clientId) !== held) return;
    const left = held.streams ? held.heard + lapse - this.#service.now() : lapseUnheard;
    held.lapse = setTimeout(() => this.#give(held), left).unref();
  }

  #seatsOf(room: string): SeatNews {
    return { type: 'seats', seats: this.in(room) };
  }

  #tell(room: string): void {
    const news = this.#seatsOf(room);
    for (const { clientId } of this.in(room)) this.#service.streams.tell(placeOf(clientId), news);
    this.#changed(room);
  }
}
