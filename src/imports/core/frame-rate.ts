// The frame rate of an MP4 or QuickTime file, read from its own tables. Timecodes of comments count on it, so a guess
// won't do.

import { type FileHandle, open } from 'node:fs/promises';
import type { FrameRate } from '../review-comments.ts';

const largestMovie = 32 * 1024 * 1024;

/** Fails for files whose frames don't all last equally long. */
export async function timing(path: string): Promise<FrameRate> {
  const file = await open(path);
  try {
    return videoRate(await movieBox(file));
  } finally {
    await file.close();
  }
}

/** The content of the file's "moov" box, which tells of its tracks. */
async function movieBox(file: FileHandle): Promise<Buffer> {
  const { size: end } = await file.stat();
  const header = Buffer.alloc(16);
  for (let at = 0; at < end; ) {
    const { bytesRead } = await file.read(header, 0, 16, at);
    const short = bytesRead >= 8 ? header.readUInt32BE(0) : 0;
    const headerSize = short === 1 ? 16 : 8;
    const size = short === 1 && bytesRead === 16 ? Number(header.readBigUInt64BE(8)) : short || end - at;
    if (bytesRead < headerSize || size < headerSize || at + size > end) throw new Error('Invalid MP4 metadata.');
    if (header.toString('latin1', 4, 8) === 'moov') {
      if (size > largestMovie) throw new Error('MP4 metadata too large.');
      const movie = Buffer.alloc(size - headerSize);
      await file.read(movie, 0, movie.length, at + headerSize);
      return movie;
    }
    at += size;
  }
  throw new Error('Only MP4/MOV media with readable frame timing is supported.');
}

function* boxes(parent: Buffer): Generator<{ type: string; content: Buffer }> {
  for (let at = 0; at < parent.length; ) {
    const size = at + 8 <= parent.length ? parent.readUInt32BE(at) : 0;
    if (size < 8 || at + size > parent.length) throw new Error('Invalid media metadata.');
    yield { type: parent.toString('latin1', at + 4, at + 8), content: parent.subarray(at + 8, at + size) };
    at += size;
  }
}

type Track = { isVideo: boolean; timeScale: number /** Of all frames; 0 if they differ. */; delta: number };

function videoRate(movie: Buffer): FrameRate {
  for (const { type, content } of boxes(movie)) {
    if (type !== 'trak') continue;
    const track: Track = { isVideo: false, timeScale: 0, delta: 0 };
    readTrack(content, track);
    if (!track.isVideo) continue;
    const { timeScale: numerator, delta: denominator } = track;
    const rate = numerator / denominator;
    if (!numerator || !denominator || rate < 1 || rate > 240)
      throw new Error('Variable or unsupported frame rate; comments were not imported.');
    return { numerator, denominator };
  }
  throw new Error('No video track found.');
}

function readTrack(parent: Buffer, track: Track): void {
  for (const { type, content } of boxes(parent)) {
    if (type === 'mdia' || type === 'minf' || type === 'stbl') readTrack(content, track);
    else if (type === 'mdhd') track.timeScale = number(content, content[0] === 1 ? 20 : 12);
    // QuickTime has another handler further down, for the data.
    else if (type === 'hdlr') track.isVideo ||= content.toString('latin1', 8, 12) === 'vide';
    else if (type === 'stts') track.delta = commonDelta(content);
  }
}

/** How long each frame lasts, in units of the time scale; 0 if not all last equally long. */
function commonDelta(content: Buffer): number {
  const count = number(content, 4);
  if (8 + count * 8 > content.length) throw new Error('Invalid sample timing.');
  const deltas = new Set(Array.from({ length: count }, (_, entry) => content.readUInt32BE(12 + entry * 8)));
  return deltas.size === 1 ? [...deltas][0]! : 0;
}

function number(content: Buffer, at: number): number {
  if (at + 4 > content.length) throw new Error('Invalid media metadata.');
  return content.readUInt32BE(at);
}
