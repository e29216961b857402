// Films whose frames show their own number, as the clips in tests/media do: of any rate and length, and written in the
// ways that cameras, recorders and converters write them. The pictures are those of one clip, over and over.

import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';

type Film = {
  /** Frames a second, as files have it: 29.97 is 30000 / 1001. */
  readonly rate: readonly [number, number];
  readonly frames: number;
  /** When its first frame begins, in seconds. */
  readonly late?: number;
  /** How far the others are off the beat, in seconds at most, as in the recordings of phones. */
  readonly off?: number;
  /** In pieces, as recorders of screens and streams write it. */
  readonly fragmented?: boolean;
  /** Bytes between its two halves, which have to be loaded apart. */
  readonly room?: number;
};

/** How many frames there are before the numbers begin anew; a film has them all each time. */
export const countedFrames = 50;

const clip = readFileSync(new URL('./media/frames-25.mp4', import.meta.url));

type Box = { readonly type: string; readonly from: number; readonly to: number };

function boxes(from: number, to: number): Box[] {
  const found: Box[] = [];
  for (let at = from; at < to; at += clip.readUInt32BE(at))
    found.push({ type: clip.toString('latin1', at + 4, at + 8), from: at + 8, to: at + clip.readUInt32BE(at) });
  return found;
}

function find(...path: string[]): Buffer {
  let [from, to] = [0, clip.length];
  for (const type of path) ({ from, to } = boxes(from, to).find((box) => box.type === type)!);
  return clip.subarray(from, to);
}

const table = ['moov', 'trak', 'mdia', 'minf', 'stbl'];
const sizes = [...Array(countedFrames).keys()].map((at) => find(...table, 'stsz').readUInt32BE(12 + 4 * at));
const keyFrames = new Set([1, 17, 33].map((sample) => sample - 1));
/** In frames: how much later than it is read each frame is shown. */
const offsets = ((): number[] => {
  const runs = find(...table, 'ctts');
  return [...Array(runs.readUInt32BE(4)).keys()].flatMap((at) =>
    Array<number>(runs.readUInt32BE(8 + 8 * at)).fill(runs.readUInt32BE(12 + 8 * at) / 512),
  );
})();
const pictures = clip.subarray(find(...table, 'stco').readUInt32BE(8));
const places = sizes.map((_, at) => sizes.slice(0, at).reduce((sum, size) => sum + size, 0));
const picture = (frame: number): Buffer => {
  const at = frame % countedFrames;
  return pictures.subarray(places[at], places[at]! + sizes[at]!);
};

const numbers = (...values: number[]): Buffer => list(values);
const list = (values: readonly number[]): Buffer => {
  const bytes = Buffer.alloc(4 * values.length);
  for (const [at, value] of values.entries()) bytes.writeUInt32BE(value >>> 0, 4 * at);
  return bytes;
};
/** A table as most boxes have it. */
const rows = (values: readonly number[][]): Buffer => list([0, values.length, ...values.flat()]);
const box = (type: string, ...parts: readonly Buffer[]): Buffer => {
  const content = Buffer.concat(parts);
  return Buffer.concat([numbers(content.length + 8), Buffer.from(type), content]);
};

export function countedFilm({
  rate: [ticks, each],
  frames: count,
  late = 0,
  off = 0,
  fragmented = false,
  room = 0,
}: Film): Buffer {
  const frames = [...Array(count).keys()];
  const length = Math.ceil((count * each * 1000) / ticks);
  const samples = frames.map(picture);
  /** From when a frame is read to when it is shown. */
  const delay = (at: number): number => {
    const steps = offsets[at % countedFrames]!;
    const place = at + steps - 2;
    return steps * each + Math.round(Math.sin(place * 7) * off * ticks);
  };
  // Frames are read two steps before they are shown at the earliest; an edit takes these away again.
  const edits = [
    ...(late ? [numbers(late * 1000, 0xffffffff, 0x10000)] : []),
    numbers(fragmented ? 0 : length, 2 * each, 0x10000),
  ];
  const head = (tables: readonly Buffer[], ...more: readonly Buffer[]): Buffer => {
    const header = Buffer.from(find('moov', 'mvhd'));
    header.writeUInt32BE(fragmented ? 0 : length + late * 1000, 16);
    const track = Buffer.from(find('moov', 'trak', 'tkhd'));
    track.writeUInt32BE(fragmented ? 0 : length + late * 1000, 20);
    const media = Buffer.from(find('moov', 'trak', 'mdia', 'mdhd'));
    media.writeUInt32BE(ticks, 12);
    media.writeUInt32BE(fragmented ? 0 : count * each, 16);
    const minf = ['moov', 'trak', 'mdia', 'minf'];
    return box(
      'moov',
      box('mvhd', header),
      box(
        'trak',
        box('tkhd', track),
        box('edts', box('elst', numbers(0, edits.length), ...edits)),
        box(
          'mdia',
          box('mdhd', media),
          box('hdlr', find('moov', 'trak', 'mdia', 'hdlr')),
          box(
            'minf',
            box('vmhd', find(...minf, 'vmhd')),
            box('dinf', find(...minf, 'dinf')),
            box('stbl', box('stsd', find(...table, 'stsd')), ...tables),
          ),
        ),
      ),
      ...more,
    );
  };
  const start = box('ftyp', find('ftyp'));
  if (fragmented) {
    const none = [box('stts', numbers(0, 0)), box('stsc', numbers(0, 0)), box('stsz', numbers(0, 0, 0))];
    const tables = [...none, box('stco', numbers(0, 0))];
    const moov = head(tables, box('mvex', box('trex', numbers(0, 1, 1, each, 0, 0))));
    const pieces: Buffer[] = [];
    for (let from = 0; from < count; from += countedFrames) {
      const here = frames.slice(from, from + countedFrames);
      const moof = (place: number): Buffer =>
        box(
          'moof',
          box('mfhd', numbers(0, from / countedFrames + 1)),
          box(
            'traf',
            box('tfhd', numbers(0x020000, 1)),
            box('tfdt', numbers(0, from * each)),
            box(
              'trun',
              numbers(0x000e01, here.length, place),
              ...here.map((at) =>
                numbers(samples[at]!.length, keyFrames.has(at % countedFrames) ? 0x02000000 : 0x01010000, delay(at)),
              ),
            ),
          ),
        );
      pieces.push(moof(moof(0).length + 8), box('mdat', ...here.map((at) => samples[at]!)));
    }
    return Buffer.concat([start, moov, ...pieces]);
  }
  const apart = room && pictures.length + room + 8;
  const tables = (place: number): Buffer[] => [
    box('stts', numbers(0, 1, count, each)),
    box('stss', rows(frames.filter((at) => keyFrames.has(at % countedFrames)).map((at) => [at + 1]))),
    box('ctts', rows(frames.map((at) => [1, delay(at)]))),
    // Each round of pictures is one chunk, and all of them lie at the same place.
    box('stsc', rows([[1, countedFrames, 1]])),
    box('stsz', numbers(0), rows(samples.map(({ length }) => [length]))),
    box(
      'stco',
      rows(
        [...Array(count / countedFrames).keys()].map((at) => [at * countedFrames < count / 2 ? place : place + apart]),
      ),
    ),
  ];
  const place = start.length + head(tables(0)).length + 8;
  return Buffer.concat([
    start,
    head(tables(place)),
    box('mdat', pictures),
    ...(room ? [box('mdat', Buffer.alloc(room), pictures, Buffer.alloc(room))] : []),
  ]);
}

/** The number of the frame that the page's video shows, once it has come to rest. */
export const shownNumber = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const video = document.querySelector('video')!;
    const picture = new OffscreenCanvas(128, 64).getContext('2d', { willReadFrequently: true })!;
    const read = (): number => {
      picture.drawImage(video, 0, 0);
      const bars = [...Array(8).keys()].map((bar) => picture.getImageData(bar * 16 + 8, 32, 1, 1).data[0]! > 128);
      return bars.reduce((sum, isOne, bar) => sum + (isOne ? 2 ** bar : 0), 0);
    };
    for (let last = -1; ; ) {
      while (video.seeking) await new Promise((sought) => video.addEventListener('seeked', sought, { once: true }));
      const now = read();
      if (now === last) return now;
      last = now;
      await new Promise((next) => setTimeout(next, 50));
    }
  });
