// Stills of pictures that are among hundreds. They come from the core many at a time, as data addresses: if the page
// loaded each by itself, a board of 2000 would take forty times as long to show them.

import type { Asset } from '../../model/scene.ts';
import { call } from '../../page/results.ts';

/** In pixels of the longer side. Larger ones are few, and are loaded as all media are. */
const largest = 320;
/** So many come with one answer of the core; while it makes these, the next ones are asked for already. */
const many = 24;
const atOnce = 2;
/** In milliseconds, until those that wait are looked at again. */
const pause = 300;

export type Wanting = {
  /** The page may have changed its mind by the time that it is this one's turn. */
  isWanted(): boolean;
  /** Does the user need the computer for something else, and doesn't see this one? */
  mayWait(): boolean;
};
type Wish = Wanting & {
  done(address?: string): void;
};
/** A picture may lie on the board many times: its still is asked for once. */
type Asked = { readonly id: string; readonly fit: number; wishes: Wish[]; isUnderway: boolean };

const open = new Map<string, Asked>();
const waiting: Asked[] = [];
/** What is asked for in one go keeps its order, and goes before all that was asked for earlier. */
let place = 0;
let underway = 0;
let timer = 0;

/** Is the core making stills for this page? */
export const makesStills = (): boolean => !!underway;

/** The address of a picture's still, if it is wanted until then. */
export async function stillAddress({ id, url }: Asset, fit: number, wanting: Wanting): Promise<string> {
  const address = `${url}?fit=${fit}`;
  if (fit > largest) return address;
  if (!place) queueMicrotask(next);
  const still = await new Promise<string | undefined>((done) => {
    const wish = { ...wanting, done };
    const key = `${id} ${fit}`;
    const known = open.get(key);
    if (known?.isUnderway) {
      known.wishes.push(wish);
      return;
    }
    const asked = { id, fit, wishes: [...(known?.wishes ?? []), wish], isUnderway: false };
    // Its place in the queue is the new one.
    if (known) known.wishes = [];
    open.set(key, asked);
    waiting.splice(place++, 0, asked);
  });
  return still ?? address;
}

function next(): void {
  place = 0;
  const resting: Asked[] = [];
  while (waiting.length && underway < atOnce) {
    const asked: Asked[] = [];
    while (waiting.length && asked.length < many) {
      const each = waiting.shift()!;
      const wishes = each.wishes.filter(({ isWanted }) => isWanted());
      if (!wishes.length) answer(each);
      else if (wishes.every(({ mayWait }) => mayWait())) resting.push(each);
      else {
        each.isUnderway = true;
        asked.push(each);
      }
    }
    if (asked.length) void ask(asked);
  }
  if (!resting.length) return;
  waiting.unshift(...resting);
  clearTimeout(timer);
  timer = window.setTimeout(next, pause);
}

async function ask(asked: readonly Asked[]): Promise<void> {
  underway++;
  const stills = await call(board.stills(asked.map(({ id, fit }) => [id, fit]))).catch(() => null);
  underway--;
  for (const [at, each] of asked.entries()) answer(each, stills?.[at] ?? undefined);
  next();
}

function answer(asked: Asked, address?: string): void {
  const key = `${asked.id} ${asked.fit}`;
  if (open.get(key) === asked) open.delete(key);
  for (const { done } of asked.wishes) done(address);
}
