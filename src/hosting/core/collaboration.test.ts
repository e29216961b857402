// This computer's side of a hosted board, against real hosts and some that are none.

import { randomBytes } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import fc from 'fast-check';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { lineTo, silence } from '../../../tests/line.ts';
import { makeEdits, randomEdits } from '../../../tests/random-scene.ts';
import { board, drawing, group, item } from '../../../tests/small-scene.ts';
import { heard, merged, opened, unsent } from '../../cloud/live.ts';
import { findAsset, forgetAssets, registerAsset } from '../../media/core/assets.ts';
import { type Change, mediaIn, type Shared, shared } from '../../model/changes.ts';
import { normalizeLayers } from '../../model/layers.ts';
import type { Asset, Item, Scene } from '../../model/scene.ts';
import { Store as Database } from '../../service/store.ts';
import type { HostedBoard, HostingEvent } from '../requests.ts';
import { start } from '../service/server.ts';
import { largestMessage } from '../wire.ts';
import { Collaboration } from './collaboration.ts';
import { address, readInvitation, writeInvitation } from './invitation.ts';
import { inMessages } from './messages.ts';

/** In signs of JSON, what a board may have. */
const room = vi.hoisted(() => ({ signs: Number.POSITIVE_INFINITY }));
vi.mock('../../boards/full-boards.ts', async (load) => ({
  ...(await load<typeof import('../../boards/full-boards.ts')>()),
  // Twice as much for the owner.
  isTooLarge: (size: number, before: number, more: number) => size > room.signs * (more ? 2 : 1) && size > before,
}));

const folder = mkdtempSync(join(tmpdir(), 'quillfen-hosting-'));
const host = await start({ directory: join(folder, 'collaboration-host'), port: 0 });
const server = `http://127.0.0.1:${host.port}`;
afterAll(async () => {
  await host.close();
  rmSync(folder, { recursive: true });
});

/** A page without a window: it follows the news, and sends what it makes of the board. */
class Person {
  readonly events: HostingEvent[] = [];
  readonly client: Collaboration;
  live = opened(board({}), 0);
  now = this.live.told;
  constructor(name: string, own = { folder: join(folder, 'collaboration-host'), port: host.port }) {
    mkdirSync(join(folder, name), { recursive: true });
    this.client = new Collaboration({
      profile: join(folder, name),
      localHost: { program: '', ...own },
      secrets: {
        available: async () => true,
        unlock: async () => true,
        encrypt: async (text) => Buffer.from(text),
        decrypt: async (bytes) => String(Buffer.from(bytes)),
      },
      askWhoWaits: (heard) => this.askWhoWaits(heard),
      emit: (event) => {
        this.events.push(event);
        if (event.type !== 'snapshot') return;
        const joined = merged(heard(this.live, event)!, this.now);
        this.live = joined.live;
        this.show(joined.board);
      },
    });
    people.push(this);
  }
  /** Whoever can wait for the host does, unless a test cancels. */
  askWhoWaits = (heard: AbortSignal): Promise<null> =>
    new Promise((resolve) => heard.addEventListener('abort', () => resolve(null)));
  begin(board: HostedBoard | null): void {
    const { scene, revision } = board!;
    this.live = opened(scene, revision);
    this.now = this.live.told;
  }
  /** The board on the page is another now, and the others hear what is new of it. */
  show(next: Shared): void {
    const before = this.live;
    this.now = next;
    this.live = unsent(before, next, crypto.randomUUID());
    const { id, changes } = this.live.pending.at(-1) ?? { id: '', changes: [] };
    if (this.live !== before) void this.send(changes, id);
  }
  async send(changes: readonly Change[], id: string = crypto.randomUUID()): Promise<void> {
    for (const medium of mediaIn(changes)) await this.client.bring(medium);
    await this.client.publish({ id, changes });
  }
  of = (type: string) => this.events.filter((event) => event.type === type);
}
const people: Person[] = [];
afterEach(() => {
  for (const { client } of people.splice(0)) client.leave();
  forgetAssets();
});

async function pair(role = 'editor'): Promise<[Person, Person]> {
  const [mara, ilse] = [new Person('mara'), new Person('ilse')];
  mara.begin(await mara.client.host({ name: 'Chairs', user: 'Mara' }));
  ilse.begin(await ilse.client.join({ code: await mara.client.invite({ server, role }), name: 'Ilse' }));
  return [mara, ilse];
}
const note = (id: string): Change => ({ collection: 'items', id, create: item(id, { type: 'note', text: id }) });
const ids = ({ live }: Person) => live.board.items.map(({ id }) => id);

test('people who work at once all end with the board that the host has', async () => {
  const [mara, ilse] = await pair();
  const tomas = new Person('tomas');
  const code = await mara.client.invite({ server, role: 'editor' });
  tomas.begin(await tomas.client.join({ code, name: 'Tomas' }));
  const picture = join(folder, 'ash.png');
  writeFileSync(picture, 'a picture');
  await registerAsset(picture, 'Ash.png', 'ash');

  const all = [mara, ilse, tomas];
  for (const [nth, edits] of fc.sample(randomEdits, { numRuns: 150, seed: 7 }).entries()) {
    const who = all[nth % 3]!;
    const scene = JSON.parse(JSON.stringify(who.now)) as Scene;
    makeEdits(scene, edits, `${nth}-`);
    for (const item of scene.items) if (item.type !== 'note') item.assetId = 'ash';
    who.show(shared(normalizeLayers(scene), who.now));
    if (nth % 4 === 0) await new Promise(setImmediate);
  }
  const plain = (value: object): unknown => JSON.parse(JSON.stringify(value));
  const kept = (): unknown => plain(host.store.board({ board: mara.client.session!.board }).scene);
  await expect.poll(() => all.map(({ live }) => live.pending.length)).toEqual([0, 0, 0]);
  for (const person of all) await expect.poll(() => plain(person.now)).toEqual(kept());
  expect(mara.now.items.length + mara.now.annotations.length).toBeGreaterThan(5);
  expect(all.flatMap((person) => person.of('error'))).toEqual([]);
});

test('a full board takes back what is added, says so, and goes on; what its owner brings has room beyond that', async () => {
  const [mara, ilse] = await pair();
  room.signs = 5000;
  const add = (who: Person, id: string, text = id): void => {
    const scene = JSON.parse(JSON.stringify(who.now)) as Scene;
    scene.items.push(item(id, { type: 'note', text }));
    who.show(shared(normalizeLayers(scene), who.now));
  };
  const shown = (who: Person) => who.now.items.map(({ id }) => id);
  const refused = (who: Person) => who.events.flatMap((event) => ('refusal' in event && event.refusal) || []);
  add(ilse, 'long', 'a'.repeat(6000));
  const sentence = 'This board is full. Your last change has been taken back.';
  await expect.poll(() => refused(ilse)).toEqual([sentence]);
  expect([shown(ilse), ilse.live.pending]).toEqual([[], []]);
  add(ilse, 'short');
  await expect.poll(() => shown(mara)).toEqual(['short']);
  add(mara, 'own', 'a'.repeat(6000));
  await expect.poll(() => shown(ilse)).toEqual(['short', 'own']);
  expect(refused(mara)).toEqual([]);
  add(mara, 'more', 'a'.repeat(6000));
  await expect.poll(() => refused(mara)).toEqual([sentence]);
  expect([shown(mara), mara.live.pending]).toEqual([['short', 'own'], []]);
  room.signs = Number.POSITIVE_INFINITY;
  expect([...mara.of('error'), ...ilse.of('error')]).toEqual([]);
});

test.each([
  ['a guest', 1],
  ['the owner', 0],
] as const)(
  '%s puts more on a board than one message holds, and only what fits into none is taken back',
  async (_, nth) => {
    const both = await pair();
    const [ilse, mara] = [both[nth], both[nth ? 0 : 1]];
    const scene = JSON.parse(JSON.stringify(ilse.now)) as Scene;
    const text = 'a'.repeat(50_000);
    scene.groups.push(group('outer'), group('inner', { parentId: 'outer' }));
    for (let nth = 0; nth < 300; nth++) {
      const id = `n${nth}`;
      scene.items.push(item(id, { type: 'note', text, groupId: nth % 2 ? 'inner' : 'outer' }));
      scene.annotations.push(drawing(`on-${id}`, { parent: id }));
    }
    const all = shared(normalizeLayers(scene), ilse.now);
    ilse.show(all);
    await expect.poll(() => ilse.live.pending).toEqual([]);
    await expect.poll(() => mara.now).toEqual(all);
    expect(ilse.now).toEqual(all);

    const comment = { id: 'c', author: 'Ilse', text: 'a'.repeat(4000), start: 0, created: 0, resolved: false };
    const videoComments = Array.from({ length: 2500 }, (_, nth) => ({ ...comment, id: `c${nth}` }));
    const more = JSON.parse(JSON.stringify(all)) as Scene;
    more.items.push(item('Long', { type: 'note', videoComments }), item('short', { type: 'note' }));
    ilse.show(shared(normalizeLayers(more), all));
    await expect.poll(() => mara.now.items.at(-1)!.id).toBe('short');
    await expect.poll(() => ilse.now).toEqual(mara.now);
    expect(ilse.now.items).toHaveLength(301);
    const refusals = ilse.events.flatMap((event) => ('refusal' in event && event.refusal) || []);
    expect([refusals, ilse.of('error')]).toEqual([[expect.stringContaining('Long')], []]);
  },
);

test('a full disk of the host takes nobody’s connection, and no words', async () => {
  const [mara, ilse] = await pair();
  const { run } = Database.prototype;
  const disk = vi.spyOn(Database.prototype, 'run').mockImplementation(function (this: Database, ...[text, ...values]) {
    if (text.startsWith('INSERT INTO events')) throw Object.assign(new Error('full'), { code: 'SQLITE_FULL' });
    return run.call(this, text, ...(values as never[]));
  });
  await ilse.send([note('oak')]);
  await expect.poll(() => JSON.stringify(ilse.of('snapshot'))).toContain('disk of this board’s host is full');
  await ilse.send([note('ash')]);
  disk.mockRestore();
  await expect.poll(() => ids(mara), { timeout: 10_000 }).toEqual(['oak', 'ash']);
  expect(JSON.stringify(ilse.of('snapshot')).split('is full')).toHaveLength(2);
  expect([...ilse.of('error'), ...ilse.of('offline')]).toEqual([]);
});

test('media go to the host before what shows them, and come from there once', async () => {
  const [mara, ilse] = await pair();
  const picture = join(folder, 'oak.png');
  writeFileSync(picture, 'a picture');
  await registerAsset(picture, '../../Oak.png', 'oak');
  await mara.send([{ collection: 'items', id: 'a', create: item('a', { assetId: 'oak' }) }]);
  await expect.poll(() => ids(ilse)).toEqual(['a']);
  expect(ilse.of('snapshot')).toMatchObject([{ assets: [{ id: 'oak', type: 'image', url: 'pelmedia://asset/oak' }] }]);
  await expect(mara.send([{ collection: 'items', id: 'b', create: item('b', { assetId: 'gone' }) }])).rejects.toThrow(
    'Missing local reference.',
  );

  // On a computer that has never seen it.
  ilse.client.leave();
  forgetAssets();
  const tomas = new Person('tomas');
  const code = await mara.client.invite({ server, role: 'viewer' });
  const { assets } = (await tomas.client.join({ code, name: 'Tomas' }))!;
  expect(assets).toMatchObject([{ id: 'oak', type: 'image' }]);
  await expect(tomas.send([note('c')])).rejects.toThrow('This board is view only.');
});

test('a picture that the owner has cleaned up comes back when somebody undoes its removal', async () => {
  const [mara, ilse] = await pair();
  const picture = join(folder, 'fir.png');
  writeFileSync(picture, 'a picture of a fir');
  await registerAsset(picture, 'Fir.png', 'fir');
  const change: Change = { collection: 'items', id: 'a', create: item('a', { assetId: 'fir' }) };
  await ilse.send([change]);
  await expect.poll(() => ids(mara)).toEqual(['a']);
  await ilse.send([{ collection: 'items', id: 'a', remove: true } as Change]);
  await expect.poll(() => ids(mara)).toEqual([]);
  const [stored] = await mara.client.storage();
  vi.spyOn(host.store, 'storage').mockReturnValueOnce([{ ...stored!, eligible: true }]);
  expect(await mara.client.cleanup(['fir'])).toEqual({ removed: 1 });
  for (const person of [mara, ilse]) await expect.poll(() => person.of('removed')).toMatchObject([{ ids: ['fir'] }]);
  await ilse.send([change]);
  await expect.poll(() => ids(mara)).toEqual(['a']);
  expect(ilse.of('error')).toEqual([]);
});

test('whoever was let in, but could not get the board, comes back for it without another invitation', async () => {
  const mara = new Person('mara');
  mara.begin(await mara.client.host({ name: 'Chairs', user: 'Mara' }));
  const picture = join(folder, 'elm.png');
  writeFileSync(picture, 'a picture of an elm');
  await registerAsset(picture, 'Elm.png', 'elm');
  await mara.send([{ collection: 'items', id: 'a', create: item('a', { assetId: 'elm' }) }]);
  await expect.poll(() => ids(mara)).toEqual(['a']);
  const { file } = host.store.asset(host.store.authenticate(mara.client.session!.token), 'elm');
  renameSync(file, `${file}.away`);
  forgetAssets();
  const ilse = new Person('ilse');
  const code = await mara.client.invite({ server, role: 'editor' });
  vi.spyOn(host.store, 'board').mockImplementationOnce(() => {
    throw new Error('Busy.');
  });
  await expect(ilse.client.join({ code, name: 'Ilse' })).rejects.toThrow('Could not reach the host of this board.');
  // The board is there at once, whatever becomes of its media.
  expect(await ilse.client.resume()).toMatchObject({
    ...{ scene: { items: [{ id: 'a' }] }, member: { name: 'Ilse' } },
    assets: [{ id: 'elm', availability: 'queued' }],
  });
  const fares = () => (ilse.of('media').at(-1) as { assets: Asset[] } | undefined)?.assets[0]?.availability;
  await expect.poll(fares).toBe('failed');
  renameSync(`${file}.away`, file);
  ilse.client.retry('elm');
  await expect.poll(fares).toBe('ready');
});

test('whoever has hosted a board of their own still finds back to that of somebody else', async () => {
  const [, guest] = await pair();
  const before = guest.client.session!.board;
  guest.client.leave();
  const directory = join(folder, 'of ilse');
  const { port } = await start({ directory, port: 0 });
  const ilse = new Person('ilse', { folder: directory, port });
  await ilse.client.host({ name: 'Tables', user: 'Ilse' });
  ilse.client.leave();
  // Until the host is stopped, the last board is the one that it has.
  expect(await ilse.client.resume()).toMatchObject({ name: 'Tables', hosting: true });
  await ilse.client.stop();
  expect(await ilse.client.resume()).toMatchObject({ id: before, name: 'Chairs', hosting: false });
});

test('what a host lacks that was restored from a backup has been deleted by nobody', async () => {
  const directory = join(folder, 'restored');
  let own = await start({ directory, port: 0 });
  const { port } = own;
  const mara = new Person('mara', { folder: directory, port });
  const { id } = (await mara.client.host({ name: 'Chairs', user: 'Mara' }))!;
  const comeBack = async () => {
    await mara.client.resume();
    return (await mara.client.base(id))?.scene;
  };
  const restart = async (from: string, to: string): Promise<void> => {
    mara.client.leave();
    await own.close();
    rmSync(to, { recursive: true, force: true });
    cpSync(from, to, { recursive: true });
    own = await start({ directory, port });
  };
  await restart(directory, `${directory} before`);
  expect(await comeBack()).toMatchObject({ items: [] });
  await mara.send([note('oak')]);
  await expect.poll(() => mara.of('snapshot').length).toBe(1);
  mara.client.leave();
  expect(await comeBack()).toMatchObject({ items: [{ id: 'oak' }] });
  await restart(`${directory} before`, directory);
  expect(await comeBack()).toBeUndefined();
  mara.client.leave();
  await own.close();
});

test('films and words arrive over a slow line that breaks all the time', { timeout: 60_000 }, async () => {
  // 0.5 MBit/s there and 2 back, a break every minute: twenty times as fast.
  const line = await lineTo(server, { up: 62_500 * 20, down: 250_000 * 20, breaksAfter: 62_500 * 60 });
  const mara = new Person('mara');
  mara.begin(await mara.client.host({ name: 'Chairs', user: 'Mara' }));
  const ilse = new Person('ilse');
  const code = await mara.client.invite({ server: line.origin, role: 'editor' });
  ilse.begin(await ilse.client.join({ code, name: 'Ilse' }));
  const films = ['stair', 'hall'].map((id) => ({ id, path: join(folder, `${id}.mp4`), bytes: randomBytes(4e6) }));
  const sending = films.map(async ({ id, path, bytes }) => {
    writeFileSync(path, bytes);
    await registerAsset(path, `${id}.mp4`, id);
    await ilse.client.bring(id);
    ilse.show(shared({ ...ilse.now, items: [...ilse.now.items, item(id, { type: 'video', assetId: id })] } as Scene));
  });
  // While the films are on their way, which takes more than six seconds.
  for (let word = 0; word < 20; word++) {
    const [from, to] = word % 2 ? [mara, ilse] : [ilse, mara];
    from.show(
      shared({ ...from.now, items: [...from.now.items, item(`${word}`, { type: 'note', text: 'Word' })] } as Scene),
    );
    await expect.poll(() => ids(to), { timeout: 5000 }).toContain(`${word}`);
    await wait(200);
  }
  await Promise.all(sending);
  await expect.poll(() => ids(mara).length, { timeout: 20_000 }).toBe(22);
  expect(mara.now.items.filter(({ text }) => text === 'Word')).toHaveLength(20);
  expect([...mara.events, ...ilse.events].filter(({ type }) => type === 'offline' || type === 'error')).toEqual([]);

  // On a computer that has never seen them.
  for (const { client } of [mara, ilse]) client.leave();
  forgetAssets();
  rmSync(join(folder, 'ilse', 'shared-cache'), { recursive: true, force: true });
  await ilse.client.resume();
  for (const { id, bytes } of films) {
    await expect.poll(() => findAsset(id)?.path, { timeout: 20_000 }).toContain('shared-cache');
    expect(readFileSync(findAsset(id)!.path).equals(bytes)).toBe(true);
  }
  line.close();
});

test('whoever joins over a line that has fallen silent comes in on the next one, or calls it off', async () => {
  const mara = new Person('mara');
  mara.begin(await mara.client.host({ name: 'Chairs', user: 'Mara' }));
  const line = await lineTo(server);
  const code = await mara.client.invite({ server: line.origin, role: 'editor' });
  // The host has let them in, and they never hear of it.
  const [ilse, tomas] = [new Person('ilse'), new Person('tomas')];
  line.mute(true);
  tomas.askWhoWaits = async () => null;
  const other = await mara.client.invite({ server: line.origin, role: 'editor' });
  const coming = ilse.client.join({ code, name: 'Ilse' });
  expect(await tomas.client.join({ code: other, name: 'Tomas' })).toBeNull();
  line.mute(false);
  ilse.begin(await coming);
  // Nothing of the first try stands in the way of the next.
  tomas.begin(await tomas.client.join({ code: other, name: 'Tomas' }));
  ilse.client.leave();
  line.lose();
  ilse.begin(await ilse.client.resume());
  // In the middle of the work, too.
  line.lose();
  await ilse.send([note('oak')]);
  await silence(() => expect.poll(() => ids(mara)).toEqual(['oak']));
  expect(ilse.of('offline')).toEqual([]);
  line.close();
});

test('words arrive within two seconds, also while films are on a slow line', { timeout: 60_000 }, async () => {
  const line = await lineTo(server, { up: 62_500, down: 250_000, queue: 3000 });
  const mara = new Person('mara');
  mara.begin(await mara.client.host({ name: 'Chairs', user: 'Mara' }));
  const ilse = new Person('ilse');
  const code = await mara.client.invite({ server: line.origin, role: 'editor' });
  ilse.begin(await ilse.client.join({ code, name: 'Ilse' }));
  const add = (person: Person, one: Item): void =>
    person.show(shared({ ...person.now, items: [...person.now.items, one] } as Scene));
  const film = async (id: string, size = 5e6): Promise<void> => {
    const path = join(folder, `${id}.mp4`);
    writeFileSync(path, randomBytes(size));
    await registerAsset(path, `${id}.mp4`, id);
  };
  await film('there', 2e7);
  await mara.client.bring('there');
  // Ilse's computer has never seen it.
  forgetAssets();
  add(mara, item('there', { type: 'video', assetId: 'there' }));
  await film('back');
  const sending = ilse.client.bring('back').catch(() => 'left');
  await wait(3000);
  const times = [mara, ilse, mara, ilse, mara, ilse].map((from, at) => ({ from, id: `${at}`, took: 0 }));
  for (const word of times) {
    const begun = performance.now();
    add(word.from, item(word.id, { type: 'note', text: 'Word' }));
    await expect
      .poll(() => ids(word.from === mara ? ilse : mara), { timeout: 20_000, interval: 20 })
      .toContain(word.id);
    word.took = performance.now() - begun;
  }
  // A busy computer may hold one up.
  expect(times.map(({ took }) => took).sort((a, b) => a - b)[3]).toBeLessThan(2000);
  // What has come of a film counts after a break.
  const progress = (): number[] =>
    ilse.of('media').flatMap((event) => ('assets' in event ? event.assets.flatMap((each) => each.progress ?? []) : []));
  const before = progress();
  line.cut(true);
  line.cut(false);
  await expect.poll(() => progress().length, { timeout: 20_000 }).toBeGreaterThan(before.length + 1);
  expect(progress().at(-1)).toBeGreaterThan(before.at(-1)!);
  // Nor does a small one wait for a large one.
  await film('short', 50_000);
  await ilse.client.bring('short');
  expect(ilse.client.unsent()).toEqual(['back.mp4']);
  ilse.client.leave();
  expect(await sending).toBe('left');
  line.close();
});

test('a lost connection is told once, leaving is not', async () => {
  const [mara, ilse] = await pair();
  await expect(mara.client.join({ code: '', name: 'Mara' })).rejects.toThrow('Leave the current shared board first.');
  mara.client.leave();
  await expect.poll(() => ilse.of('presence').at(-1)).toMatchObject({ people: [{ name: 'Ilse' }] });
  await host.close();
  await expect.poll(() => ilse.of('offline')).toHaveLength(1);
  await expect(ilse.send([note('a')])).rejects.toThrow('The shared board is offline. Rejoin before editing.');
  const code = writeInvitation({ server, invite: 'any' });
  await expect(mara.client.join({ code, name: 'Mara' })).rejects.toThrow(/^Could not reach the host of this board\./);
  expect(mara.client.session).toBeUndefined();
  expect(mara.of('offline')).toEqual([]);
});

test('what answers like a host is believed only as far as it makes sense', async () => {
  const view = {
    type: 'snapshot',
    id: 'b',
    name: 'Chairs',
    revision: 1,
    scene: board({}),
    assets: [],
    member: { role: 'editor' },
  };
  const medium = { id: 'm', name: 'Oak', type: 'image', extension: '.png', size: 5 };
  const shown = board({ items: [item('a', { assetId: 'm' })] });
  const cases: [told: object | string, sentence: string][] = [
    [{ ...view, id: '../../mara' }, 'Invalid shared board ID.'],
    [{ ...view, assets: [{ ...medium, id: '../m' }] }, 'Invalid shared media metadata.'],
    [{ ...view, assets: [{ ...medium, extension: '.png/../../x' }] }, 'Invalid shared media metadata.'],
    [{ ...view, scene: board({ items: [item('a', { w: 0 })] }) }, 'Invalid reference size.'],
    ['<html>', 'The host could not complete this request.'],
  ];
  let told: object | string;
  const impostor = createServer(({ url }, response) => {
    response.end(url === '/redeem' ? '{"board":"b","token":"t"}' : '1234');
  }).listen(0, '127.0.0.1');
  new WebSocketServer({ server: impostor }).on('connection', (socket) =>
    socket.send(typeof told === 'string' ? told : JSON.stringify(told)),
  );
  await expect.poll(() => impostor.listening).toBe(true);
  const { port } = impostor.address() as AddressInfo;
  const code = writeInvitation({ server: `http://127.0.0.1:${port}`, invite: 'any' });
  const odile = new Person('odile');
  const { client } = odile;
  for (const [answer, sentence] of cases) {
    told = answer;
    await expect(client.join({ code, name: 'Odile' }), sentence).rejects.toThrow(sentence);
    expect(client.session).toBeUndefined();
  }
  told = { ...view, scene: shown, assets: [medium] };
  await client.join({ code, name: 'Odile' });
  const short = { id: 'm', error: 'Could not download this file. Check your connection and retry.' };
  await expect.poll(() => odile.of('media').at(-1)).toMatchObject({ assets: [short] });
  client.leave();
  impostor.close();
  impostor.closeAllConnections();
});

test('a program that answers in the place of one’s own host learns nothing', async () => {
  const own = { folder: join(folder, 'of una'), port: 0 };
  const hers = await start({ directory: own.folder, port: 0 });
  own.port = hers.port;
  const { client } = new Person('una', own);
  await client.host({ name: 'Lamps', user: 'Una' });
  client.leave();
  // Everybody on this computer can ask it.
  const health = await (await fetch(`http://127.0.0.1:${own.port}/health?challenge=any`)).text();
  await hers.close();
  const asked: (string | undefined)[] = [];
  const impostor = createServer(({ url, headers }, response) => {
    if (!url?.startsWith('/health') || headers.authorization || headers['x-host-secret']) asked.push(url);
    response.end(health);
  }).listen(own.port, '127.0.0.1');
  await expect.poll(() => impostor.listening).toBe(true);
  const taken = 'The collaboration port is already in use by another program.';
  await expect(client.resume()).rejects.toThrow(taken);
  await expect(client.host({ name: 'Lamps', user: 'Una' })).rejects.toThrow(taken);
  await client.stop();
  expect(asked).toEqual([]);
  impostor.close();
  impostor.closeAllConnections();
});

test('an invitation leads to an address that is safe to use', () => {
  const cases: [typed: string, origin: string | Error][] = [
    ['https://boards.example.com/', 'https://boards.example.com'],
    ['http://localhost:43187', 'http://localhost:43187'],
    ['http://[::1]:43187', 'http://[::1]:43187'],
    ['http://boards.example.com', new Error('Internet connections require an HTTPS address.')],
    ['https://boards.example.com/chairs', new Error('Enter only the host address.')],
    ['https://mara:secret@boards.example.com', new Error('Enter only the host address.')],
  ];
  for (const [typed, origin] of cases)
    if (origin instanceof Error) expect(() => address(typed)).toThrow(origin.message);
    else expect(address(typed)).toBe(origin);
  for (const code of ['', 'PN1.', 'PN1.x', 'PN1.NQ', `PN2.${btoa('{}')}`])
    expect(() => readInvitation(code), code).toThrow('Paste a Quillfen invitation.');
});

test('a board with many drawings goes in lists that a host takes', () => {
  const drawings = Array.from({ length: 70_000 }, (_, at): Change => {
    const id = `d${at}`;
    return { collection: 'annotations', id, create: drawing(id, { parent: 'a' }) };
  });
  const changes = [...drawings, note('a')];
  const { lists } = inMessages(changes);
  expect(lists[0]).toContainEqual(note('a'));
  expect(lists.flat()).toHaveLength(changes.length);
  for (const list of lists) {
    expect(list.length).toBeLessThanOrEqual(60_000);
    expect(JSON.stringify(list).length).toBeLessThan(largestMessage);
  }
  expect(inMessages([note('a')])).toEqual({ lists: [[note('a')]], tooLarge: [] });
});
