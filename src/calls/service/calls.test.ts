// Who sits in which call, and what they hear of each other.

import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { ask } from '../../cloud/core/ask.ts';
import { boardRoutes } from '../../cloud/routes.ts';
import { peopleRoutes } from '../../people/routes.ts';
import { Streams } from '../../service/streams.ts';
import type { SeatNews } from '../calls.ts';
import { hearSeat } from '../core/seat.ts';
import { callRoutes } from '../routes.ts';
import { Rooms } from './rooms.ts';

let service: TestService;
let [mara, ilse, jonas]: TestMember[] = [];
/**
 * Ends the listening of all seats at once, as every join hands on the same signal.
 */
const over = new AbortController();
beforeAll(async () => {
  service = await startTestService();
  [mara, ilse, jonas] = ['Mara', 'Ilse', 'Jonas'].map((name) => service.member(name));
});
afterAll(async () => {
  over.abort();
  await service.stop();
});

/**
 * Mara makes each board and so is its owner, which the tests about rights rely on.
 */
const newBoard = async (visibility: 'private' | 'team') =>
  (await ask(mara!, boardRoutes.createBoard, { body: { name: 'Chairs', visibility } })).board.id;

/**
 * Sits down and goes on listening in the background: hearSeat isn't awaited, since it lasts until
 * the signal aborts. The list fills while the test runs, and names() reads the latest news of
 * seats, or undefined before the first.
 */
async function join(member: TestMember, board: string) {
  const clientId = randomUUID();
  const joined = await ask(member, callRoutes.join, { board, body: { clientId } });
  const heard: SeatNews[] = [];
  void hearSeat(member, clientId, (news) => heard.push(news), over.signal);
  const names = () => heard.findLast((news) => news.type === 'seats')?.seats.map(({ name }) => name);
  return { ...joined, clientId, heard, names };
}

test('tells everybody in the call of a board who is there', async () => {
  const board = await newBoard('team');
  // The order counts: Ilse finds the room empty and becomes its opener, on a board that is Mara's.
  // Jonas is neither, and gets false.
  const first = await join(ilse!, board);
  const second = await join(mara!, board);
  // Who has begun the call may end it, and so may the owner of the board.
  expect([first.canEnd, second.canEnd, (await join(jonas!, board)).canEnd]).toEqual([true, true, false]);
  await expect.poll(first.names).toEqual(['Ilse', 'Mara', 'Jonas']);
  const { participants } = await ask(jonas!, peopleRoutes.inCall, { board });
  expect(participants.map(({ name }) => name)).toEqual(['Ilse', 'Mara', 'Jonas']);

  await ask(mara!, callRoutes.leave, { board, body: { clientId: second.clientId } });
  await expect.poll(first.names).toEqual(['Ilse', 'Jonas']);
  // Once left, a seat doesn't come back by itself.
  const late = ask(mara!, callRoutes.heartbeat, { board, body: { clientId: second.clientId } });
  await expect(late).rejects.toMatchObject({ status: 409, message: 'This call has ended.' });

  await expect(ask(jonas!, callRoutes.end, { board })).rejects.toMatchObject({ status: 403 });
  // Ilse may do what Jonas was just refused, by having begun the call and not by owning the board.
  await ask(ilse!, callRoutes.end, { board });
  await expect.poll(() => first.heard.at(-1)?.type).toBe('over');
  expect((await ask(jonas!, peopleRoutes.inCall, { board })).participants).toEqual([]);
});

test('passes signals on to their seat alone, and again after the network was away', async () => {
  const board = await newBoard('team');
  const [first, second, third] = [await join(mara!, board), await join(ilse!, board), await join(jonas!, board)];
  const signals = ({ heard }: typeof first) => heard.flatMap((news) => (news.type === 'signal' ? [news.signal] : []));
  const send = (member: TestMember, seat: string, to: string, text: string) =>
    ask(member, callRoutes.signal, { seat, body: { to, signal: { text } } });
  // Nothing is sent before the second seat is listening and knows of all three.
  await expect.poll(() => second.names()?.length).toBe(3);
  await send(mara!, first.clientId, second.clientId, 'one');
  await expect.poll(() => signals(second)).toEqual([{ text: 'one' }]);

  // From here on the second seat has to find its way back by itself. Hearing "one" twice, or "two"
  // not at all, would both fail the comparison below.
  await service.diagnose('streams', { place: `seat:${second.clientId}` });
  await send(mara!, first.clientId, second.clientId, 'two');
  await expect.poll(() => signals(second)).toEqual([{ text: 'one' }, { text: 'two' }]);
  // Asked last, when both signals have reached their seat, so that a stray one had time to show
  // up.
  expect(signals(third)).toEqual([]);

  // Nobody speaks or listens in the name of somebody else.
  await expect(send(jonas!, first.clientId, second.clientId, 'false')).rejects.toMatchObject({ status: 404 });
  const taken = ask(jonas!, callRoutes.join, { board, body: { clientId: first.clientId } });
  await expect(taken).rejects.toMatchObject({ status: 409 });
});

test('a signal that grows on its way would keep its seat from hearing anything: it is refused', async () => {
  const board = await newBoard('team');
  const [first, second] = [await join(mara!, board), await join(ilse!, board)];
  // Written by hand, because JSON.stringify would write the numbers out at once. As sent, 9000
  // times "1e20" with commas is 53,999 characters, below the limit of 60,000; read and written
  // again, each number has 21 digits, and the list comes to 197,999.
  const body = `{"to":"${first.clientId}","signal":{"candidates":[${Array(9000).fill('1e20')}]}}`;
  const sent = ilse!(`/api/call-seats/${second.clientId}/signals`, { method: 'POST', body });
  await expect(sent).rejects.toMatchObject({ status: 413 });
});

test('a seat stays with its account while its network is away', () => {
  const place = { streams: new Streams(), now: Date.now };
  const rooms = new Rooms(place, () => {});
  // Before the first sit, so that timers started there run on the false clock.
  vi.useFakeTimers();
  try {
    const seat = { clientId: 'a', userId: 'ilse', name: 'Ilse' };
    rooms.sit('call', seat);
    vi.advanceTimersByTime(60_000);
    expect(rooms.in('call')).toEqual([]);
    // Leaving in the name of another account must do nothing. If it counted, Ilse couldn't sit
    // down again below.
    rooms.leave('a', 'jonas');
    expect(() => rooms.sit('call', { ...seat, userId: 'jonas' })).toThrow('This seat is taken.');
    rooms.sit('call', seat);
    expect(rooms.in('call')).toEqual([seat]);
  } finally {
    // Later tests need real time again, even when this one fails.
    vi.useRealTimers();
  }
});

test('lets only those into the call of a board who may open it', async () => {
  const board = await newBoard('private');
  const stranger = ask(ilse!, callRoutes.join, { board, body: { clientId: randomUUID() } });
  await expect(stranger).rejects.toMatchObject({ status: 404 });
});

test('one person holds three seats, and what waits for a seat fits into the memory', () => {
  const written: string[] = [];
  // Stands in for the response of a listener: it collects what is written, and can say that it was
  // closed.
  const response = Object.assign(new EventEmitter(), { write: (text: string) => written.push(text) });
  const place = { streams: new Streams(), now: () => 0 };
  const rooms = new Rooms(place, () => {});
  const sit = (clientId: string, userId: string) => rooms.sit('call', { clientId, userId, name: userId });
  sit('a', 'ilse');
  // Jonas opens twelve windows, b0 to b11, and only the latest three keep a seat. Ilse's seat is
  // older than all of them and stays, so the limit counts for each person and not for the room.
  for (let window = 0; window < 12; window++) sit(`b${window}`, 'jonas');
  expect(rooms.in('call').map(({ clientId }) => clientId)).toEqual(['a', 'b9', 'b10', 'b11']);

  // Nobody listens at seat "a" yet, so 6,000,000 characters would have to wait. Listening from 0
  // then brings whatever was kept: below 1,100,000 characters, there is room for 18 of the 100
  // signals at most.
  for (let number = 0; number < 100; number++) rooms.signal('b11', 'jonas', 'a', 'x'.repeat(60_000));
  rooms.listen('a', 'ilse', 0).write(response as never);
  response.emit('close');
  expect(written.join('').length).toBeLessThan(1_100_000);
});
