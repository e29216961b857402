// Stills of pictures that are among hundreds. They come from the core many at a time, as data addresses: if the page
// loaded each by itself, a board of 2000 would take forty times as long to show them.

import type { Asset } from '../../model/scene.ts';
import { call } from '../../page/results.ts';

/** In pixels of the longer side. Larger ones are few, and are loaded as all media are. */
const largest = 320;
/** So many come with one answer of the core; while it makes these, the next ones are asked for already. */
const many = 24;
const atOnce = 2;

type Wish = {
  /** The page may have changed its mind by the time that it is this one's turn. */
  isWanted(): boolean;
  done(address?: string): void;
};
/** A picture may lie on the board many times: its still is asked for once. */
type Asked = { readonly id: string; readonly fit: number; wishes: Wish[]; isUnderway: boolean };

const open = new Map<string, Asked>();
const waiting: Asked[] = [];
/** What is asked for in one go keeps its order, and goes before all that was asked for earlier. */
let place = 0;
let underway = 0;

/** The address of a picture's still, if it is wanted until then. */
export async function stillAddress({ id, url }: Asset, fit: number, isWanted: () => boolean): Promise<string> {
  const address = `${url}?fit=${fit}`;
  if (fit > largest) return address;
  if (!place) queueMicrotask(next);
  const still = await new Promise<string | undefined>((done) => {
    const wish = { isWanted, done };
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
  while (waiting.length && underway < atOnce) {
    const asked: Asked[] = [];
    while (waiting.length && asked.length < many) {
      const each = waiting.shift()!;
      if (each.wishes.some(({ isWanted }) => isWanted())) {
        each.isUnderway = true;
        asked.push(each);
      } else answer(each);
    }
    if (asked.length) void ask(asked);
  }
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
