/*
 * Runs a whole service and talks to it over HTTP as its members do, reaching into its store,
 * streams and settings only where a request can't bring about the situation. Most tests share one
 * service and the members Mara and Ilse, so boards made by one test are still there for the next.
 * The test that compares Ilse's full list of boards therefore has to run before others make team
 * boards. Tests about ports and addresses start services of their own in temporary folders.
 */
import { createHmac } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage, request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestService, type TestMember, type TestService } from '../../tests/service.ts';
import { chatRoutes } from '../chat/routes.ts';
import { ask, askBytes } from '../cloud/core/ask.ts';
import { accountRoutes, boardMediaRoutes, boardRoutes, eventRoutes, uploadRoutes } from '../cloud/routes.ts';
import { setRole } from '../cloud/service/members.ts';
import { isPassword } from '../cloud/service/passwords.ts';
import { makeSettings, readSettings, writeSettings } from './settings.ts';

let service: TestService;
let mara: TestMember;
let ilse: TestMember;
beforeAll(async () => {
  service = await startTestService();
  mara = service.member('Mara');
  ilse = service.member('Ilse');
});
afterAll(() => service.stop());

/**
 * All of these boards have the same name; tests tell them apart by the id.
 */
const newBoard = async (owner: TestMember, visibility: 'private' | 'team' = 'private'): Promise<string> =>
  (await ask(owner, boardRoutes.createBoard, { body: { name: 'Chairs', visibility } })).board.id;

test('knows who is asking', async () => {
  const identity = await ask(mara, accountRoutes.me, {});
  expect(identity).toMatchObject({ user: { id: mara.id, name: 'Mara' }, isWorkspaceOwner: true });
  // Plain fetch, because the test compares the status and the body as they are sent.
  const refused = await fetch(`${service.origin}/api/me`, { headers: { Authorization: 'Bearer nobody' } });
  expect([refused.status, await refused.json()]).toEqual([401, { error: 'Sign in through Your boards first.' }]);
});

test('shows private boards to their members alone', async () => {
  const board = await newBoard(mara);
  await expect(ask(ilse, boardRoutes.board, { board })).rejects.toMatchObject({ status: 404 });
  const team = await newBoard(mara, 'team');
  // Compares the whole list: the private board must be missing from it, and the team board makes
  // Ilse a viewer without an invitation.
  expect(await ask(ilse, boardRoutes.boards, { query: {} })).toEqual({
    boards: [{ id: team, name: 'Chairs', visibility: 'team', access: 'viewer', owner: 'Mara' }],
  });
});

// The body goes out in two halves, and access is taken away between them. A check made only when
// the request begins would let the message through.
test('takes nothing from somebody who has lost access while it was on its way', async () => {
  const board = await newBoard(mara, 'team');
  const path = `/api/boards/${board}/chat/messages`;
  const sending = request(service.origin + path, {
    method: 'POST',
    headers: { Authorization: `Bearer ${ilse.token}` },
  });
  sending.write('{"id":"late",');
  // Waits until the service has the request on record. Otherwise, the board could be private
  // before the request arrives, and the test would show nothing about losing access on the way.
  await expect.poll(async () => (await service.requests()).some((each) => each.path === path)).toBe(true);
  service.service.store.run("UPDATE boards SET visibility = 'private' WHERE id = ?", board);
  // Listens before the body ends, so that the answer can't come unheard.
  const answered = new Promise<number | undefined>((resolve) =>
    sending.once('response', (response) => resolve(response.resume().statusCode)),
  );
  sending.end('"text":"Still here"}');
  expect(await answered).toBe(404);
  // The status alone wouldn't show that nothing was stored, so the owner looks as well.
  expect((await ask(mara, chatRoutes.messages, { kind: 'boards', place: board, query: {} })).messages).toEqual([]);
});

test('reads one long request of a member at a time, and those of others meanwhile', async () => {
  const board = await newBoard(mara, 'team');
  // On a team board Ilse is only a viewer, and this path takes changes.
  setRole(service.service, { id: board, owner: mara.id } as never, ilse.id, 'editor');
  // The 300,000 letters take it over the 256 KiB (262,144 bytes) from which isLong counts a
  // request as long. Shorter ones wouldn't have to wait for each other.
  const body = JSON.stringify({ id: 'a', changes: [], rest: 'x'.repeat(300_000) });
  const answers: string[] = [];
  const send = (member: TestMember, name: string) => {
    // Characters and bytes are the same number here, as the body is plain ASCII.
    const headers = { Authorization: `Bearer ${member.token}`, 'Content-Length': body.length };
    const sending = request(`${service.origin}/api/boards/${board}/canvas/ops`, { method: 'POST', headers });
    sending.once('response', (response) => answers.push(`${name} ${response.resume().statusCode}`));
    return sending;
  };
  const first = send(mara, 'first');
  // Nine bytes are enough to begin the request and keep Mara's turn taken until the rest is sent.
  first.write(body.slice(0, 9));
  await expect.poll(async () => (await service.requests()).some(({ path }) => path.includes(board))).toBe(true);
  send(mara, 'second').end(body);
  send(ilse, 'other').end(body);
  // Mara's second request is complete as well, but has to wait behind her first; Ilse's doesn't.
  await expect.poll(() => answers).toEqual(['other 409']);
  first.end(body.slice(9));
  // Answers are listed as they arrive, so the order shows that the second was held until the first
  // had ended.
  await expect.poll(() => answers).toEqual(['other 409', 'first 409', 'second 409']);
});

// Of 30 guesses under one name at once, 25 are refused and 5 are looked at. A refusal is a
// rejected promise, while a wrong password is the answer false. Another name gets its answer
// meanwhile, and the first name gets one again once its guesses are settled.
test('looks at a few passwords of each sender only, however many are sent', async () => {
  const look = (name: string) => isPassword('guess', '1024$8$1$$', { name, isKnown: false });
  const answers = Promise.allSettled(Array.from({ length: 30 }, () => look('stranger')));
  expect(await look('somebody else')).toBe(false);
  expect((await answers).filter(({ status }) => status === 'rejected')).toHaveLength(25);
  expect(await look('stranger')).toBe(false);
});

test('reads nothing that would keep everybody waiting', async () => {
  const board = await newBoard(mara, 'team');
  const send = async (path: string, body: string) =>
    (await fetch(service.origin + path, { method: 'POST', body, headers: { Authorization: `Bearer ${ilse.token}` } }))
      .status;
  // 300,000 letters are more than the 262,144 bytes that a body may usually have.
  expect(await send(`/api/boards/${board}/social/presence`, `{"selection":["${'a'.repeat(300_000)}"]}`)).toBe(413);
  // 60,000 fields in a single object: what makes this costly is the number of values, not the
  // length.
  const names = Array.from({ length: 60_000 }, (_, at) => `"${at}":0`).join();
  // Whatever stands in a text is one value.
  const text = JSON.stringify(names);
  const lists = '['.repeat(1000) + ']'.repeat(1000);
  const reviews = [`{"items":[{${names}}]}`, `{"items":${lists}}`, `{"items":${text}}`];
  // The last body is the longest of the three, as its quotes are escaped, and yet it gets past the
  // reading and fails with 400 for what it says. So the two 413 come from the number of values and
  // the depth of the lists, not from the size.
  expect(await Promise.all(reviews.map((body) => send('/api/reviews', body)))).toEqual([413, 413, 400]);
});

test('keeps an archive as it was uploaded', async () => {
  const board = await newBoard(mara);
  const empty = await askBytes(mara, boardRoutes.scene, { board });
  // A board that was never saved has no content to send, but already a revision, 0, which the
  // first upload names.
  expect([empty.status, empty.headers.get('x-scene-revision')]).toEqual([204, '0']);

  const archive = Buffer.alloc(1024 * 1024 + 5, 'board');
  // The revision is the one that the upload builds on; the last line of this test shows what
  // happens when it is out of date.
  const start = (revision: number) =>
    ask(mara, uploadRoutes.startUpload, { body: { kind: 'scene', target: board, size: archive.length, revision } });
  const { id: upload, partSize } = await start(0);
  // In any order; one that is too short doesn't count, and one that comes again does.
  const send = (part: number, body: Uint8Array) => ask(mara, uploadRoutes.uploadPart, { upload, part, body });
  // A piece is a stretch of part 1, given by where it begins. In this part, positions in the part
  // and in the archive are the same.
  const sendPiece = (from: number, end: number) =>
    ask(mara, uploadRoutes.uploadPiece, { upload, part: 1, from, body: archive.subarray(from, end) });
  await send(2, archive.subarray(partSize));
  await sendPiece(0, 70_000);
  // Part 2 is there, but part 1 has only its first 70,000 bytes.
  await expect(ask(mara, uploadRoutes.completeUpload, { upload })).rejects.toMatchObject({ status: 409 });
  // Zeros of the right length fill the part. The pieces sent below have to replace them, or the
  // comparison at the end fails.
  await send(1, Buffer.alloc(partSize));
  await expect(send(1, archive.subarray(0, 100))).rejects.toMatchObject({ status: 400 });
  // One byte beyond the end of the part.
  await expect(sendPiece(70_000, partSize + 1)).rejects.toMatchObject({ status: 400 });
  await sendPiece(0, 70_000);
  await sendPiece(70_000, partSize);
  const saved = await ask(mara, uploadRoutes.completeUpload, { upload });
  // Completing again gives the same answer, so a caller who never heard the first one can repeat
  // the call.
  expect(await ask(mara, uploadRoutes.completeUpload, { upload })).toEqual(saved);

  const loaded = await askBytes(mara, boardRoutes.scene, { board });
  expect(loaded.headers.get('x-scene-revision')).toBe(String(saved['revision']));
  expect(archive.equals(Buffer.from(await loaded.arrayBuffer()))).toBe(true);
  // The archive is saved by now, so an upload that still builds on revision 0 would overwrite it
  // unseen.
  await expect(start(0)).rejects.toMatchObject({ status: 409 });
});

test('takes the media of a live board once for all boards of its people', async () => {
  const medium = { id: 'cat', name: 'cat.png', extension: '.png', size: 3 };
  const declare = (member: TestMember, board: string) => ask(member, boardMediaRoutes.declare, { board, body: medium });
  const [chairs, lamps, secret] = [await newBoard(mara, 'team'), await newBoard(mara), await newBoard(ilse)];
  // Declaring only announces the medium; it isn't ready on either board until its bytes are there.
  expect([await declare(mara, chairs), await declare(mara, lamps)]).toEqual([{ ready: false }, { ready: false }]);

  const body = { kind: 'canvas', target: 'cat', size: 3 };
  // Ilse hasn't declared the medium on any board yet.
  await expect(ask(ilse, uploadRoutes.startUpload, { body })).rejects.toMatchObject({ status: 409 });
  const { id: upload } = await ask(mara, uploadRoutes.startUpload, { body });
  await ask(mara, uploadRoutes.uploadPart, { upload, part: 1, body: Buffer.from('cat') });
  await ask(mara, uploadRoutes.completeUpload, { upload });
  // One upload serves both boards. The upload named no type, so image/png has to come from what
  // was declared.
  for (const board of [chairs, lamps]) {
    const answer = await askBytes(mara, boardMediaRoutes.medium, { board, medium: 'cat' });
    expect([answer.headers.get('content-type'), await answer.text()]).toEqual(['image/png', 'cat']);
  }
  // Ilse may open one of the boards that have it.
  expect(await declare(ilse, secret)).toEqual({ ready: true });
});

test('tells everybody on a board what happens there', async () => {
  const board = await newBoard(mara);
  const stream = await askBytes(mara, eventRoutes.place, { kind: 'boards', place: board });
  // Told directly, with a made-up revision, once the stream is open: what is told earlier wouldn't
  // be among its lines.
  service.service.streams.tell(`board:${board}`, { type: 'canvas', revision: 7 });
  const lines: string[] = [];
  for await (const chunk of stream.body!.pipeThrough(new TextDecoderStream())) {
    lines.push(...chunk.split('\n').filter(Boolean));
    // The stream stays open, so without this the loop would wait for more forever.
    if (lines.length > 1) break;
  }
  expect(lines).toEqual(['{"type":"connected"}', '{"type":"canvas","revision":7}']);
});

test('lets nobody fill the memory with streams that he never reads', async () => {
  const board = await newBoard(mara, 'team');
  const open = (member: TestMember) => askBytes(member, eventRoutes.place, { kind: 'boards', place: board });
  const other = await open(mara);
  const all = await Promise.all(Array.from({ length: 40 }, () => open(ilse)));
  // Makes two equal callbacks, for success and for failure: a stream counts as ended whether it
  // closes properly or breaks off.
  const ends = all.map(({ body }) => text(body as never).then(...[0, 1].map(() => () => 'ended')));
  // Counts without waiting for open streams: a settled end stands first in the race and wins,
  // while an open one loses to the timer.
  const ended = async () =>
    (await Promise.all(ends.map((end) => Promise.race([end, wait(0, 'open')])))).filter((each) => each === 'ended')
      .length;
  // 40 opened and 10 ended leaves 30 for one member.
  await expect.poll(ended).toBe(10);
  // Mara's stream on the same board has to outlast this, as the limit is for each member and not
  // for the board.
  expect(await Promise.race([text(other.body as never), wait(50, 'open')])).toBe('open');
  service.service.streams.cut(`board:${board}`);
});

test('refuses other sites and wrong hosts', async () => {
  // Each request carries Mara's valid token, so that a refusal can only come from the header that
  // was added.
  const status = (headers: Record<string, string>, path = '/api/boards', method = 'POST') =>
    new Promise((resolve, reject) =>
      request(service.origin + path, { method, headers: { Authorization: `Bearer ${mara.token}`, ...headers } })
        .on('response', (response) => resolve(response.resume().statusCode))
        .on('error', reject)
        .end(method === 'POST' ? '{"name":"Forged"}' : undefined),
    );
  expect(await status({ Origin: 'https://elsewhere.example' })).toBe(403);
  expect(await status({ 'Sec-Fetch-Site': 'cross-site' })).toBe(403);
  expect(await status({ Host: 'elsewhere.example' }, '/api/me', 'GET')).toBe(421);
  // The same request without a foreign header goes through, which shows that the others weren't
  // refused for something else.
  expect(await status({})).toBe(200);
});

test('moves to another port when its own is taken, and stays there', async () => {
  const taken = Number(new URL(service.origin).port);
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-service-'));
  // The settings name the port on which the shared service is listening, so the new one can't have
  // it.
  writeSettings(folder, { ...makeSettings(folder), port: taken });
  const moved = await startTestService({ folder, port: undefined });
  const port = Number(new URL(moved.origin).port);
  await moved.stop();
  // The new port has to be in the settings too, or the next start would try the old one again.
  expect([port > taken, readSettings(folder)?.port]).toEqual([true, port]);
  rmSync(folder, { recursive: true });
});

test('proves that it serves its folder', async () => {
  const { port } = new URL(service.origin);
  const { proof } = (await (await fetch(`${service.origin}/api/service?challenge=abc`)).json()) as { proof: string };
  // Only somebody who has the key can work this out. The port is part of the signed text, so a
  // proof given for one port doesn't fit another.
  expect(proof).toBe(createHmac('sha256', service.service.key).update(`proof ${port} abc`).digest('base64url'));
});

test('fails on demand', async () => {
  const me = () => ask(mara, accountRoutes.me, {});
  await service.diagnose('rules', { method: 'GET', path: '/api/me', effect: { status: 503, error: 'Resting.' } });
  await expect(me()).rejects.toMatchObject({ status: 503, message: 'Resting.' });
  // The call may be repeated after a broken answer, as with the board below, so the rule has to
  // hold for more than one.
  await service.diagnose('rules', { method: 'GET', path: '/api/me', count: 4, effect: { length: 'short' } });
  await expect(me()).rejects.toThrow();

  // The board is there, though its maker hears of it only when the call comes again.
  await service.diagnose('rules', { method: 'POST', path: '/api/boards', effect: { hangUp: 'after' } });
  await ask(mara, boardRoutes.createBoard, { body: { name: 'Unheard', visibility: 'private' } });
  // Exactly one: the repeated call must not have made a second board.
  expect((await ask(mara, boardRoutes.boards, { query: { q: 'unheard' } })).boards).toHaveLength(1);
  // The list was asked for after the board was made, but its recorded path has the query with it,
  // so this finds the POST. The token is replaced in the record.
  const { method, body, headers } = (await service.requests()).findLast(({ path }) => path === '/api/boards')!;
  expect([method, body, headers['authorization']]).toEqual(['POST', '{"name":"Unheard","visibility":"private"}', '…']);
});

test('keeps the address that others reach it at, and its port with it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-service-'));
  const address = 'https://boards.example.com';
  const first = await startTestService({ folder, address });
  const { port } = readSettings(folder)!;
  await first.stop();

  // Somebody else is there for a moment.
  const other = createServer().listen(port, '127.0.0.1');
  await once(other, 'listening');
  // Not awaited yet: the start can't finish before the port is free, and that happens only 400 ms
  // later.
  const starting = startTestService({ folder, port: undefined, restAfter: 60 });
  setTimeout(() => other.close(), 400);
  const again = await starting;
  // With an address that others use, the service waits for its port instead of moving to another
  // as above, since whatever passes requests on to it knows only this one.
  expect([again.origin, again.here]).toEqual([address, `http://127.0.0.1:${port}`]);
  // Others may come at any time.
  await wait(300);
  expect((await fetch(`${again.here}/auth/signin`)).status).toBe(200);
  await again.stop();

  const alone = await startTestService({ folder, address: '' });
  // Without an address of its own, the service is known by where it listens, and the stored
  // address is gone as well, so that a later start doesn't bring it back.
  expect(alone.origin).toBe(alone.here);
  await alone.stop();
  expect(readSettings(folder)).not.toHaveProperty('address');
  rmSync(folder, { recursive: true });
});

test('whoever comes by an address of which it knows nothing can read that', async () => {
  const [, port] = service.origin.split(/:(?=\d)/);
  const read = async (path: string) => {
    // Goes to this machine, but names another host, as an outdated link would.
    const asked = request({ port, path, headers: { Host: 'old.example.com' } }).end();
    const [answer] = (await once(asked, 'response')) as [IncomingMessage];
    return { status: answer.statusCode, text: await text(answer) };
  };
  const page = await read('/auth/signin');
  expect([page.status, page.text]).toEqual([421, expect.stringContaining('Ask whoever sent you the link')]);
  const [, style] = /rel="stylesheet" href="(.*?)"/.exec(page.text)!;
  // The page's style has to load under the unknown host too, or the explanation would appear
  // without it.
  expect((await read(style!)).status).toBe(200);
});
