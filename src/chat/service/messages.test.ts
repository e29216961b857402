/*
 * Plays through the chat and inbox routes with members of one shared test service. The helpers
 * below turn a board or a conversation into the same route parameters, so one send and one list
 * serve both. A message's id doubles as its text unless a test passes another, which lets
 * expectations name messages by id. A conversation of two is found again rather than made anew, so
 * a later test can meet messages of an earlier one.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestService, type TestMember, type TestService } from '../../../tests/service.ts';
import { soon } from '../../../tests/soon.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask, askBytes } from '../../cloud/core/ask.ts';
import { hear } from '../../cloud/core/events.ts';
import { uploadFile } from '../../cloud/core/upload-file.ts';
import { boardRoutes } from '../../cloud/routes.ts';
import { notificationRoutes } from '../../people/routes.ts';
import type { NewMessage } from '../messages.ts';
import { chatRoutes, conversationRoutes } from '../routes.ts';

let service: TestService;
let mara: TestMember;
let ilse: TestMember;
let jonas: TestMember;
beforeAll(async () => {
  service = await startTestService();
  [mara, ilse, jonas] = [service.member('Mara'), service.member('Ilse'), service.member('Jonas')];
});
afterAll(() => service.stop());

type Place = { kind: string; place: string };
/**
 * The members passed are the others: whoever asks belongs to the conversation without being named.
 */
const conversation = async (api: Api, ...others: TestMember[]): Promise<Place> => {
  const body = { users: others.map(({ id }) => id), name: '' };
  return { kind: 'conversations', place: (await ask(api, conversationRoutes.create, { body })).conversation.id };
};
/**
 * Mara makes all of them, so a private one is closed to Ilse and Jonas.
 */
const board = async (visibility: 'private' | 'team'): Promise<Place> => {
  const body = { name: 'Chairs', visibility };
  return { kind: 'boards', place: (await ask(mara, boardRoutes.createBoard, { body })).board.id };
};
const send = (api: Api, place: Place, id: string, rest: Partial<NewMessage> = {}) =>
  ask(api, chatRoutes.send, { ...place, body: { id, text: id, ...rest } });
const list = async (api: Api, place: Place, query = {}) => ask(api, chatRoutes.messages, { ...place, query });
const texts = async (api: Api, place: Place, query = {}) =>
  (await list(api, place, query)).messages.map(({ text }) => text);

test('a message counts once, whatever becomes of the answers, and keeps its place', async () => {
  const place = await conversation(mara, ilse);
  const path = `/api/conversations/${place.place}/chat/messages`;
  await service.diagnose('rules', { method: 'POST', path, count: 4, effect: { hangUp: 'after' } });
  await expect(send(mara, place, 'first')).rejects.toThrow();
  await send(ilse, place, 'second');
  // Both repeats go out at once, so neither can count on the other being finished. The expected
  // order shows that the message kept the number of its first arrival, before Ilse's, although its
  // sender had seen only an error.
  await Promise.all([send(mara, place, 'first'), send(mara, place, 'first')]);
  expect(await texts(ilse, place)).toEqual(['first', 'second']);
  // An id belongs to its first author within a place; from anybody else it is a conflict, not a
  // repeat.
  await expect(send(ilse, place, 'first')).rejects.toMatchObject({ status: 409 });
});

test('pages join without a hole, and replies stay in their thread', async () => {
  const place = await conversation(mara, jonas);
  // With 50 to a page these are read in three steps: m70 to m119, m20 to m69, then m0 to m19.
  const names = Array.from({ length: 120 }, (_, at) => `m${at}`);
  for (const name of names) {
    await send(mara, place, name);
    // The replies get numbers between those of m7 and m8, so a page that took every number would
    // show them among the names.
    if (name === 'm7') for (let at = 0; at < 3; at++) await send(jonas, place, `r${at}`, { parentId: 'm7' });
  }
  const read: string[] = [];
  let replies = 0;
  for (let before: string | undefined, hasMore = true; hasMore; ) {
    const page = await list(jonas, place, { before });
    read.unshift(...page.messages.map(({ text }) => text));
    replies += page.messages.reduce((sum, message) => sum + message.replies, 0);
    // Pages run from old to new, so the first message is the oldest one shown. The next page takes
    // only smaller numbers, which rules out both a gap and a repeat.
    before = String(page.messages[0]!.seq);
    ({ hasMore } = page);
  }
  expect(read).toEqual(names);
  expect(replies).toBe(3);
  expect(await texts(mara, place, { thread: 'm7' })).toEqual(['r0', 'r1', 'r2']);
  // r0 is itself a reply, and threads are one level deep.
  await expect(send(mara, place, 'deeper', { parentId: 'r0' })).rejects.toMatchObject({ status: 400 });
});

test('only its author changes a message, and a deleted one leaves nothing behind', async () => {
  const place = await conversation(mara, ilse, jonas);
  await send(mara, place, 'plan');
  const message = { ...place, message: 'plan' };
  // The order matters: reactions are listed by when each emoji was first given, and the people of
  // one emoji by when they gave it, hence Ilse before Mara.
  for (const [api, emoji] of [
    [ilse, '👍'],
    [mara, '👍'],
    [jonas, '❤'],
  ] as const)
    await ask(api, chatRoutes.react, { ...message, body: { emoji, remove: false } });
  const change = (api: Api) => ask(api, chatRoutes.edit, { ...message, body: { text: 'new plan' } });
  await expect(change(ilse)).rejects.toMatchObject({ status: 403 });
  await change(mara);
  expect((await list(mara, place)).messages[0]).toMatchObject({
    text: 'new plan',
    editedAt: expect.any(Number),
    reactions: [
      { emoji: '👍', count: 2, mine: true, people: '["Ilse","Mara"]' },
      { emoji: '❤', count: 1, mine: false, people: '["Jonas"]' },
    ],
  });
  // The second removal finds the message already deleted and must succeed quietly.
  await ask(mara, chatRoutes.remove, message);
  await ask(mara, chatRoutes.remove, message);
  expect((await list(ilse, place)).messages[0]).toMatchObject({ deleted: true, text: '', reactions: [], replies: 0 });
});

test('a mention tells those who can read it, once', async () => {
  const [open, secret] = [await board('team'), await board('private')];
  // Mara names herself too, and is expected to hear nothing of her own message.
  const mentions = [ilse.id, mara.id];
  // The second send to the open board repeats the id, so it must not notify again. In the private
  // board the id is new, but Ilse can't read there.
  for (const place of [open, open, secret]) await send(mara, place, 'look', { mentions });
  const told = async (api: Api) =>
    (await ask(api, notificationRoutes.notifications, {})).notifications
      .filter(({ message_id }) => message_id === 'look')
      .map(({ kind, board_id, actor }) => [kind, board_id, actor]);
  expect(await told(ilse)).toEqual([['mention', open.place, 'Mara']]);
  expect(await told(mara)).toEqual([]);
});

test('strangers learn nothing of a place', async () => {
  const [talk, secret] = [await conversation(mara, ilse), await board('private')];
  for (const place of [talk, secret]) {
    await expect(list(jonas, place)).rejects.toMatchObject({ status: 404 });
    await expect(send(jonas, place, 'hello')).rejects.toMatchObject({ status: 404 });
  }
  // The time limit ends the listening should it be let in after all, so that the test fails
  // instead of hanging.
  await expect(hear(jonas, { conversation: talk.place }, () => {}, AbortSignal.timeout(5000))).rejects.toMatchObject({
    status: 404,
  });
});

test('files come with the message that names them, and in parts', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-chat-'));
  const path = join(folder, 'take.mp4');
  writeFileSync(path, 'a moving picture');
  const place = await board('team');
  // The size is that of the text written above, 16 bytes. The name starts with a character that
  // reverses the direction of writing, which must be gone when the file is listed.
  const { file } = await ask(mara, chatRoutes.attach, { ...place, body: { name: '\u202etake.mp4', size: 16 } });
  // The file is announced but its bytes haven't been sent, so no message can carry it yet.
  await expect(send(mara, place, 'early', { files: [file.id] })).rejects.toMatchObject({ status: 409 });
  await uploadFile(mara, path, { kind: 'chat', target: file.id });
  rmSync(folder, { recursive: true });
  // Now the file is complete, but it belongs to Mara.
  await expect(send(ilse, place, 'theft', { files: [file.id] })).rejects.toMatchObject({ status: 409 });
  await send(mara, place, 'take', { files: [file.id] });
  // That this message comes first also shows that the two refused ones left no row behind.
  expect((await list(ilse, place)).messages[0]!.files).toEqual([{ id: file.id, name: 'take.mp4', size: 16 }]);
  // Both ends of a range count: bytes 2 to 7 of "a moving picture" are the six letters of
  // "moving".
  const part = await askBytes(ilse, chatRoutes.file, { ...place, file: file.id }, { headers: { Range: 'bytes=2-7' } });
  expect([part.status, part.headers.get('content-type'), await part.text()]).toEqual([206, 'video/mp4', 'moving']);
  await ask(mara, chatRoutes.remove, { ...place, message: 'take' });
  await expect(askBytes(ilse, chatRoutes.file, { ...place, file: file.id })).rejects.toMatchObject({ status: 404 });
});

test('nobody fills the disk with words', async () => {
  const place = await board('team');
  // Sends all at once and returns how many were accepted; allSettled keeps one refusal from hiding
  // the rest.
  const write = async (member: Api, many: number, text: string) => {
    const sent = await Promise.allSettled(
      Array.from({ length: many }, () => send(member, place, randomUUID(), { text })),
    );
    return sent.filter(({ status }) => status === 'fulfilled').length;
  };
  const stranger = service.member('Stranger');
  expect(await write(stranger, 300, 'a')).toBeLessThan(290);
  // A one-letter message weighs 301 bytes in writtenBy, its letter and a frame of 300, so 167 of
  // them are already past 50,000.
  expect(service.service.held(stranger.id)).toBeGreaterThan(50_000);
  // The allowance is each member's own: Mara can still write after the stranger has run out.
  expect(await write(mara, 1, 'a')).toBe(1);
});

test('the files of one member leave room for those of others', async () => {
  const place = await board('team');
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-chat-'));
  const path = join(folder, 'take.mp4');
  writeFileSync(path, 'a moving picture');
  // The three steps depend on each other: the first gives the id, the second brings the bytes, and
  // a message accepts the file only after that.
  const attach = async (api: Api, message: string) => {
    const { file } = await ask(api, chatRoutes.attach, { ...place, body: { name: 'take.mp4', size: 16 } });
    await uploadFile(api, path, { kind: 'chat', target: file.id });
    await send(api, place, message, { files: [file.id] });
  };
  await attach(mara, 'huge');
  // Changing the recorded size makes Mara's share look full without writing anything of that size
  // to the disk.
  service.service.store.run("UPDATE attachments SET size = 1e18 WHERE message = 'huge'");
  await expect(attach(mara, 'another')).rejects.toMatchObject({ status: 413 });
  await attach(ilse, 'small');
  // Deleting the message gives its room back, so the upload refused above now goes through.
  await ask(mara, chatRoutes.remove, { ...place, message: 'huge' });
  await attach(mara, 'another');
  rmSync(folder, { recursive: true });
});

test('the inbox counts what others wrote, and every device of the reader hears of it', async () => {
  const place = await conversation(jonas, ilse);
  // Asked for from the other side, the direct conversation is the same one.
  expect(await conversation(ilse, jonas)).toEqual(place);
  const inbox = async (api: Api) =>
    (await ask(api, conversationRoutes.inbox, { query: {} })).conversations.find(({ id }) => id === place.place)!;
  const heard = vi.fn();
  const end = new AbortController();
  // This promise settles only when the listening ends, so it isn't awaited here; the catch takes
  // the rejection that the abort may bring.
  const hearing = hear(ilse, 'account', heard, end.signal).catch(() => {});
  // Without waiting for the connection, the news of the first message could pass before anyone
  // listens.
  await soon(() => expect(heard).toHaveBeenCalledWith({ type: 'connected' }));
  await send(jonas, place, 'one');
  await send(jonas, place, 'two');
  await soon(() => expect(heard).toHaveBeenCalledWith({ type: 'inbox' }));
  expect([await inbox(ilse), await inbox(jonas)]).toMatchObject([
    { kind: 'direct', name: 'Jonas', unread: 2, lastId: 'two', senderId: jonas.id },
    { kind: 'direct', name: 'Ilse', unread: 0 },
  ]);
  const { seq } = (await list(ilse, place)).messages[1]!;
  // Forgets the news of the two messages; otherwise the wait after reading would be satisfied by
  // them.
  heard.mockClear();
  const body = { seq };
  await ask(ilse, conversationRoutes.read, { conversation: place.place, body });
  await soon(() => expect(heard).toHaveBeenCalledWith({ type: 'inbox' }));
  expect((await inbox(ilse)).unread).toBe(0);
  end.abort();
  await hearing;
});

test('each thread is read for itself, and so is the conversation around it', async () => {
  const place = await conversation(mara, ilse, jonas);
  const inbox = async () =>
    (await ask(mara, conversationRoutes.inbox, { query: {} })).conversations.find(({ id }) => id === place.place)!;
  const read = (seq: number, thread?: string) =>
    ask(mara, conversationRoutes.read, { conversation: place.place, body: { seq, thread } });
  await send(jonas, place, 'root');
  await send(jonas, place, 'other');
  for (const [id, parentId] of [
    ['r1', 'root'],
    ['r2', 'root'],
    ['o1', 'other'],
  ] as const)
    await ask(jonas, chatRoutes.send, { ...place, body: { id, text: id, parentId } });
  await send(jonas, place, 'last');
  // Whoever writes hasn't read by that what the others have written.
  await send(mara, place, 'own');
  const { seq } = (await list(mara, place)).messages.at(-1)!;
  // Root, other, r1, r2, o1 and last are the six; Mara's own message isn't counted.
  expect((await inbox()).unread).toBe(6);
  await read(seq);
  // Reading the conversation clears root, other and last. The three replies stay unread although
  // their numbers are smaller than the one read.
  expect(await inbox()).toMatchObject({ unread: 3, readSeq: seq });
  // The route leaves unreadReplies out when nothing in any thread is unread, so a missing field is
  // read as 0.
  const unread = async () => (await list(mara, place)).messages.map(({ unreadReplies = 0 }) => unreadReplies);
  // In the order root, other, last, own.
  expect(await unread()).toEqual([2, 1, 0, 0]);
  await read(seq, 'root');
  expect([await unread(), (await inbox()).unread]).toEqual([[0, 1, 0, 0], 1]);
  await read(seq, 'other');
  expect((await inbox()).unread).toBe(0);
  // This reply is newer than the number up to which the root thread was read, so that thread alone
  // counts again.
  await ask(jonas, chatRoutes.send, { ...place, body: { id: 'r3', text: 'r3', parentId: 'root' } });
  expect(await unread()).toEqual([1, 0, 0, 0]);
});

test('nobody fills the inbox of everybody else', async () => {
  // Two others are needed: with one, each call would find the same direct conversation.
  const made = await Promise.allSettled(Array.from({ length: 40 }, () => conversation(jonas, mara, ilse)));
  // Twenty at once, and one more every three seconds.
  expect(made.filter(({ status }) => status === 'fulfilled').length).toBeLessThan(30);
  expect(made).toContainEqual({ status: 'rejected', reason: expect.objectContaining({ status: 429 }) });
});
