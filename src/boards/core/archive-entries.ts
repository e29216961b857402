// What a ZIP archive from anywhere claims to hold, and the bytes of its entries. Nothing it claims is believed:
// no entry may be larger than it says, and each must have the checksum that the directory names.

import { fstatSync, readSync } from 'node:fs';
import { pipeline } from 'node:stream';
import { crc32, createInflateRaw, inflateRawSync } from 'node:zlib';
import { type Entry, fromRandomAccessReaderPromise, RandomAccessReader } from 'yauzl';
import { wholeArchive } from './archive-file.ts';
import { readBytes } from './copy-bytes.ts';

export type ArchiveEntry = {
  name: string;
  /** Unpacked and within the archive, in bytes. */
  size: number;
  packed: number;
  crc: number;
  method: number;
  encrypted: boolean;
  /** Where its header stands. */
  at: number;
};

const share = 256 * 1024;
/** Another thread unpacks each part, and the way there and back takes its time. */
const mostUnpacked = 4 * 1024 * 1024;
const damaged = (cause?: unknown) => new Error('Scene media is damaged.', { cause });

/** The entries in the directory's order, at most `limit` of them. Answers none for an archive that has more. */
export async function listEntries(file: number, limit: number): Promise<ArchiveEntry[] | undefined> {
  // Names stay bytes: the library would refuse unsafe ones in words of its own.
  const options = { autoClose: false, decodeStrings: false, validateEntrySizes: false };
  const archive = await fromRandomAccessReaderPromise(new ReadAhead(file), wholeArchive(file).size, options);
  if (archive.entryCount > limit) return undefined;
  const entries: ArchiveEntry[] = [];
  for await (const entry of archive.eachEntry()) entries.push(readDirectoryEntry(entry));
  return entries;
}

const readDirectoryEntry = (entry: Entry): ArchiveEntry => ({
  name: entry.fileNameRaw.toString(),
  size: entry.uncompressedSize,
  packed: entry.compressedSize,
  crc: entry.crc32,
  method: entry.compressionMethod,
  encrypted: entry.isEncrypted(),
  at: entry.relativeOffsetOfLocalHeader,
});

/**
 * Hands on an entry's bytes, `bound` of them at most, and fails unless they are what was claimed. Each part is gone
 * when the next comes.
 */
export async function readEntry(
  file: number,
  entry: ArchiveEntry,
  bound: number,
  take: (part: Buffer, at: number) => void,
): Promise<void> {
  requireReadable(entry, bound);
  let size = 0;
  let crc = 0;
  for await (const part of content(file, entry)) {
    if (size + part.length > entry.size) throw damaged();
    crc = crc32(part, crc);
    take(part, size);
    size += part.length;
  }
  if (size !== entry.size || crc !== entry.crc) throw damaged();
}

/** All of them at once, in half the time: each piece would need new memory, and a way to another thread. Never for media. */
export function readText(file: number, entry: ArchiveEntry, bound: number): Buffer {
  requireReadable(entry, bound);
  const packed = Buffer.allocUnsafe(Math.min(entry.packed, fstatSync(file).size));
  let length = 0;
  for (const part of readBytes({ file, at: startOf(file, entry) }, packed.length)) length += part.copy(packed, length);
  const text = entry.method === 0 ? packed.subarray(0, length) : inflatedText(packed, entry);
  if (text.length !== entry.size || crc32(text) !== entry.crc) throw damaged();
  return text;
}

function inflatedText(packed: Buffer, { size }: ArchiveEntry): Buffer {
  try {
    // With room for one more than it claims, or a second piece would be begun.
    return inflateRawSync(packed, { chunkSize: Math.max(64, size + 1), maxOutputLength: Math.max(1, size) });
  } catch (error) {
    throw damaged(error);
  }
}

function requireReadable(entry: ArchiveEntry, bound: number): void {
  if (entry.size > bound || entry.encrypted) throw new Error('This scene is too large or uses unsupported encryption.');
  if (entry.method !== 0 && entry.method !== 8) throw new Error('Unsupported scene compression.');
  if (entry.method === 0 && entry.packed > bound) throw new Error('This scene is too large to open safely.');
}

/** Where its own bytes begin. */
export function startOf(file: number, entry: Pick<ArchiveEntry, 'at'>): number {
  const header = Buffer.alloc(30);
  if (readSync(file, header, 0, 30, entry.at) < 30 || header.readUInt32LE(0) !== 0x04034b50) throw damaged();
  return entry.at + 30 + header.readUInt16LE(26) + header.readUInt16LE(28);
}

function content(file: number, entry: ArchiveEntry): Iterable<Buffer> | AsyncIterable<Buffer> {
  const at = startOf(file, entry);
  return entry.method === 0 ? readBytes({ file, at }, entry.packed) : inflated(file, at, entry);
}

async function* inflated(file: number, at: number, { packed: length, size }: ArchiveEntry): AsyncGenerator<Buffer> {
  const inflater = createInflateRaw({ chunkSize: Math.max(64, Math.min(size, mostUnpacked)) });
  // Copies, since the inflater may still read one part when the next is asked for. Nothing here owns the open file: a
  // stream would close it, again after others may have been given its number.
  const packed = function* () {
    for (const part of readBytes({ file, at }, length)) yield Buffer.from(part);
  };
  try {
    yield* pipeline(packed, inflater, () => undefined);
  } catch (error) {
    throw damaged(error);
  }
}

/** Serves the many small reads of a directory from few large ones. */
class ReadAhead extends RandomAccessReader {
  private part = Buffer.alloc(0);
  private at = 0;
  private readonly file: number;

  constructor(file: number) {
    super();
    this.file = file;
  }

  override read(
    target: Buffer,
    offset: number,
    length: number,
    position: number,
    done: (error: Error | null) => void,
  ): void {
    if (position < this.at || position + length > this.at + this.part.length) {
      const part = Buffer.allocUnsafe(Math.max(length, share));
      this.part = part.subarray(0, readSync(this.file, part, 0, part.length, position));
      this.at = position;
    }
    const copied = this.part.copy(target, offset, position - this.at, position - this.at + length);
    process.nextTick(done, copied < length ? new Error('The archive is cut short.') : null);
  }
}
