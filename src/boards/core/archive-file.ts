// The bytes of a portable scene file. The media come first and are never compressed; the scene and the
// directory come last. So while the media stay the same, the next version of a file only needs a new end.

import { randomUUID } from 'node:crypto';
import { fsyncSync, ftruncateSync } from 'node:fs';
import { extname } from 'node:path';
import { copyBytes, type Place, writeBytes } from './copy-bytes.ts';
import type { PackedText } from './packed-text.ts';

/** What the archive's directory says of one entry; its header stands at `at`, its bytes behind that. */
type Entry = { name: string; at: number; size: number; packed: number; crc: number; method: 0 | 8 };
export type StoredMedium = Pick<Entry, 'name' | 'at' | 'size' | 'crc'>;

const headerSize = 30;

/** A new name within an archive. Those of one file are all of the same length, so that one can replace another. */
export const mediumName = (path: string): string => `media/${randomUUID()}${extname(path).toLowerCase()}`;

/** Where a medium's own bytes begin. */
export const contentOf = (medium: Pick<Entry, 'name' | 'at'>): number => medium.at + headerSize + medium.name.length;
export const endOf = (medium: StoredMedium | undefined): number => (medium ? contentOf(medium) + medium.size : 0);

/** Copies `size` bytes into the archive, behind the medium that is its last so far. */
export async function storeMedium(
  archive: number,
  last: StoredMedium | undefined,
  name: string,
  source: Place,
  size: number,
): Promise<StoredMedium> {
  const medium = { name, at: endOf(last), size, crc: 0 };
  medium.crc = await copyBytes(source, { file: archive, at: contentOf(medium) }, size);
  nameMedium(archive, medium);
  return medium;
}

/** Writes a medium's header: at first, or for a new name of the same length. */
export function nameMedium(archive: number, medium: StoredMedium): void {
  writeBytes(localHeader(asStored(medium)), { file: archive, at: medium.at });
}

/** Writes all that follows the media, cuts off what an earlier version had there, and waits for the disk. */
export function finishArchive(archive: number, media: StoredMedium[], scene: PackedText): void {
  const { size, crc } = scene;
  const entry: Entry = {
    name: 'scene.json',
    at: endOf(media.at(-1)),
    size,
    packed: scene.bytes.length,
    crc,
    method: 8,
  };
  const directory = Buffer.concat([...media.map(asStored), entry].map(directoryEntry));
  const before = Buffer.concat([localHeader(entry), scene.bytes]);
  const end = Buffer.concat([before, directory, closing(media.length + 1, directory.length, entry.at + before.length)]);
  writeBytes(end, { file: archive, at: entry.at });
  ftruncateSync(archive, entry.at + end.length);
  fsyncSync(archive);
}

const asStored = (medium: StoredMedium): Entry => ({ ...medium, packed: medium.size, method: 0 });

function localHeader(entry: Entry): Buffer {
  const bytes = Buffer.alloc(headerSize);
  bytes.writeUInt32LE(0x04034b50, 0);
  common(entry).copy(bytes, 4);
  return Buffer.concat([bytes, Buffer.from(entry.name)]);
}

function directoryEntry(entry: Entry): Buffer {
  const bytes = Buffer.alloc(46);
  bytes.writeUInt32LE(0x02014b50, 0);
  bytes.writeUInt16LE(20, 4);
  common(entry).copy(bytes, 6);
  bytes.writeUInt32LE(entry.at, 42);
  return Buffer.concat([bytes, Buffer.from(entry.name)]);
}

/** The fields that an entry's two headers share. All dates are the format's first, 1 January 1980. */
function common(entry: Entry): Buffer {
  const bytes = Buffer.alloc(26);
  bytes.writeUInt16LE(20, 0);
  bytes.writeUInt16LE(entry.method, 4);
  bytes.writeUInt16LE((1 << 5) | 1, 8);
  bytes.writeUInt32LE(entry.crc, 10);
  bytes.writeUInt32LE(entry.packed, 14);
  bytes.writeUInt32LE(entry.size, 18);
  bytes.writeUInt16LE(entry.name.length, 22);
  return bytes;
}

/** The end of central directory record. */
function closing(entries: number, size: number, at: number): Buffer {
  const bytes = Buffer.alloc(22);
  bytes.writeUInt32LE(0x06054b50, 0);
  bytes.writeUInt16LE(entries, 8);
  bytes.writeUInt16LE(entries, 10);
  bytes.writeUInt32LE(size, 12);
  bytes.writeUInt32LE(at, 16);
  return bytes;
}
