/*
 * Packs small archives in memory, unpacks them into a temporary folder and looks at both the
 * answer and what is left on disk. One test covers an archive that is accepted, a table covers
 * those that are refused, and the last covers damage and the question about large files. All go
 * through `open`, which writes the archive beside the staging folder, so that a listing of that
 * folder shows only what `unpack` put there. The staging folder is made anew before each test,
 * which the checks for an empty folder rely on.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { zip } from '../../../../tests/zip.ts';
import { unpack } from './unpack.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const dir = join(folder, 'staged');
beforeEach(() => {
  rmSync(dir, { recursive: true, force: true });
  mkdirSync(dir);
});
afterAll(() => rmSync(folder, { recursive: true }));

const open = (archive: Uint8Array, allowLarge = false) => {
  writeFileSync(join(folder, 'archive'), archive);
  return unpack(join(folder, 'archive'), { dir, source: 'https://share.example/', allowLarge });
};

// A doubled slash gives an empty part that is dropped, and a backslash counts as a folder
// separator. `.PNG` keeps its capitals since only the comparison ignores case, while `.key` is no
// medium and is stored as `.bin`.
test('the names of folders are kept, and none becomes a path', async () => {
  const files = await open(
    zip(
      { name: 'Project/' },
      { name: 'Project//Küste.PNG', data: 'a picture', method: 0 },
      { name: 'Project\\notes.key', data: 'some words'.repeat(100) },
      { name: 'Project/.DS_Store', data: 'x' },
    ),
  );
  expect(files.map(({ name, relativePath, path }) => [name, relativePath, extname(path)])).toEqual([
    ['Küste.PNG', ['Project'], '.PNG'],
    ['notes.key', ['Project'], '.bin'],
  ]);
  expect(readFileSync(files[0]!.path, 'utf8')).toBe('a picture');
  // Two, not three: the system file is passed over before anything is written for it.
  expect(readdirSync(dir)).toHaveLength(2);
});

const unsafe = 'Shared folder contains an unsafe file path.';
const unlike = 'Shared folder file size could not be verified.';
/**
 * It stands first in the refused archives, so an `unpack` that wrote entries as it met them would
 * leave this one behind.
 */
const good = { name: 'a.png', data: 'a picture' };
// The cases from the way out to the 201 files are refused while the directory is read. Those that
// expect `unlike` pass that stage and fail only when their bytes are read, after the good file has
// been saved, so they also test the clearing up.
test.each([
  ['a way out', [good, { name: 'a/../../b.png' }], unsafe],
  ['a way out for Windows', [good, { name: 'a\\..\\..\\b.png' }], unsafe],
  ['a drive', [good, { name: 'C:evil.png' }], unsafe],
  ['a path from the root', [good, { name: '/etc/passwd' }], unsafe],
  ['a link', [good, { name: 'link', data: '/etc/passwd', mode: 0o120777 }], unsafe],
  ['a secret', [good, { ...good, flags: 1 }], 'Shared folder uses unsupported encryption or compression.'],
  ['another packing', [good, { ...good, method: 12 }], 'Shared folder uses unsupported encryption or compression.'],
  [
    'a file without end',
    [good, { ...good, size: 600 * 1024 * 1024 }],
    'Shared folder exceeds the project import size limit.',
  ],
  ['more than it says', [good, { name: 'bomb.png', data: Buffer.alloc(5_000_000), size: 1000 }], unlike],
  ['less than it says', [good, { ...good, size: 1000 }], unlike],
  ['other bytes', [good, { ...good, crc: 1 }], unlike],
  [
    'too many files',
    Array.from({ length: 201 }, () => good),
    'Shared folder contains more than 200 files; split this import.',
  ],
])('an archive with %s is refused, and leaves nothing', async (_, entries, sentence) => {
  await expect(open(zip(...entries))).rejects.toThrow(sentence);
  expect(readdirSync(dir)).toEqual([]);
});

test('a damaged archive is called so, and a large file is asked about first', async () => {
  await expect(open(Buffer.from('PK but no more'))).rejects.toThrow('The archive of this shared folder is damaged.');
  // One MiB above the 100 MiB from which the user is asked. The size is only claimed; the entry
  // has no data.
  const film = { name: 'film.mov', size: 101 * 1024 * 1024 };
  // The size is that of the whole archive: the film and the 9 bytes of `a picture`.
  const review = { name: 'Shared folder originals', source: 'https://share.example/', size: film.size + 9 };
  await expect(open(zip(good, film))).rejects.toMatchObject({ review });
  // With the permission the question is passed over, and the film then fails because its bytes
  // don't match its claimed size.
  await expect(open(zip(good, film), true)).rejects.toThrow(unlike);
});
