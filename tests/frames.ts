// How a page keeps up while the pointer moves over it: the times between its frames, in milliseconds.

import { setTimeout as wait } from 'node:timers/promises';
import type { AttachedPage } from './attach.ts';

export type Frames = {
  median: number;
  /** Of twenty frames, one takes longer. */
  late: number;
  longest: number;
  /** Half of the time went in frames longer than this. */
  half: number;
};

/** `page` is anything that runs a function in a page. */
export async function framesDuring(
  page: { run<T>(work: () => T): Promise<T> },
  act: () => Promise<unknown>,
): Promise<Frames> {
  await page.run(() => {
    const times: number[] = [];
    const next = (now: number): void => {
      times.push(now);
      if ('frames' in globalThis) requestAnimationFrame(next);
    };
    Object.assign(globalThis, { frames: times });
    requestAnimationFrame(next);
  });
  await act();
  const times = await page.run(() => {
    const { frames } = globalThis as unknown as { frames: number[] };
    delete (globalThis as { frames?: unknown }).frames;
    return frames;
  });
  const lasted = times.slice(1).map((time, at) => time - times[at]!);
  lasted.sort((a, b) => a - b);
  const total = lasted.reduce((sum, time) => sum + time, 0);
  let passed = 0;
  return {
    median: lasted[lasted.length >> 1]!,
    late: lasted[Math.floor(lasted.length * 0.95)]!,
    longest: lasted.at(-1)!,
    half: lasted.find((time) => (passed += time) >= total / 2)!,
  };
}

type Spot = { x: number; y: number };

/** The pointer moves as often as a good mouse reports, and never waits for the page. */
export async function drag(page: AttachedPage, button: 'left' | 'middle', from: Spot, by: Spot, seconds = 1) {
  const sent: Promise<unknown>[] = [page.mouse('Moved', from.x, from.y), page.mouse('Pressed', from.x, from.y, button)];
  const steps = Math.round(seconds * 125);
  for (let step = 1; step <= steps; step++) {
    await wait(8);
    sent.push(page.mouse('Moved', from.x + (by.x * step) / steps, from.y + (by.y * step) / steps, button));
  }
  sent.push(page.mouse('Released', from.x + by.x, from.y + by.y, button));
  await Promise.all(sent);
}

/** Once round, back to where it began. */
export async function panAround(page: AttachedPage): Promise<void> {
  await drag(page, 'middle', { x: 1100, y: 200 }, { x: -800, y: 0 });
  await drag(page, 'middle', { x: 1100, y: 700 }, { x: 0, y: -500 });
  await drag(page, 'middle', { x: 300, y: 200 }, { x: 800, y: 0 });
  await drag(page, 'middle', { x: 1100, y: 200 }, { x: 0, y: 500 });
}

/** Zooms in by about five, and back out. */
export async function zoomThere(page: AttachedPage, at: Spot = { x: 680, y: 450 }): Promise<void> {
  const sent: Promise<unknown>[] = [];
  for (let step = 0; step < 120; step++) {
    await wait(16);
    sent.push(page.wheel(at.x, at.y, step < 60 ? -18 : 18));
  }
  await Promise.all(sent);
}
