// What the host of a board guarantees to everybody who speaks to it, over real connections.

import {
  copyFileSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { request } from 'node:http';
import type { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import WebSocket from 'ws';
import { item } from '../../../tests/small-scene.ts';
import type { Change } from '../../model/changes.ts';
import { Store as Database } from '../../service/store.ts';
import type { HostMessage, Member } from '../wire.ts';
import { start } from './server.ts';
import { hash, Store } from './store.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-host-'));
/**
 * Port 0 lets the system choose a free one, which `host.port` then tells.
 */
const host = await start({ directory: folder, port: 0 });
const origin = `http://127.0.0.1:${host.port}`;
/**
 * The very store that the server works with. Tests prepare boards through it directly and watch
 * the effect over connections, or the other way round.
 */
const { store, config } = host;
afterAll(async () => {
  // Closed before the folder goes, since its database lies there.
  await host.close();
  rmSync(folder, { recursive: true });
});

let owner: Member;
let ownerToken: string;
// All tests share one host, but each gets a new board with its own owner. Ids such as “a” can
// therefore be used again without meeting those of an earlier test.
beforeEach(() => {
  ({ token: ownerToken } = store.create('Chairs', 'Mara'));
  owner = store.authenticate(ownerToken);
});
/**
 * Invites and redeems in one step, past the HTTP route. Each call makes another member, even under
 * the same name, and answers his token.
 */
const admit = (role: string, name = 'Ilse') => store.redeem(store.invite(owner, role), name).token;

type Sent = { token?: string; headers?: Record<string, string>; body?: unknown; method?: string };
/**
 * A body turns the request into a POST unless a method is given. Bytes are sent as they are and
 * all else as JSON, and an empty token sends no authorization. `json` is there only for answers
 * that begin with a brace.
 */
async function ask(route: string, { token = '', headers, body, method = body ? 'POST' : 'GET' }: Sent = {}) {
  const answer = await fetch(origin + route, {
    method,
    headers: { ...(token && { Authorization: `Bearer ${token}` }), ...headers },
    ...(body !== undefined && { body: body instanceof Uint8Array ? (body as never) : JSON.stringify(body) }),
  });
  const text = await answer.text();
  return {
    status: answer.status,
    headers: answer.headers,
    text,
    ...(text.startsWith('{') && { json: JSON.parse(text) }),
  };
}

class Guest {
  /**
   * Keeps every message in the order of arrival. Nothing is taken out, so tests count from the
   * start or slice off what they had heard before.
   */
  readonly heard: HostMessage[] = [];
  readonly socket: WebSocket;
  constructor(token: string) {
    this.socket = new WebSocket(`${origin.replace('http', 'ws')}/live`, {
      headers: { Authorization: `Bearer ${token}` },
    });
    this.socket.on('message', (data) => this.heard.push(JSON.parse(String(data))));
  }
  send = (message: unknown): void => this.socket.send(typeof message === 'string' ? message : JSON.stringify(message));
  of = <Type extends HostMessage['type']>(type: Type) =>
    this.heard.filter((message): message is HostMessage & { type: Type } => message.type === type);
}
/**
 * Waits for the snapshot, so that edits made after this come as messages of their own and aren't
 * already part of the first one.
 */
async function connect(token: string): Promise<Guest> {
  const guest = new Guest(token);
  await expect.poll(() => guest.of('snapshot').length).toBe(1);
  return guest;
}

/**
 * The text of the note is its id, and it lies at x = 0 unless told otherwise.
 */
const note = (id: string, x = 0): Change => ({
  ...{ collection: 'items', id },
  create: item(id, { type: 'note', text: id, x }),
});
/**
 * Joins id and position: a note “a” at x = 3 reads “a3”.
 */
const names = (member = owner) => store.board(member).scene.items.map(({ id, x }) => `${id}${x}`);

test('an invitation admits one person, once, within a day', () => {
  const invitation = store.invite(owner, 'editor');
  const refusal = 'This invitation has expired or has already been used.';
  // The third name has 61 characters with its leading blank and 60 without, so the length counts
  // before trimming. None of these refusals uses up the invitation, which is redeemed right after.
  for (const name of ['', '  ', ` ${'x'.repeat(60)}`, 5])
    expect(() => store.redeem(invitation, name)).toThrow('Enter your name (up to 60 characters).');
  const { token } = store.redeem(invitation, ' Ilse ');
  expect(store.authenticate(token)).toEqual({
    id: expect.any(String),
    board: owner.board,
    name: 'Ilse',
    role: 'editor',
  });
  // A used, an invented and a missing invitation get the same sentence, so the answer doesn't tell
  // which of them it was.
  for (const wrong of [invitation, 'made up', undefined]) expect(() => store.redeem(wrong, 'Tomas')).toThrow(refusal);
  expect(() => store.invite(store.authenticate(token), 'viewer')).toThrow('Only the owner can invite people.');
  // Ownership can't be handed on by invitation, not even by the owner.
  expect(() => store.invite(owner, 'owner')).toThrow('Invalid role.');
});

test('times count to the millisecond', () => {
  // The store reads the time through a function, so the test moves the clock by changing this
  // variable.
  let now = 1000;
  const directory = mkdtempSync(join(tmpdir(), 'quillfen-host-'));
  const late = new Store(directory, () => now);
  // Empty names are replaced by defaults, as the next line shows. The same holds for the medium
  // below, which is listed as “Reference”.
  const mara = late.authenticate(late.create('', '').token);
  expect([mara.name, late.board(mara).name]).toEqual(['Owner', 'Shared board']);
  const invitation = late.invite(mara, 'viewer');
  late.addAsset(mara, { id: 'a', name: '', type: 'image', extension: '.png' }, Buffer.from('a'));
  // Exactly 24 hours later the two limits differ: the invitation is already refused, but the
  // unused medium may not be removed yet. One millisecond more makes it eligible.
  now += 86_400_000;
  expect(late.storage(mara)).toEqual([
    { id: 'a', name: 'Reference', type: 'image', extension: '.png', size: 1, used: false, eligible: false },
  ]);
  expect(() => late.redeem(invitation, 'Ilse')).toThrow('This invitation has expired');
  now++;
  expect(late.cleanup(mara, ['a'])).toBe(1);
  late.close();
  rmSync(directory, { recursive: true });
});

test('an edit reaches everybody on the board in order, and nobody else', async () => {
  // On another board of the same host. By the end it has heard its own snapshot and presence and
  // nothing of the ten edits.
  const stranger = await connect(store.create('Tables', 'Odile').token);
  const [mara, ilse] = [await connect(ownerToken), await connect(admit('editor'))];
  // Both have to be present before the first edit, or the lists compared below could differ in
  // length.
  await expect
    .poll(() =>
      mara
        .of('presence')
        .at(-1)
        ?.people.map(({ name, role }) => `${name} ${role}`),
    )
    .toEqual(['Mara owner', 'Ilse editor']);
  for (let at = 0; at < 5; at++) {
    // The two connections race, so which edit comes first isn't fixed. What must hold is that both
    // hear the same order, with revisions from 1 to 10 without a gap.
    mara.send({ type: 'edit', id: `m${at}`, changes: [note(`m${at}`)] });
    ilse.send({ type: 'edit', id: `i${at}`, changes: [note(`i${at}`)] });
  }
  await expect.poll(() => ilse.of('edit').length).toBe(10);
  expect(mara.of('edit')).toEqual(ilse.of('edit'));
  expect(ilse.of('edit').map(({ revision }) => revision)).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10]);
  expect(names().toSorted()).toHaveLength(10);
  ilse.socket.close();
  // Closing a connection takes the person off the list that the others get.
  await expect.poll(() => mara.of('presence').at(-1)?.people.length).toBe(1);
  expect(stranger.heard.map(({ type }) => type)).toEqual(['snapshot', 'presence']);
});

test('everybody hears what the host has made of the words of two people, whatever version merges them otherwise', async () => {
  const [mara, ilse] = [await connect(ownerToken), await connect(admit('editor'))];
  // `had` is the text that the sender saw when he began to type. Both people started from “Oak”,
  // so the second edit doesn't know of the first.
  const edit = (text: string) => [{ collection: 'items', id: 'words', set: { text }, had: { text: 'Oak' } }];
  // The note is created with its id as text and set to “Oak” within one edit, so changes of one
  // message build on each other in order.
  mara.send({
    type: 'edit',
    id: '1',
    changes: [note('words'), { collection: 'items', id: 'words', set: { text: 'Oak' } }],
  });
  mara.send({ type: 'edit', id: '2', changes: edit('Ash') });
  // “Ash” has to be at the host before “Elm” is sent, since the merged order “Elm Ash” depends on
  // which came first.
  await expect.poll(() => ilse.of('edit').length).toBe(2);
  ilse.send({ type: 'edit', id: '3', changes: edit('Elm') });
  // What is passed on is the merged text and not the “Elm” that was sent. Clients that took over
  // the sent change would have lost “Ash”.
  await expect
    .poll(() => mara.of('edit').at(-1)?.changes)
    .toEqual([{ collection: 'items', id: 'words', set: { text: 'Elm Ash' }, unset: [] }]);
});

test('who is hostile changes nothing for the others', async () => {
  // Made before anybody connects, so it comes with the snapshots. The owner's count of edits below
  // then starts from 0.
  store.edit(owner, [note('a')]);
  const [mara, ilse] = [await connect(ownerToken), await connect(admit('editor'))];
  const viewer = await connect(admit('viewer', 'Odile'));
  // Each row holds a sender, a message and the error he gets. The one with `__proto__` is written
  // as raw JSON, because an object literal would set the prototype and JSON.stringify would leave
  // the field out.
  const refused: [Guest, unknown, string | RegExp][] = [
    [viewer, { type: 'edit', id: 'v', changes: [note('b')] }, 'This board is view only.'],
    [ilse, 'no message', /JSON/],
    [ilse, { type: 'edit', id: 'x'.repeat(101), changes: [] }, 'Invalid message ID.'],
    [ilse, { type: 'edit', id: 'e', changes: 'all' }, 'Invalid board changes.'],
    [
      ilse,
      { type: 'edit', id: 'e', changes: [{ collection: 'boards', id: 'a', remove: true }] },
      'Invalid board change.',
    ],
    [
      ilse,
      '{"type":"edit","id":"e","changes":[{"collection":"items","id":"a","set":{"__proto__":1}}]}',
      'Invalid field.',
    ],
    [
      ilse,
      {
        type: 'edit',
        id: 'e',
        changes: [{ collection: 'items', id: 'p', create: item('p', { assetId: '../host.json' }) }],
      },
      'Upload this reference before adding it to the board.',
    ],
  ];
  for (const [guest, message, sentence] of refused) {
    // Errors add up over the rows, so only those that came after this message are compared.
    const before = guest.of('error').length;
    guest.send(message);
    await expect
      .poll(() =>
        guest
          .of('error')
          .slice(before)
          .map(({ error }) => error),
      )
      .toEqual([sentence instanceof RegExp ? expect.stringMatching(sentence) : sentence]);
  }
  // What no board may hold is left out, and the rest counts.
  const broken = { collection: 'items', id: 'a', set: { w: 'wide', x: 7 } };
  // One message with a bad value, an incomplete item and a good note. It arrives as a single edit:
  // “a” keeps a numeric width, “n” is missing and “b” is there.
  ilse.send({
    type: 'edit',
    id: 'e',
    changes: [broken, { collection: 'items', id: 'n', create: { id: 'n' } }, note('b')],
  });
  await expect.poll(() => mara.of('edit').length).toBe(1);
  expect(store.board(owner).scene.items.map(({ id, w }) => [id, typeof w])).toEqual([
    ['a', 'number'],
    ['b', 'number'],
  ]);

  // More than a message may hold ends the sender's connection alone.
  ilse.send('x'.repeat(8 * 1024 * 1024 + 1));
  await expect.poll(() => ilse.socket.readyState).toBe(WebSocket.CLOSED);
  // The owner's connection outlives the other's, and the errors of the others were not sent to
  // him.
  expect(mara.socket.readyState).toBe(WebSocket.OPEN);
  expect(mara.of('error')).toEqual([]);
});

test('whoever talks without an end is cut off, and the others hear little of it', async () => {
  const [mara, viewer] = [await connect(ownerToken), await connect(admit('viewer', 'Odile'))];
  // Listens before the flood begins, so the close can't be missed. A viewer is used because moving
  // the cursor is open to him too.
  const closed = new Promise((resolve) => viewer.socket.on('close', (_, reason) => resolve(String(reason))));
  for (let at = 0; at < 30_000; at++) viewer.send({ type: 'cursor', x: at, y: 0 });
  expect(await closed).toBe('That was too much at once.');
  // The host has to go on serving the others afterwards. Of up to 30,000 cursor messages the owner
  // may have heard fewer than 2000.
  mara.send({ type: 'edit', id: 'm', changes: [note('m')] });
  await expect.poll(() => mara.of('edit').length).toBe(1);
  expect(mara.of('cursor').length).toBeLessThan(2000);
});

test('a host that is killed comes back with every edit, however many there were since it wrote the board down', () => {
  const directory = mkdtempSync(join(folder, 'killed-'));
  const hosted = new Store(directory, Date.now, 100_000);
  const { token } = hosted.create('Chairs', 'Mara');
  const mara = hosted.authenticate(token);
  hosted.edit(mara, [note('n')]);
  // The names grow from 300 to 900 characters with the digits of the number, some 327,600
  // characters in all. That is more than three times the 100,000 given to the store.
  for (let at = 1; at <= 400; at++)
    hosted.edit(mara, [{ collection: 'items', id: 'n', set: { x: at, name: String(at).repeat(300) } }]);
  // The files are copied while the store is still open, as a killed process would leave them.
  // Without the `-wal` file, edits not yet moved into the main database would be missing.
  const left = mkdtempSync(join(folder, 'left-'));
  for (const name of ['boards.sqlite', 'boards.sqlite-wal']) copyFileSync(join(directory, name), join(left, name));
  const next = new Store(left);
  expect(next.board(mara)).toEqual(hosted.board(mara));
  // One edit made the note, 400 changed it, and this one is the next: 402. Numbering goes on where
  // the first store was.
  expect(next.edit(mara, [note('m')]).revision).toBe(402);
  next.close();
  hosted.close();
  // Opened once more after a regular close, so the edit made after the recovery must have lasted
  // too.
  expect(new Store(left).board(mara).scene.items.map(({ id, x }) => `${id}${x}`)).toEqual(['n400', 'm0']);
});

test('edits don’t fill the disk of whoever hosts', () => {
  const directory = mkdtempSync(join(folder, 'log-'));
  const small = new Store(directory, Date.now, 10_000);
  const member = small.authenticate(small.create('Chairs', 'Mara').token);
  // The item doesn't exist, so the board stays as small as it was and only the log could grow. The
  // edits carry over 100,000 characters.
  for (let at = 0; at < 100; at++)
    small.edit(member, [{ collection: 'items', id: 'gone', set: { name: 'x'.repeat(1000) } }]);
  small.close();
  // Opened past the host's own store, to look at the table of events itself.
  const database = new Database(join(directory, 'boards.sqlite'));
  const log = database.get<{ last: number; size: number }>(
    'SELECT max(revision) AS last, sum(length(changes)) AS size FROM events',
  )!;
  database.close();
  // The last revision is kept although older events are gone. The bound leaves some room above the
  // 10,000 given to the store.
  expect(log.last).toBe(100);
  expect(log.size).toBeLessThan(13_000);
});

test('each hour there is a whole copy of what has changed, to be put in the place of a damaged database', async () => {
  const directory = mkdtempSync(join(folder, 'copied-'));
  // Stands still unless moved by hand, so the first two copies below fall on the same moment.
  let now = Date.now();
  const hosted = new Store(directory, () => now);
  const { token } = hosted.create('Chairs', 'Mara');
  const add = (id: string): unknown =>
    hosted.edit(hosted.authenticate(token), [{ collection: 'items', id, create: item(id, { type: 'note' }) }]);
  // Puts the copy under the database's name into an empty folder and opens it as a host would. The
  // token works there as well, so the members are part of the copy.
  const restored = (): string[] => {
    const again = mkdtempSync(join(folder, 'restored-'));
    copyFileSync(join(directory, 'boards-copy.sqlite'), join(again, 'boards.sqlite'));
    const store = new Store(again);
    const { scene } = store.board(store.authenticate(token));
    store.close();
    return scene.items.map(({ id }) => id);
  };
  add('a');
  await hosted.copy();
  add('b');
  await hosted.copy();
  // The second call came within the hour and wrote nothing, so “b” isn't in the copy yet.
  expect(restored()).toEqual(['a']);
  // An hour has passed and the board has changed since, so the next call writes a new copy.
  now += 3_600_000;
  await hosted.copy();
  expect(restored()).toEqual(['a', 'b']);
  hosted.close();
});

test('only whoever can read the folder hosts boards here, and stops it', async () => {
  // Answered without any token. The id is therefore public, and the loop below checks that it
  // doesn't pass for the secret.
  const health = { service: 'pelliton', version: 3, id: config.id, proof: expect.any(String) };
  expect((await ask('/health')).json).toEqual(health);
  // Only the user who runs the host may read or write the file with its settings.
  expect(statSync(join(folder, 'host.json')).mode & 0o777).toBe(0o600);
  const body = { name: 'Mine', user: 'Odile' };
  for (const headers of [{ 'X-Host-Secret': '' }, { 'X-Host-Secret': config.id }])
    for (const route of ['/create', '/stop'])
      expect(await ask(route, { headers, body })).toMatchObject({
        status: 400,
        json: { error: 'Host authorization required.' },
      });
  const { json } = await ask('/create', { headers: { 'X-Host-Secret': config.admin }, body });
  // The answer of `/create` holds the token under the name that `ask` expects, so it is passed on
  // whole.
  expect((await ask('/board', json)).json).toMatchObject({
    name: 'Mine',
    revision: 0,
    assets: [],
    member: { role: 'owner' },
  });

  const refusal = { status: 400, json: { error: 'Invitation or sign-in is no longer valid.' } };
  // The sign-in is checked before the route: without a valid token an unknown address gives the
  // same refusal as a real one. The 404 is for members.
  for (const token of ['', 'wrong'])
    for (const route of ['/board', '/nowhere']) expect(await ask(route, { token })).toMatchObject(refusal);
  expect(await ask('/nowhere', json)).toMatchObject({ status: 404, json: { error: 'Not found.' } });
  // No secret lies in the database as it is.
  const files = readdirSync(folder).filter((name) => name.startsWith('boards'));
  // Takes in the files that SQLite keeps beside the database. Finding the hash in the next line
  // shows that the search would have met the token, had it been written.
  expect(files.some((name) => readFileSync(join(folder, name)).includes(json.token))).toBe(false);
  expect(files.some((name) => readFileSync(join(folder, name)).includes(hash(json.token)))).toBe(true);
});

test('nobody fills the memory of the host with uploads', async () => {
  // Announces 70,000,000 bytes, which is below the limit for a medium, but sends a few and never
  // ends. An answer therefore comes before the upload is complete.
  const begin = (token: string) => {
    const sending = request(`${origin}/assets/film`, {
      method: 'PUT',
      headers: { Authorization: `Bearer ${token}`, 'Content-Length': 70_000_000 },
    });
    sending.write('the beginning of a film');
    return new Promise<number | string>((resolve) => {
      sending.on('response', ({ statusCode }) => resolve(statusCode!));
      sending.on('error', () => resolve('cut off'));
    });
  };
  // A viewer is refused on his headers alone, without waiting for the rest.
  expect(await begin(admit('viewer'))).toBe(400);
  const editor = admit('editor');
  const [first] = [begin(editor), await expect.poll(() => readdirSync(folder)).toBeTruthy()];
  void begin(editor);
  // A second upload by the same member ends his first, so unfinished ones don't pile up.
  expect(await first).toBe('cut off');
});

test('a large board takes little of a slow line, which breaks again and again', async () => {
  const size = 2000;
  store.edit(
    owner,
    Array.from({ length: size }, (_, at) => note(`note-${at}`, at)),
  );
  const opening = new WebSocket(`${origin.replace('http', 'ws')}/live`, {
    headers: { Authorization: `Bearer ${admit('viewer')}` },
  });
  let line: Socket | undefined;
  // This socket counts the bytes as they came over the line, while the message handed to the
  // listener is already unpacked.
  opening.on('upgrade', ({ socket }) => (line = socket));
  const text = await new Promise<string>((resolve) => opening.once('message', (data) => resolve(String(data))));
  expect(JSON.parse(text).scene.items).toHaveLength(size);
  // The snapshot has to be compressed to less than a fifth of its length for this to hold.
  expect(line!.bytesRead).toBeLessThan(text.length / 5);
  opening.terminate();
});

test('whoever connects again and again has the last lines alone, since each is sent the whole board', async () => {
  const viewer = admit('viewer');
  const guests: Guest[] = [];
  // One after the other, each with its snapshot, so the order in which they connected is certain.
  for (let i = 0; i < 5; i++) guests.push(await connect(viewer));
  // One digit for each connection in that order: “00111” means that the first two were closed and
  // the last three are open.
  const open = () => guests.map(({ socket }) => Number(socket.readyState === WebSocket.OPEN)).join('');
  await expect.poll(open).toBe('00111');
  // Nor does anybody wait until a long message of his is read.
  guests[4]!.send(' '.repeat(1_000_000));
  await expect.poll(open).toBe('00110');
  for (const { socket } of guests) socket.terminate();
  // Answers the status if the host refuses the connection, and undefined if it opens. The empty
  // error listener is needed because Node throws an `error` event that nobody listens to.
  const knock = () =>
    new Promise<unknown>((resolve) => {
      const headers = { Authorization: `Bearer ${viewer}` };
      const socket = new WebSocket(`${origin.replace('http', 'ws')}/live`, { headers });
      socket.on('error', () => {});
      socket.on('unexpected-response', (_, { statusCode }) => resolve(statusCode));
      socket.on('open', () => resolve(socket.terminate()));
    });
  // All twelve start at once. Which of them are refused isn't fixed, so one 429 is enough.
  expect(await Promise.all(Array.from({ length: 12 }, knock))).toContain(429);
});

test('media are stored once and whole, whatever was cut off before', async () => {
  // The name is encoded to keep the header within plain ASCII.
  const headers = {
    'X-Asset-Name': encodeURIComponent('Öl.png'),
    'X-Asset-Type': 'image',
    'X-Asset-Extension': '.png',
  };
  // `more` is spread last and so replaces single headers, which the refused cases below use.
  const put = (id: string, body: Uint8Array, token = ownerToken, more = {}) =>
    ask(`/assets/${id}`, { method: 'PUT', token, headers: { ...headers, ...more }, body });
  const bytes = Buffer.from('0123456789');
  expect((await put('a', bytes)).json).toEqual({ ok: true });
  // A file is named after the hash of its content, so its right name can be told from the bytes
  // alone.
  const blob = join(folder, 'blobs', hash(bytes));
  // The host was killed while it wrote, and an older one left half of a file under its name.
  truncateSync(blob, 4);
  writeFileSync(`${blob}.part`, '01');
  // The same id with the same bytes is accepted again, and this time repairs the file of which 4
  // of 10 bytes were left.
  expect((await put('a', bytes)).json).toEqual({ ok: true });
  expect(readFileSync(blob)).toEqual(bytes);
  const other = store.create('Tables', 'Odile').token;
  expect((await put('b', bytes, other)).json).toEqual({ ok: true });
  // Two boards, two ids, one file, and the partial one is gone. This needs an otherwise empty
  // folder, so tests that store media on the shared host have to stand after this one.
  expect(readdirSync(join(folder, 'blobs'))).toEqual([hash(bytes)]);

  // In turn: an id already taken by other bytes, two kinds that aren't media, a viewer, one byte
  // over 80 MB, and a medium that belongs to another board.
  const cases: [answer: Awaited<ReturnType<typeof put>>, sentence: string][] = [
    [await put('a', Buffer.from('other')), 'Conflicting asset ID.'],
    [await put('c', bytes, ownerToken, { 'X-Asset-Extension': '.html' }), 'Unsupported media.'],
    [await put('c', bytes, ownerToken, { 'X-Asset-Type': 'file' }), 'Unsupported media.'],
    [await put('c', bytes, admit('viewer')), 'This board is view only.'],
    [await put('c', Buffer.alloc(80 * 1024 * 1024 + 1)), 'Upload is too large.'],
    [await ask('/assets/b', { token: ownerToken }), 'Reference not found.'],
  ];
  for (const [{ status, json }, sentence] of cases) expect([status, json.error]).toEqual([400, sentence]);
  // `fetch` resolves `%2e%2e/` itself and asks for `/host.json`, while `..%2F` reaches the host as
  // written. Neither may lead out of the folder of media.
  for (const path of ['..%2Fhost.json', '%2e%2e/host.json', 'a/b'])
    expect((await ask(`/assets/${path}`, { token: ownerToken })).status).toBe(404);

  // Both ends of a range count, so 2-4 gives three bytes, and an end past the file is cut to its
  // last byte. Null means that the answer has no such header.
  const ranges: [range: string | undefined, status: number, text: string, contentRange: string | null][] = [
    [undefined, 200, '0123456789', null],
    ['bytes=0-', 206, '0123456789', 'bytes 0-9/10'],
    ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
    ['bytes=8-99', 206, '89', 'bytes 8-9/10'],
    ['bytes=4-2', 416, '', expect.anything()],
    ['bytes=10-', 416, '', expect.anything()],
    ['bytes=-3', 416, '', null],
    ['bytes=0-1,3-4', 416, '', null],
  ];
  for (const [range, status, text, contentRange] of ranges) {
    const answer = await ask('/assets/a', { token: ownerToken, ...(range && { headers: { Range: range } }) });
    // The range serves as the message, so a failure names its case.
    expect([answer.status, answer.text, answer.headers.get('Content-Range')], range).toEqual([
      status,
      text,
      contentRange,
    ]);
  }

  // A file that another board still has stays.
  expect(() => store.cleanup(owner, ['a'])).toThrow('Only unused assets older than 24 hours can be removed.');
  expect(store.cleanup(owner, [])).toBe(0);
});

test('a picture may pass a film that has come in part', () => {
  // Answers how many bytes the host has of the medium, which is where the next part has to begin.
  const send = (id: string, from: number, bytes: string, size: number): number =>
    store.addPart(owner, { id, name: id, type: 'image', extension: '.png' }, { from, size }, Buffer.from(bytes));
  expect(send('film', 0, 'oak ', 12)).toBe(4);
  expect(send('one', 0, '1', 1)).toBe(1);
  expect(send('two', 0, '2', 1)).toBe(1);
  // The film goes on at 4 although two pictures were completed in between.
  expect(send('film', 4, 'and ash.', 12)).toBe(12);
  expect(readFileSync(store.asset(owner, 'film').file, 'utf8')).toBe('oak and ash.');
  // Whoever begins more than two has to begin the first anew.
  for (const id of ['a', 'b', 'c']) send(id, 0, '1', 2);
  // The third beginning pushed out the first, so a part that starts at 1 finds nothing to follow.
  // The answer 0 tells the sender to start over.
  expect(send('a', 1, '2', 2)).toBe(0);
});

test('nobody finds an invitation by trying', async () => {
  const body = { invite: 'guess', name: 'Odile' };
  const errors = [];
  // One after the other, so that the twenty-first is certain to be the refused one. Invitations
  // redeemed through `admit` don't pass this route and aren't counted here.
  for (let at = 0; at < 21; at++) errors.push((await ask('/redeem', { body })).json.error);
  expect(new Set(errors.slice(0, 20))).toEqual(new Set(['This invitation has expired or has already been used.']));
  expect(errors[20]).toBe('Too many attempts. Try again in a minute.');
  // Attempts are counted by this address, so another guest isn't shut out by the one who guessed.
  const other = { 'X-Forwarded-For': '203.0.113.7' };
  // Nor can anybody fill the memory meanwhile.
  const long = { ...body, guest: 'x'.repeat(5000) };
  expect((await ask('/redeem', { body: long, headers: other })).json.error).toBe('Upload is too large.');
  // A real invitation is still taken from the other address while the first one has to wait.
  expect(
    (await ask('/redeem', { body: { ...body, invite: store.invite(owner, 'viewer') }, headers: other })).json,
  ).toEqual({ board: owner.board, token: expect.any(String) });
});

test('a stopped host sends everybody away, and has all of it the next time', async () => {
  // A host of its own, since stopping the shared one would end the tests after it.
  const directory = mkdtempSync(join(tmpdir(), 'quillfen-host-'));
  const first = await start({ directory, port: 0 });
  const { token } = first.store.create('Chairs', 'Mara');
  first.store.edit(first.store.authenticate(token), [note('a', 3)]);
  const guest = new WebSocket(`ws://127.0.0.1:${first.port}/live`, { headers: { Authorization: `Bearer ${token}` } });
  await expect.poll(() => guest.readyState).toBe(WebSocket.OPEN);
  const answer = await fetch(`http://127.0.0.1:${first.port}/stop`, {
    method: 'POST',
    headers: { 'X-Host-Secret': first.config.admin },
  });
  expect(await answer.json()).toEqual({ ok: true });
  await expect.poll(() => guest.readyState).toBe(WebSocket.CLOSED);
  // Closing also has to succeed after `/stop` has already ended the host.
  await first.close();
  const second = await start({ directory, port: 0 });
  // Guests don't learn where anything lies on the host's computer.
  rmSync(join(directory, 'blobs'), { recursive: true });
  // With the folder gone the file can't be written. The guest gets a general sentence in place of
  // the system's error, which would name the path.
  const failed = await fetch(`http://127.0.0.1:${second.port}/assets/a`, {
    ...{ method: 'PUT', body: 'a picture' },
    headers: { Authorization: `Bearer ${token}`, 'X-Asset-Type': 'image', 'X-Asset-Extension': '.png' },
  });
  expect(await failed.json()).toEqual({ error: 'The host could not complete this request.' });
  // The id and the secret are read back from the folder and not made anew, so whoever knew the
  // host before still does.
  expect(second.config).toEqual(first.config);
  // The token from before the stop signs in again, and the edit is there.
  expect(second.store.board(second.store.authenticate(token)).scene.items).toMatchObject([{ id: 'a', x: 3 }]);
  await second.close();
  rmSync(directory, { recursive: true });
});
