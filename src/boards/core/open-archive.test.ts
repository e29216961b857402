/*
 * Builds small ZIP archives byte by byte, so that a header can claim what the data doesn't hold,
 * and gives them to the functions that open a board. The first group expects a certain sentence
 * for each damaged archive and an empty cache afterwards. The others check how odd values are
 * read, that a failure closes its file once, and that archives laid out in another way still open.
 * They share one folder and overwrite the same board file, so they have to run one after another.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { closeSync, fstatSync, openSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { crc32, deflateRawSync } from 'node:zlib';
import { afterAll, beforeAll, test } from 'vitest';
import { ARCHIVE_LIMITS } from '../archive.ts';
import { openArchive, openToSave } from './open-archive.ts';

/** One entry of an archive made by hand; what isn't given is as it should be. */
type Entry = { name: string; data: Buffer | string; size?: number; crc?: number; method?: number; flags?: number };

/**
 * Writes the entries one after another, then the directory, then the end record. A given `size` or
 * `crc` goes into both headers of its entry, while the packed length is always the true one. Names
 * have to be ASCII, because their length is counted in characters but used as bytes.
 */
function archive(...entries: Entry[]): Buffer {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let at = 0;
  for (const { name, data, size, crc, method = 0, flags = 0 } of entries) {
    const content = Buffer.from(data);
    const packed = method === 8 ? deflateRawSync(content) : content;
    // The 26 bytes that both headers share, from the version needed to the length of the extra
    // field. With its signature, the header before the data has 30 bytes.
    const common = Buffer.alloc(26);
    common.writeUInt16LE(flags, 2);
    common.writeUInt16LE(method, 4);
    common.writeUInt32LE(crc ?? crc32(content), 10);
    common.writeUInt32LE(packed.length, 14);
    common.writeUInt32LE(size ?? content.length, 18);
    common.writeUInt16LE(name.length, 22);
    // The rest of a directory entry; its last four bytes tell where the entry's own header begins.
    const place = Buffer.alloc(14);
    place.writeUInt32LE(at, 10);
    const file = Buffer.concat([Buffer.from('PK\x03\x04'), common, Buffer.from(name), packed]);
    directory.push(Buffer.concat([Buffer.from('PK\x01\x02\0\0'), common, place, Buffer.from(name)]));
    files.push(file);
    at += file.length;
  }
  // Number of entries and start of the directory. The directory's size and the count for this disk
  // stay zero.
  const end = Buffer.alloc(18);
  end.writeUInt16LE(entries.length, 6);
  end.writeUInt32LE(at, 12);
  return Buffer.concat([...files, ...directory, Buffer.from('PK\x05\x06'), end]);
}

const item = (media: unknown) => ({
  id: String(media),
  type: 'image',
  name: 'Cat',
  x: 0,
  y: 0,
  w: 9,
  h: 9,
  locked: false,
  media,
});
/**
 * One image for each path given. JSON leaves out `undefined`, so `scene(undefined)` has an image
 * without `media`.
 */
const scene = (...media: unknown[]): Entry => ({
  name: 'scene.json',
  data: JSON.stringify({ version: 1, items: media.map(item), annotations: [], groups: [], layers: [] }),
});
const cat = { name: 'media/cat.png', data: 'meow' };

let folder = '';
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'quillfen-'))));
afterAll(() => rm(folder, { recursive: true }));

/**
 * Takes the path as the id, so that a test can read the unpacked file through `assetId`.
 */
const register = async (path: string, name: string) => ({ id: path, name, type: 'image' as const, url: '' });

async function open(bytes: Buffer, limits = ARCHIVE_LIMITS) {
  const file = join(folder, 'board.pelliton');
  await writeFile(file, bytes);
  return openArchive(file, join(folder, 'cache'), register, limits);
}

const many = Array.from({ length: 10_000 }, (_, i) => ({ name: `extra/${i}`, data: '' }));
/**
 * Name of the case, archive and expected sentence. The huge sizes are mere claims over a few
 * bytes: 2 ** 30 + 1 is one byte more than 1 GiB, and four entries of 1 GiB each are too much only
 * together. Cutting off 30 bytes takes the end record of 22 and 8 bytes of the directory. In the
 * last case a good medium comes first, so that there may be something to clean up when the second
 * fails.
 */
const refused: [string, Buffer, string][] = [
  ['what is no archive', Buffer.from('GIF89a'), 'Invalid or oversized scene archive.'],
  ['an archive cut short', archive(scene(), cat).subarray(0, -30), 'Invalid or oversized scene archive.'],
  ['too many entries', archive(scene(), cat, ...many), 'Invalid or oversized scene archive.'],
  [
    'two names that differ in case',
    archive(scene(), cat, { ...cat, name: 'media/CAT.png' }),
    'Invalid or oversized scene archive.',
  ],
  [
    'an entry above the limit',
    archive(scene(), { ...cat, size: 2 ** 30 + 1 }),
    'This scene is too large to open safely.',
  ],
  [
    'entries above the limit together',
    archive(scene(), ...[1, 2, 3, 4].map((i) => ({ name: `${i}`, data: '', size: 2 ** 30 }))),
    'This scene is too large to open safely.',
  ],
  ['a missing scene', archive(cat), 'Scene information is missing or too large.'],
  ['a scene above the limit', archive({ ...scene(), size: 2 ** 25 + 1 }), 'Scene information is missing or too large.'],
  ['a scene that is no JSON', archive({ name: 'scene.json', data: '{' }), 'Scene information is damaged.'],
  [
    'a scene that the board would refuse',
    archive({ name: 'scene.json', data: '{}' }),
    'This is not a supported Quillfen scene.',
  ],
  [
    'a path out of the folder',
    archive(scene('media/../cat.png'), { ...cat, name: 'media/../cat.png' }),
    'Unsafe media path in scene.',
  ],
  [
    'a path that is the folder above',
    archive(scene('media/..'), { ...cat, name: 'media/..' }),
    'Unsafe media path in scene.',
  ],
  ['a medium without a name', archive(scene(undefined), cat), 'Unsafe media path in scene.'],
  ['a medium that is not there', archive(scene('media/dog.png'), cat), 'Missing bundled media: Cat'],
  [
    'an encrypted entry',
    archive(scene(cat.name), { ...cat, flags: 1 }),
    'This scene is too large or uses unsupported encryption.',
  ],
  ['a method that nobody reads', archive(scene(cat.name), { ...cat, method: 12 }), 'Unsupported scene compression.'],
  ['a wrong checksum', archive(scene(cat.name), { ...cat, crc: 7 }), 'Scene media is damaged.'],
  [
    'more bytes than the entry claims',
    archive(scene(cat.name), { ...cat, data: Buffer.alloc(2 ** 22), method: 8, size: 4 }),
    'Scene media is damaged.',
  ],
  ['fewer bytes than the entry claims', archive(scene(cat.name), { ...cat, size: 2 ** 20 }), 'Scene media is damaged.'],
  [
    'a medium after a good one',
    archive(scene(cat.name, 'media/dog.png'), cat, { name: 'media/dog.png', data: 'woof', crc: 7 }),
    'Scene media is damaged.',
  ],
];
for (const [name, bytes, sentence] of refused)
  test(`refuses ${name} and leaves nothing behind`, async () => {
    await assert.rejects(open(bytes), { message: sentence });
    // A cache folder that was never made counts as empty. As the cache is shared, these cases
    // stand before the tests that open an archive successfully.
    assert.deepEqual(await readdir(join(folder, 'cache')).catch(() => []), []);
  });

test('names and texts are read as text, whatever stands there', async () => {
  // `String()` would throw on the object, because its `toString` is no function. The last value is
  // left out of the JSON: a missing name becomes empty, a missing text stays undefined.
  const values = ['Cat', 7, true, null, { toString: 1 }, undefined];
  const items = values.map((value, at) => ({ ...item(at), type: 'note', name: value, text: value }));
  const data = JSON.stringify({ version: 1, items, annotations: [] });
  const opened = await open(archive({ name: 'scene.json', data }));
  assert.deepEqual(
    opened.items.map(({ name, text }) => [name, text]),
    [
      ['Cat', 'Cat'],
      ['7', '7'],
      ['true', 'true'],
      ['', ''],
      ['', ''],
      ['', undefined],
    ],
  );
});

test('a damaged archive takes no open file from others', async () => {
  // Random bytes, so that much is left to read when the entry turns out too long.
  const bytes = archive(scene(cat.name), { ...cat, data: randomBytes(2 ** 22), method: 8, size: 4 });
  // Repeated, because a second close that comes late would hit only at certain moments.
  for (let times = 0; times < 20; times++) {
    await assert.rejects(open(bytes), { message: 'Scene media is damaged.' });
    // It gets the number that the archive had.
    const others = openSync(join(folder, 'board.pelliton'), 'r');
    // Time for such a close to happen; `fstatSync` would then throw, as the number would no longer
    // be open.
    await wait(10);
    fstatSync(others);
    closeSync(others);
  }
});

test('reads archives of other programs, on which no save builds', async () => {
  const file = join(folder, 'board.pelliton');
  const name = `media/${'0'.repeat(36)}.png`;
  // Here the medium stands before the scene but is compressed; in `laterMedia` it is stored as it
  // is but comes after the scene. Either is enough for `archive` to be undefined, though the
  // medium itself is read correctly.
  const packed = archive({ name, data: 'meow', method: 8 }, scene(name));
  const laterMedia = archive(scene(name), { name, data: 'meow' });
  for (const bytes of [packed, laterMedia]) {
    await writeFile(file, bytes);
    const opened = await openToSave(file, join(folder, 'cache'), register);
    assert.equal(await readFile(opened.scene.items[0]?.assetId ?? '', 'utf8'), 'meow');
    assert.equal(opened.archive, undefined);
  }
});
