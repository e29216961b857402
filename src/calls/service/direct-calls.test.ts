// Who rings at whom, by the service's clock.

import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { conversationRoutes } from '../../chat/routes.ts';
import { ask } from '../../cloud/core/ask.ts';
import { directCallRoutes } from '../routes.ts';

let service: TestService;
let [mara, ilse, jonas]: TestMember[] = [];
/**
 * The service reads this through `now`, so a test lets time pass by raising it, without waiting.
 * It is shared: each test goes on from where the one before left it.
 */
let time = Date.now();
/**
 * All calls ring within this one conversation of Mara and Ilse, so a call left ringing by one test
 * can change the next: if Mara's still rang, Ilse's would answer it.
 */
let conversation = '';
beforeAll(async () => {
  service = await startTestService({ now: () => time });
  [mara, ilse, jonas] = ['Mara', 'Ilse', 'Jonas'].map((name) => service.member(name));
  conversation = (await ask(mara!, conversationRoutes.create, { body: { users: [ilse!.id], name: '' } })).conversation
    .id;
});
afterAll(() => service.stop());

/** Seconds go by. Those who are there ask how the call is. */
async function pass(seconds: number, call: string, ...present: (TestMember | undefined)[]): Promise<void> {
  // Second by second, since a single leap of 59 would leave the caller unheard for longer than his
  // ten seconds, and his first question would find the call over.
  for (let second = 0; second < seconds; second++) {
    time += 1000;
    for (const member of present) await ask(member!, directCallRoutes.call, { call });
  }
}
const start = async (caller: TestMember) => {
  const body = { id: randomUUID(), conversationId: conversation };
  return (await ask(caller, directCallRoutes.start, { body })).call;
};
/**
 * Asking is itself a sign of life: it renews the time at which this member was last heard of, so
 * such a check affects what comes after it.
 */
const stateFor = async (member: TestMember, call: string) =>
  (await ask(member, directCallRoutes.call, { call })).call.state;
const act = (
  action: 'accept' | 'join' | 'heartbeat' | 'decline' | 'end',
  member: TestMember,
  call: string,
  clientId: string,
) => ask(member, directCallRoutes[action] as typeof directCallRoutes.end, { call, body: { clientId } });

test('a call rings until it is answered, for a minute, and only as long as the caller is there', async () => {
  const { id, ...call } = await start(mara!);
  expect(call).toEqual({ conversationId: conversation, state: 'ringing', outgoing: true, peer: { name: 'Ilse' } });
  const { calls } = await ask(ilse!, directCallRoutes.calls, {});
  expect(calls).toMatchObject([{ id, state: 'ringing', outgoing: false, peer: { name: 'Mara' } }]);
  await pass(59, id, mara);
  expect(await stateFor(ilse!, id)).toBe('ringing');
  // 59 seconds are still within the 60 that a call may ring, 61 are not. The ended call is
  // remembered for two minutes, so Ilse gets 'over' here and no 404.
  await pass(2, id, mara);
  expect(await stateFor(ilse!, id)).toBe('over');

  const lost = await start(mara!);
  // Ilse's questions don't help: while it rings only the caller counts, and Mara has been silent
  // for 11 seconds where 10 are allowed.
  await pass(11, lost.id, ilse);
  expect(await stateFor(ilse!, lost.id)).toBe('over');
});

test('a call ends half a minute after one of the two was last heard of', async () => {
  const { id } = await start(mara!);
  await act('accept', ilse!, id, 'ilse');
  await act('join', ilse!, id, 'ilse');
  await act('join', mara!, id, 'mara');
  await pass(31, id, mara, ilse);
  expect(await stateFor(ilse!, id)).toBe('accepted');
  // The check just before renewed Ilse's time, so 31 silent seconds count from here and exceed the
  // 30. That Mara keeps asking does not save the call.
  await pass(31, id, mara);
  expect(await stateFor(mara!, id)).toBe('over');
  await expect(act('heartbeat', ilse!, id, 'ilse')).rejects.toMatchObject({ status: 409 });
});

test('nobody has to answer when both call at once', async () => {
  const first = await start(mara!);
  const second = await start(ilse!);
  // The id that Ilse sent is not used: she gets Mara's call, already accepted. It is outgoing for
  // her too, as both have called.
  expect(second).toMatchObject({ id: first.id, state: 'accepted', outgoing: true, peer: { name: 'Mara' } });
  expect(await stateFor(mara!, first.id)).toBe('accepted');
  await act('end', mara!, first.id, 'mara');
  expect(await stateFor(ilse!, first.id)).toBe('over');
});

test('a call is answered in one window, and no other can end it', async () => {
  const { id } = await start(mara!);
  await act('accept', ilse!, id, 'at her desk');
  await expect(act('accept', ilse!, id, 'at home')).rejects.toMatchObject({ status: 409 });
  // This is answered without an error although it changes nothing, so only the state shows that
  // the call goes on.
  await act('decline', ilse!, id, 'at home');
  expect(await stateFor(mara!, id)).toBe('accepted');
  await act('end', ilse!, id, 'at her desk');
  expect(await stateFor(mara!, id)).toBe('over');
});

test('strangers neither call in a conversation nor learn of its calls', async () => {
  await expect(start(jonas!)).rejects.toMatchObject({ message: 'Open a direct conversation to call.' });
  const { id } = await start(mara!);
  await expect(stateFor(jonas!, id)).rejects.toMatchObject({ status: 404 });
  await expect(act('accept', jonas!, id, 'jonas')).rejects.toMatchObject({ status: 404 });
  await act('end', mara!, id, 'mara');
});

test('whoever calls again and again rings once', async () => {
  // The second start waits for the first and then ends it, as it goes from the same caller to the
  // same person.
  const [first, last] = [await start(mara!), await start(mara!)];
  expect((await ask(ilse!, directCallRoutes.calls, {})).calls).toMatchObject([{ id: last.id }]);
  expect(await stateFor(mara!, first.id)).toBe('over');
  await act('end', mara!, last.id, 'mara');
});

test('nobody has somebody’s telephone ring without an end', async () => {
  // All thirty fall on the same moment of the service's clock. Only the last is checked, which
  // leaves the exact limit open.
  const calls = await Promise.allSettled(Array.from({ length: 30 }, () => start(mara!)));
  expect(calls.at(-1)).toEqual({ status: 'rejected', reason: expect.objectContaining({ status: 429 }) });
});
