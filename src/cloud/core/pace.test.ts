/*
 * Works out by arithmetic how long a piece would take on a line, tells `Pace` that time, and looks
 * at the size it wants next. Nothing is sent and no clock runs.
 */
import { expect, test } from 'vitest';
import { Pace } from './pace.ts';

/** In bytes a second, and in milliseconds there and back. */
const lines = [
  ['a slow one', 62_500, 60],
  ['a slow one that others use as well', 20_000, 60],
  ['one by satellite', 1e6, 600],
  ['one where every call takes seconds', 1e6, 2000],
  ['a fast one', 12e6, 30],
  ['this computer', 500e6, 0.2],
] as const;
for (const [name, speed, way] of lines)
  test(`on ${name} words never wait long for a file, which still uses most of it`, () => {
    const pace = new Pace();
    const times = Array.from({ length: 30 }, () => {
      const { piece } = pace;
      const time = way + (piece / speed) * 1000;
      pace.took(time, piece);
      return { piece, time };
    });
    // In milliseconds: a piece never gets below 16 KiB, which alone takes 262 ms at 62,500 bytes a
    // second, so the limit has to leave room for it.
    const smallest = (16 * 1024 * 1000) / speed;
    for (const { time } of times) expect(time - way).toBeLessThan(500 + smallest);
    const { piece, time } = times.at(-1)!;
    // The thirtieth piece is a full one; the small one that measures the way anew was the
    // seventeenth. With 600 ms of way and about 400 ms of sending, no more than some 0.4 of the
    // speed can be reached.
    expect(piece / (time / 1000) / speed).toBeGreaterThan(way > 1000 ? 0.1 : way > 100 ? 0.3 : 0.75);
  });

test('a picture goes in a few calls where each takes ten seconds', () => {
  const pace = new Pace();
  let calls = 0;
  for (let sent = 0; sent < 300_000; calls++) {
    sent += pace.piece;
    // The extra 50 or 100 ms stay within the 200 ms that still count as quick, so pieces double
    // from the second one on, and six calls are enough.
    pace.took(10_000 + (calls % 3) * 50 + pace.piece / 1000, pace.piece);
  }
  expect(calls).toBeLessThan(8);
});

test('a line that has become slow is noticed, and so is one that has become fast', () => {
  const pace = new Pace();
  const sendAt = (speed: number, times: number): number => {
    for (let nth = 0; nth < times; nth++) pace.took(20 + (pace.piece / speed) * 1000, pace.piece);
    return pace.piece;
  };
  expect(sendAt(12e6, 10)).toBeGreaterThan(2e6);
  // The same `pace` goes on from the large pieces of the fast line, so three answers have to bring
  // it down.
  expect(sendAt(62_500, 3)).toBeLessThan(40_000);
  expect(sendAt(12e6, 10)).toBeGreaterThan(2e6);
});
