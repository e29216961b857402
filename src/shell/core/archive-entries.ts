// What a ZIP archive from anywhere claims to hold, and the bytes of its entries. Nothing it claims is believed:
// no entry may be larger than it says, and each must have the checksum that the directory names.

import type { FileHandle } from 'node:fs/promises';
import { pipeline, type Readable } from 'node:stream';
import { crc32, createInflateRaw } from 'node:zlib';
import { type Entry, fromRandomAccessReaderPromise, RandomAccessReader } from 'yauzl';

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

const share = 1024 * 1024;
const damaged = (cause?: unknown) => new Error('Scene media is damaged.', { cause });

/** The entries in the directory's order, at most `limit` of them. Answers none for an archive that has more. */
export async function listEntries(file: FileHandle, size: number, limit: number): Promise<ArchiveEntry[] | undefined> {
  // Names stay bytes: the library would refuse unsafe ones in words of its own.
  const options = { autoClose: false, decodeStrings: false, validateEntrySizes: false };
  const archive = await fromRandomAccessReaderPromise(new ReadAhead(file), size, options);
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

/** Hands on an entry's bytes part by part, `bound` of them at most, and fails unless they are what was claimed. */
export async function readEntry(
  file: FileHandle,
  entry: ArchiveEntry,
  bound: number,
  take: (part: Buffer, at: number) => Promise<void> | void,
): Promise<void> {
  if (entry.size > bound || entry.encrypted) throw new Error('This scene is too large or uses unsupported encryption.');
  if (entry.method !== 0 && entry.method !== 8) throw new Error('Unsupported scene compression.');
  if (entry.method === 0 && entry.packed > bound) throw new Error('This scene is too large to open safely.');
  let size = 0;
  let crc = 0;
  for await (const part of await content(file, entry)) {
    if (size + part.length > entry.size) throw damaged();
    crc = crc32(part, crc);
    await take(part, size);
    size += part.length;
  }
  if (size !== entry.size || crc !== entry.crc) throw damaged();
}

async function content(file: FileHandle, entry: ArchiveEntry): Promise<AsyncIterable<Buffer>> {
  const { buffer: header, bytesRead } = await file.read(Buffer.alloc(30), 0, 30, entry.at);
  if (bytesRead < 30 || header.readUInt32LE(0) !== 0x04034b50) throw damaged();
  if (!entry.packed) return empty();
  const start = entry.at + 30 + header.readUInt16LE(26) + header.readUInt16LE(28);
  const end = start + entry.packed - 1;
  const packed: Readable = file.createReadStream({ start, end, highWaterMark: share, autoClose: false });
  if (entry.method === 0) return packed;
  const inflate = createInflateRaw({ chunkSize: share / 4 });
  pipeline(packed, inflate, () => undefined);
  return inflated(inflate);
}

async function* empty(): AsyncGenerator<Buffer> {}

async function* inflated(inflate: Readable): AsyncGenerator<Buffer> {
  try {
    yield* inflate;
  } catch (error) {
    throw damaged(error);
  }
}

/** Serves the many small reads of a directory from few large ones. */
class ReadAhead extends RandomAccessReader {
  private part = Buffer.alloc(0);
  private at = 0;
  private readonly file: FileHandle;

  constructor(file: FileHandle) {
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
    this.load(position, length)
      .then(() => this.part.copy(target, offset, position - this.at, position - this.at + length))
      .then(() => done(null), done);
  }

  private async load(position: number, length: number): Promise<void> {
    if (position >= this.at && position + length <= this.at + this.part.length) return;
    const size = Math.max(length, share / 4);
    const { buffer, bytesRead } = await this.file.read(Buffer.allocUnsafe(size), 0, size, position);
    if (bytesRead < length) throw new Error('The archive is cut short.');
    this.part = buffer.subarray(0, bytesRead);
    this.at = position;
  }
}
