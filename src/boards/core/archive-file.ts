// The bytes of a portable scene file. The media come first and are never compressed; the scene and the
// directory come last. So while the media stay the same, the next version of a file only needs a new end.

import { randomUUID } from 'node:crypto';
import { closeSync, fstatSync, fsyncSync, ftruncateSync, openSync, readSync } from 'node:fs';
import { extname } from 'node:path';
import { copyBytes, type Place, writeBytes } from './copy-bytes.ts';
import type { PackedText } from './packed-text.ts';

const sceneName = 'scene.json';
const closingMark = Buffer.from('PK\x05\x06');

/** What the archive's directory says of one entry; its header stands at `at`, its bytes behind that. */
type Entry = { name: string; at: number; size: number; packed: number; crc: number; method: 0 | 8 };
export type StoredMedium = Pick<Entry, 'name' | 'at' | 'size' | 'crc'>;

const headerSize = 30;
const directoryEntrySize = 46;
const closingSize = 22;

/** A new name within an archive. Those of one file are all of the same length, so that one can replace another. */
export const mediumName = (path: string): string => `media/${randomUUID()}${extname(path).toLowerCase()}`;

/** Where a medium's own bytes begin. */
export const contentOf = (medium: Pick<Entry, 'name' | 'at'>): number => medium.at + headerSize + medium.name.length;
export const endOf = (medium: Pick<StoredMedium, 'name' | 'at' | 'size'>): number => contentOf(medium) + medium.size;

/** Copies `size` bytes into the archive, `at` the place for their header. */
export async function storeMedium(
  archive: number,
  at: number,
  name: string,
  source: Place,
  size: number,
): Promise<StoredMedium> {
  const medium = { name, at, size, crc: 0 };
  medium.crc = await copyBytes(source, { file: archive, at: contentOf(medium) }, size);
  nameMedium(archive, medium);
  return medium;
}

/** Writes a medium's header: at first, or for a new name of the same length. */
export function nameMedium(archive: number, medium: StoredMedium): void {
  writeBytes(localHeader(asStored(medium)), { file: archive, at: medium.at });
}

/** How much follows the media. */
export const sizeOfEnd = (media: readonly Pick<Entry, 'name'>[], scene: PackedText): number =>
  [...media, { name: sceneName }].reduce((size, { name }) => size + directoryEntrySize + name.length, 0) +
  closing(0, 0, 0, scene.comment).length +
  headerSize +
  sceneName.length +
  scene.bytes.length;

/**
 * Writes all that follows the media, and waits for the disk. If the file holds a version already, that stays whole until
 * the last moment: it counts until the new closing record stands at the file's end. Then nothing stays behind that.
 */
export function finishArchive(archive: number, media: StoredMedium[], scene: PackedText, at: number): void {
  const { size, crc } = scene;
  const entry: Entry = { name: sceneName, at, size, packed: scene.bytes.length, crc, method: 8 };
  const directory = Buffer.concat([...media.map(asStored), entry].map(directoryEntry));
  const before = Buffer.concat([localHeader(entry), scene.bytes]);
  const record = closing(media.length + 1, directory.length, at + before.length, scene.comment);
  const end = Buffer.concat([before, directory, record]);
  const isLonger = at + end.length > fstatSync(archive).size;
  writeBytes(isLonger ? end.subarray(0, -record.length) : end, { file: archive, at });
  fsyncSync(archive);
  if (isLonger) writeBytes(record, { file: archive, at: at + end.length - record.length });
  else ftruncateSync(archive, at + end.length);
  fsyncSync(archive);
}

/**
 * Where the last version ends that was written whole, and where its directory stands. A save that was cut off may have
 * left bytes behind it. Of what isn't an archive, all counts.
 */
export function wholeArchive(archive: number): { size: number; directory: number } {
  const { size } = fstatSync(archive);
  const part = Buffer.alloc(Math.min(size, 256 * 1024));
  for (let end = size; end >= closingSize; end -= part.length - closingSize + 1) {
    const from = Math.max(0, end - part.length);
    const read = part.subarray(0, readSync(archive, part, 0, end - from, from));
    for (let place = read.length; place > 0; ) {
      place = read.subarray(0, place).lastIndexOf(closingMark);
      if (place < 0 || place + closingSize > read.length) continue;
      const [length, directory] = [read.readUInt32LE(place + 12), read.readUInt32LE(place + 16)];
      const at = from + place;
      // A medium may be an archive, too: its own record doesn't know where in this file it stands.
      if (directory + length !== at) continue;
      // Other programs write comments.
      const whole = at + closingSize + read.readUInt16LE(place + 20);
      if (whole <= size) return { size: whole, directory };
    }
  }
  return { size, directory: 0 };
}

/** Other programs take what a save that was cut off has left for a damaged archive. Only for files that nobody else works with. */
export function cutOffRest(path: string): void {
  const archive = openSync(path, 'r+');
  try {
    const { size, directory } = wholeArchive(archive);
    if (directory && size < fstatSync(archive).size) ftruncateSync(archive, size);
  } finally {
    closeSync(archive);
  }
}

const asStored = (medium: StoredMedium): Entry => ({ ...medium, packed: medium.size, method: 0 });

function localHeader(entry: Entry): Buffer {
  const bytes = Buffer.alloc(headerSize);
  bytes.writeUInt32LE(0x04034b50, 0);
  common(entry).copy(bytes, 4);
  return Buffer.concat([bytes, Buffer.from(entry.name)]);
}

function directoryEntry(entry: Entry): Buffer {
  const bytes = Buffer.alloc(directoryEntrySize);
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
function closing(entries: number, size: number, at: number, comment = ''): Buffer {
  const bytes = Buffer.alloc(closingSize + comment.length);
  closingMark.copy(bytes);
  bytes.writeUInt16LE(entries, 8);
  bytes.writeUInt16LE(entries, 10);
  bytes.writeUInt32LE(size, 12);
  bytes.writeUInt32LE(at, 16);
  bytes.writeUInt16LE(comment.length, 20);
  bytes.write(comment, closingSize, 'latin1');
  return bytes;
}
