import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fileStore, userSecrets } from '../../../platform/secrets.ts';
import { createFilms } from './films.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'films-'));
});
afterEach(() => rm(folder, { recursive: true }));

const decoded = { duration: 8, width: 4, height: 3, url: 'data:image/jpeg;base64,c2hlZXQ=' };
/**
 * Every call makes a new store with no tickets, over whatever films the test has already kept.
 */
const start = ({ decode = async (): Promise<unknown> => ({ ...decoded, frames: [] }) } = {}) =>
  createFilms({
    folder: join(folder, 'films'),
    secrets: userSecrets(fileStore(join(folder, 'key'))),
    read: decode,
    limits: { one: 100, all: 150 },
  });
type Films = ReturnType<typeof start>;

/**
 * Four filler bytes and then the mark at offset 4, where the store looks for it; zeros fill up the
 * size.
 */
const film = (size: number, head = '....ftyp') => Buffer.concat([Buffer.from(head), Buffer.alloc(size - head.length)]);
/** In pieces, as it comes. */
const send = (films: Films, bytes: Buffer, name?: string, owner = 'mara') =>
  films.store(Readable.from([bytes.subarray(0, 50), bytes.subarray(50)]) as never, owner, name);
/**
 * Counts films and records alike, so a film that is whole adds two.
 */
const kept = async () =>
  (await readdir(join(folder, 'films'), { recursive: true })).filter((name) => /\.(mp4|enc)$/.test(name)).length;

test('a film is kept with its name, as long as there is room', async () => {
  const films = start();
  expect(await send(films, film(100))).toMatchObject({ ...decoded, name: 'Video reference', kind: 'video' });
  // 100 + 51 = 151, one byte over what an owner may keep.
  await expect(send(films, film(51))).rejects.toThrow('references reached 2 GB');
  // Another owner starts from nothing, so here it is the limit of one film that refuses: 101 is
  // over 100.
  await expect(send(films, film(101), '', 'ilse')).rejects.toThrow('Choose an MP4 up to 512 MB.');
  await expect(send(films, film(20, '....mp3 '))).rejects.toThrow('Choose a valid MP4 reference.');
  const codec = async () => Promise.reject(new Error('This video codec could not be decoded.'));
  // Decoding comes last, when film and record are both written, so this also checks that both are
  // taken away again.
  await expect(send(start({ decode: codec }), film(20))).rejects.toThrow('codec');
  // The film and the record of the first one; the refused ones left nothing.
  expect(await kept()).toBe(2);

  // 100 + 50 = 150 fits exactly. The stored name is cut to 180 characters, and it wins over the
  // one that comes back with the attachment.
  const sent = await send(films, film(50), 'x'.repeat(300));
  expect(await films.validate('mara', { ...sent, name: 'another' })).toEqual({ ...sent, name: 'x'.repeat(180) });
  await expect(films.validate('ilse', sent)).rejects.toThrow();
  await expect(films.validate('mara', { id: '../../key' })).rejects.toThrow('Invalid video reference.');
});

test('half a film of a run that was killed takes up no room', async () => {
  const { id } = (await send(start(), film(60))) as { id: string };
  const [whole] = (await readdir(join(folder, 'films'), { recursive: true })).filter((name) => name.includes(id));
  // In the same owner's folder but under a fresh id, so no record belongs to it.
  const half = join(folder, 'films', whole!.replace(/[^/\\]+$/, `${randomUUID()}.mp4`));
  await writeFile(half, film(90));
  // One second after the epoch, long before this process began; otherwise it would pass for a film
  // still on its way.
  await utimes(half, 1, 1);
  await send(start(), film(60));
  // Two films with their records. Had the half counted, 60 + 90 + 60 = 210 would have been over
  // 150.
  expect(await kept()).toBe(4);
});

test('a model sees as many frames as it may ask for', async () => {
  const frames = [{ time: 0.5, url: 'data:image/jpeg;base64,AAAA' }];
  const films = start({ decode: async () => ({ ...decoded, frames }) });
  const { id } = (await send(films, film(20))) as { id: string };
  for (const times of [[], [1, 2, 3, 4, 5, 6], 'all'])
    await expect(films.frames('mara', id, times)).rejects.toThrow('Choose one to five timestamps in seconds.');
  expect((await films.frames('mara', id, [0.5])).content).toEqual([
    { type: 'text', text: JSON.stringify({ referenceId: id, duration: 8, times: [0.5] }) },
    { type: 'image', mimeType: 'image/jpeg', data: 'AAAA' },
  ]);
});

test('a film plays for its owner alone, for ten minutes, in any part', async () => {
  const films = start();
  const { id } = (await send(films, film(60))) as { id: string };
  let owner = 'mara';
  const server = createServer((request, response) =>
    films.play(request, response, new URL(request.url!, 'http://127.0.0.1'), owner),
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const path = await films.playback('mara', id);
  const get = async (range?: string, at = path) => {
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}${at}`;
    const answer = await fetch(address, { headers: range ? { range } : {} });
    return [answer.status, answer.headers.get('content-range'), (await answer.arrayBuffer()).byteLength];
  };
  expect(await get()).toEqual([200, null, 60]);
  expect(await get('bytes=0-')).toEqual([206, 'bytes 0-59/60', 60]);
  expect(await get('bytes=50-99')).toEqual([206, 'bytes 50-59/60', 10]);
  // The first has no beginning and is turned away by the store's own pattern. The others pass that
  // pattern and are refused when the media answer is made; byte 60 is just past the end of 60
  // bytes.
  for (const range of ['bytes=-5', 'bytes=9-5', 'bytes=0-1,3-4', 'bytes=60-'])
    expect(await get(range), range).toEqual([416, 'bytes */60', 0]);
  expect(await get('', path.replace(id, id.replace(/./, 'x')))).toEqual([403, null, 0]);
  owner = 'ilse';
  expect(await get()).toEqual([403, null, 0]);
  owner = 'mara';
  // Not before the ticket's last moment, and a ticket is already void at that moment.
  const late = Date.now() + 600_000;
  const now = vi.spyOn(Date, 'now').mockReturnValue(late);
  expect(await get()).toEqual([403, null, 0]);
  now.mockRestore();
  server.close();
});
