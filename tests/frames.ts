// How a page keeps up while the pointer moves over it: the times between its frames, in milliseconds.

import { setTimeout as wait } from 'node:timers/promises';
import type { AttachedPage } from './attach.ts';

export type Frames = {
  /** Frames last one, two or three turns of the screen, so the one in the middle says little. */
  mean: number;
  /** Of twenty frames, one takes longer. */
  late: number;
  longest: number;
  /** Half of the time went in frames longer than this. */
  half: number;
};

/** Anything that runs a function in a page. */
type Page = { run<T>(work: () => T | Promise<T>): Promise<T> };

export async function framesDuring(page: Page, act: () => Promise<unknown>): Promise<Frames> {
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
  await handled(page);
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
    mean: total / lasted.length,
    late: lasted[Math.floor(lasted.length * 0.95)]!,
    longest: lasted.at(-1)!,
    half: lasted.find((time) => (passed += time) >= total / 2)!,
  };
}

/** The browser says that it has sent a turn of the wheel before the page has heard of it. */
const handled = (page: Page): Promise<void> =>
  page.run(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done, 100))));

type Spot = { x: number; y: number };

/** The pointer moves as often as a good mouse reports, and never waits for the page. */
export async function drag(page: AttachedPage, button: 'left' | 'middle', from: Spot, by: Spot, seconds = 1) {
  const sent: Promise<unknown>[] = [page.mouse('Moved', from.x, from.y), page.mouse('Pressed', from.x, from.y, button)];
  const steps = Math.round(seconds * 125);
  // At once farther than a press may waver before it is a drag.
  const least = 6 / Math.hypot(by.x, by.y);
  for (let step = 1; step <= steps; step++) {
    await wait(8);
    const way = Math.max(least, step / steps);
    sent.push(page.mouse('Moved', from.x + by.x * way, from.y + by.y * way, button));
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
