// The archive in which a shared folder arrives. A stranger has filled it: nothing is written before all of its directory
// has been looked at, and its names never become paths.

import { randomUUID } from 'node:crypto';
import { extname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { crc32 } from 'node:zlib';
import { type Entry, getFileNameLowLevel, openPromise, type ZipFile } from 'yauzl';
import { discard } from '../../../core/drives.ts';
import { saveBody } from '../../../imports/core/save-body.ts';
import { largestFile, largestStaging, stagedBytes } from '../../../imports/core/share-page.ts';
import { FileReviewError } from '../../../imports/file-policy.ts';
import { byteLimit } from '../../../model/byte-limit.ts';
import { demand } from '../../../model/reading.ts';
import { isSystemFile, largeFile, type StagedFile, stagedExtension } from './staging.ts';

const mostFiles = 200;

type Packed = { entry: Entry; path: string[] };

/** Of an archive that fails nothing stays but itself. */
export async function unpack(
  archive: string,
  { dir, source, allowLarge }: { dir: string; source: string; allowLarge: boolean },
): Promise<StagedFile[]> {
  // The archive stays open after its directory has been read, because the contents are read later.
  // Names come as raw bytes for `look` to decode and check, and sizes are left to `content`.
  const zip = await openPromise(archive, { autoClose: false, decodeStrings: false, validateEntrySizes: false }).catch(
    damaged,
  );
  const files: StagedFile[] = [];
  try {
    const packed = await look(zip);
    // System files count here too, although they are not written later.
    const total = packed.reduce((sum, { entry }) => sum + entry.uncompressedSize, 0);
    // Asked before any byte is written, and about the archive as a whole, even if one file alone
    // is large. Exactly 100 MiB passes.
    if (!allowLarge && packed.some(({ entry }) => entry.uncompressedSize > largeFile))
      throw new FileReviewError('Shared folder originals', source, total);
    demand(
      (await stagedBytes(dir)) + total <= largestStaging,
      `Staged project imports reached ${byteLimit(largestStaging)}.`,
    );
    for (const { entry, path } of packed) {
      const name = path.at(-1)!;
      if (isSystemFile(name)) continue;
      const file = join(dir, randomUUID() + stagedExtension(extname(name)));
      await saveBody(file, content(zip, entry), () => {});
      // Listed only once it is completely saved, under a random name on disk. The archive's own
      // name survives only as text in `name` and `relativePath`.
      files.push({ path: file, name, source, relativePath: path.slice(0, -1) });
    }
    return files;
  } catch (error) {
    // A failure at the fifth file also removes the four before it, so the caller gets either all
    // files or none.
    await Promise.all(files.map(({ path }) => discard(path)));
    throw error;
  } finally {
    zip.close();
  }
}

async function look(zip: ZipFile): Promise<Packed[]> {
  const packed: Packed[] = [];
  let total = 0;
  const entries = zip.eachEntry();
  for (;;) {
    // The iterator is stepped by hand so that only errors of the zip reader are called damage; the
    // demands below keep their own sentences.
    const { value: entry, done } = await entries.next().catch(damaged);
    if (done) return packed;
    const name = getFileNameLowLevel(entry.generalPurposeBitFlag, entry.fileNameRaw, entry.extraFields, false);
    // Folders are no files and don't count towards the 200.
    if (name.endsWith('/')) continue;
    demand(packed.length < mostFiles, 'Shared folder contains more than 200 files; split this import.');
    const path = name.split('/');
    // The upper 16 bits hold the Unix mode. A link with mode 0o120777 is 0xa1ff, and masked with
    // 0xf000 it gives 0xa000.
    demand(
      !name.startsWith('/') &&
        !path.some(isUnsafe) &&
        ((entry.externalFileAttributes >>> 16) & 0xf000) !== symbolicLink,
      'Shared folder contains an unsafe file path.',
    );
    const { uncompressedSize: size, compressionMethod: method } = entry;
    // Method 0 is stored and 8 is deflated.
    demand(
      Number.isSafeInteger(size) && !entry.isEncrypted() && (method === 0 || method === 8),
      'Shared folder uses unsupported encryption or compression.',
    );
    total += size;
    // These are claimed sizes, summed as the directory is read, so an archive that claims too much
    // is refused before any of it is unpacked.
    demand(size <= largestFile && total <= largestStaging, 'Shared folder exceeds the project import size limit.');
    packed.push({ entry, path: path.filter(Boolean) });
  }
}

const symbolicLink = 0xa000;
/**
 * The colon catches drives such as `C:evil.png`. Empty parts pass and are filtered out later.
 */
const isUnsafe = (part: string): boolean => part === '.' || part === '..' || /[:\p{Cc}]/u.test(part);

function damaged(cause: unknown): never {
  throw new Error('The archive of this shared folder is damaged.', { cause });
}

/** What the entry claims to hold, and never more. */
async function* content(zip: ZipFile, entry: Entry): AsyncGenerator<Uint8Array> {
  const unlike = (cause?: unknown) => new Error('Shared folder file size could not be verified.', { cause });
  let [size, crc] = [0, 0];
  let stream: Readable | undefined;
  try {
    stream = await zip.openReadStreamPromise(entry);
    for await (const part of stream) {
      size += part.length;
      // Leaves before the part is handed on, so no more than the claimed size is ever written. An
      // entry that claims 1000 bytes and unpacks to 5,000,000 stops at the part that crosses 1000,
      // and the check at the end then throws.
      if (size > entry.uncompressedSize) break;
      crc = crc32(part, crc);
      yield part;
    }
  } catch (error) {
    throw unlike(error);
  } finally {
    // Also reached when the consumer stops early, so the stream doesn't stay open.
    stream?.destroy();
  }
  // Catches too few bytes and, where the length is right, different ones.
  if (size !== entry.uncompressedSize || crc !== entry.crc32) throw unlike();
}
