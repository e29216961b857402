// The sounds of calls and notifications, written as WAV files when the application is built: a few soft notes each,
// like those of a marimba.

import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

const rate = 22_050;
const [e5, a5, b5, e6] = [659.26, 880, 987.77, 1318.51];

/** The length of each in seconds, for sounds that go on in a loop, and its notes: when, which, how loud. */
const sounds = {
  notification: {
    length: 0.7,
    notes: [
      [0, a5, 0.5],
      [0.11, e6, 0.45],
    ],
  },
  calling: {
    length: 3,
    notes: [
      [0, e5, 0.3],
      [0.35, a5, 0.3],
    ],
  },
  ringing: {
    length: 2.4,
    notes: [
      [0, a5, 0.5],
      [0.16, b5, 0.5],
      [0.32, e6, 0.5],
      [0.64, b5, 0.4],
      [0.8, e6, 0.5],
    ],
  },
};

function wave({ length, notes }) {
  const samples = Buffer.alloc(Math.round(length * rate) * 2);
  for (let i = 0; i < samples.length / 2; i++) {
    let value = 0;
    for (const [start, pitch, loudness] of notes) {
      const time = i / rate - start;
      if (time < 0) continue;
      const turn = 2 * Math.PI * pitch * time;
      const attack = Math.min(1, time / 0.004);
      value +=
        loudness * attack * (Math.exp(-time * 7) * Math.sin(turn) + 0.25 * Math.exp(-time * 25) * Math.sin(4 * turn));
    }
    // Quiet at its end, or the loop would click.
    const fade = Math.min(1, (samples.length / 2 - i) / 400);
    samples.writeInt16LE(Math.round(Math.max(-1, Math.min(1, value * fade)) * 32_000), i * 2);
  }
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  header.writeUInt32LE(36 + samples.length, 4);
  header.write('WAVEfmt ', 8);
  // Plain samples, one channel, 16 bits.
  for (const [value, bytes, at] of [
    [16, 4, 16],
    [1, 2, 20],
    [1, 2, 22],
    [rate, 4, 24],
    [rate * 2, 4, 28],
    [2, 2, 32],
    [16, 2, 34],
  ])
    header.writeUIntLE(value, at, bytes);
  header.write('data', 36);
  header.writeUInt32LE(samples.length, 40);
  return Buffer.concat([header, samples]);
}

/** Into a folder "mobile-sounds" beside a page. */
export async function writeSounds(page, names) {
  const folder = join(page, 'mobile-sounds');
  await mkdir(folder, { recursive: true });
  await Promise.all(names.map((name) => writeFile(join(folder, `${name}.wav`), wave(sounds[name]))));
}
