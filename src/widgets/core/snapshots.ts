// Pictures of how widgets last looked. They stay on this computer, in a folder that never grows past its limits.

import { createHash } from 'node:crypto';
import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import pLimit from 'p-limit';
import { fileFailure } from '../../core/file-failure.ts';
import { readIfThere, replaceFile } from '../../core/json-file.ts';

const largest = 200_000;
const most = { files: 64, bytes: 12 * 1024 * 1024 };

export type Snapshots = {
  save(key: string, jpeg: Uint8Array): Promise<string>;
  read(key: string): Promise<string | null>;
  clear(key: string): Promise<true>;
};

export function snapshotStore(folder: string): Snapshots {
  // Writes follow one another: a picture that is cleared while it is being saved must not come back.
  const inTurn = pLimit(1);
  // Hashing turns a key with any characters into a name of fixed length that can't lead out of the
  // folder, and that prune recognizes.
  const file = (key: unknown): string => {
    if (typeof key !== 'string' || !key || key.length > 200) throw new Error('Invalid widget thumbnail.');
    return join(folder, `${createHash('sha256').update(key).digest('hex')}.jpg`);
  };

  return {
    async save(key, jpeg) {
      const target = file(key);
      if (jpeg.length > largest) throw new Error('Widget thumbnail too large.');
      return inTurn(async () => {
        await mkdir(folder, { recursive: true });
        await replaceFile(target, jpeg).catch((error) => {
          throw fileFailure(error, "store this widget's picture");
        });
        // Done within the same turn, so no other save or clear of this store removes a file
        // between the listing and the stat.
        await prune(folder);
        return dataUrl(jpeg);
      });
    },
    async read(key) {
      const picture = await readIfThere(file(key));
      return picture ? dataUrl(picture) : null;
    },
    async clear(key) {
      // A picture may also be stored under the key with this suffix; both go in one turn.
      const files = [file(key), file(`${key}:thumbnail`)];
      await inTurn(() => Promise.all(files.map((path) => rm(path, { force: true }))));
      return true;
    },
  };
}

const dataUrl = (jpeg: Uint8Array): string => `data:image/jpeg;base64,${Buffer.from(jpeg).toString('base64')}`;

/** Deletes the oldest pictures past the limits. */
async function prune(folder: string): Promise<void> {
  // Files with other names are neither counted nor deleted.
  const names = (await readdir(folder)).filter((name) => /^[0-9a-f]{64}\.jpg$/.test(name));
  const files = await Promise.all(
    names.map(async (name) => {
      const path = join(folder, name);
      const { mtimeMs, size } = await stat(path);
      return { path, mtimeMs, size };
    }),
  );
  let bytes = 0;
  // Newest first, with a running sum that also counts the pictures it drops. Sizes of 5, 6, 4 and
  // 1 MB add up to 5, 11, 15 and 16: the last two go, although the 1 MB alone would still fit
  // under 12.
  const old = files
    .sort((a, b) => b.mtimeMs - a.mtimeMs)
    .filter(({ size }, i) => {
      bytes += size;
      return i >= most.files || bytes > most.bytes;
    });
  // A picture that can't be deleted doesn't fail the save that led here; the next save tries
  // again.
  await Promise.all(old.map(({ path }) => rm(path, { force: true }).catch(() => {})));
}
