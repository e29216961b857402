/*
 * Builds small MP4 files byte by byte and checks what timing reads from them, or the message it
 * fails with. The helpers nest: numbers writes the fields, box puts size and type in front, and
 * track joins boxes into one track. Each case is written to a temporary folder that is removed at
 * the end; one real film comes last.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, expect, test } from 'vitest';
import { timing } from './frame-rate.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Each value takes four bytes, highest byte first, as the reader expects them.
 */
const numbers = (...values: number[]): Buffer => {
  const bytes = Buffer.alloc(values.length * 4);
  for (const [at, value] of values.entries()) bytes.writeUInt32BE(value, at * 4);
  return bytes;
};
/**
 * The size counts its own eight bytes of header, so an empty box says 8.
 */
const box = (type: string, ...content: Buffer[]): Buffer => {
  const all = Buffer.concat(content);
  return Buffer.concat([numbers(all.length + 8), Buffer.from(type), all]);
};
const track = (kind: string, scale: number, ...deltas: number[]): Buffer => {
  // Four bytes for version and flags, the number of entries, then pairs: ten frames, and how long
  // each lasts.
  const times = numbers(0, deltas.length, ...deltas.flatMap((delta) => [10, delta]));
  // Eight bytes go in front, because the reader looks for the type at bytes 8 to 12.
  const handler = (type: string) => box('hdlr', numbers(0, 0), Buffer.from(type));
  // As QuickTime writes it, with a handler for the data, too.
  const media = [
    box('mdhd', numbers(0, 0, 0, scale)),
    handler(kind),
    box('minf', handler('alis'), box('stbl', box('stts', times))),
  ];
  return box('trak', box('mdia', ...media));
};

test('the frame rate is that of the first video track', async () => {
  // It comes before the film and has two frame lengths, so it would fail as variable if it weren't
  // passed over.
  const sound = track('soun', 48000, 1024, 512);
  const film = track('vide', 24000, 1001);
  // A box whose size needs 64 bits.
  const large = Buffer.concat([numbers(1), Buffer.from('mdat'), numbers(0, 24), Buffer.alloc(8)]);
  const variable = 'Variable or unsupported frame rate; comments were not imported.';
  // Name, parts of the file, and either the rate or the message. 300 / 1 lies above the highest
  // rate of 240, and the table that is cut off promises nine entries, 80 bytes in all, but has
  // only 8.
  const cases: [string, Buffer[], unknown][] = [
    ['behind the media', [large, box('moov', sound, film)], { numerator: 24000, denominator: 1001 }],
    ['frames of several lengths', [box('moov', track('vide', 24000, 1001, 1000))], variable],
    ['300 frames per second', [box('moov', track('vide', 300, 1))], variable],
    ['sound alone', [box('moov', sound)], 'No video track found.'],
    ['no film at all', [box('free')], 'Only MP4/MOV media with readable frame timing is supported.'],
    ['a box longer than the file', [numbers(99), Buffer.from('moov')], 'Invalid MP4 metadata.'],
    ['a box longer than the one around it', [box('moov', numbers(99), Buffer.from('trak'))], 'Invalid media metadata.'],
    ['a table that is cut off', [box('moov', box('trak', box('stts', numbers(0, 9))))], 'Invalid sample timing.'],
  ];
  for (const [name, parts, result] of cases) {
    const path = join(folder, 'film.mp4');
    writeFileSync(path, Buffer.concat(parts));
    // A failure turns into its message, so that both outcomes compare alike.
    expect(await timing(path).catch((error) => error.message), name).toEqual(result);
  }
  const real = fileURLToPath(new URL('../../../tests/media/frames-23.976.mp4', import.meta.url));
  const { numerator, denominator } = await timing(real);
  expect(numerator / denominator).toBeCloseTo(23.976, 3);
});
