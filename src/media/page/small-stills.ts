// Stills of pictures that are among hundreds. They come from the core many at a time, as data addresses: if the page
// loaded each by itself, a board of 2000 would take forty times as long to show them.

import type { Asset } from '../../model/scene.ts';
import { call } from '../../page/results.ts';

/** In pixels of the longer side. Larger ones are few, and are loaded as all media are. */
const largest = 320;
/** So many come with one answer of the core; while it makes these, the next ones are asked for already. */
const many = 24;
const atOnce = 2;

type Asked = {
  readonly id: string;
  readonly fit: number;
  /** The page may have changed its mind by the time that it is this one's turn. */
  isWanted(): boolean;
  done(address?: string): void;
};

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
    waiting.splice(place++, 0, { id, fit, isWanted, done });
  });
  return still ?? address;
}

function next(): void {
  place = 0;
  while (waiting.length && underway < atOnce) {
    const asked: Asked[] = [];
    while (waiting.length && asked.length < many) {
      const each = waiting.shift()!;
      if (each.isWanted()) asked.push(each);
      else each.done();
    }
    if (asked.length) void ask(asked);
  }
}

async function ask(asked: readonly Asked[]): Promise<void> {
  underway++;
  const stills = await call(board.stills(asked.map(({ id, fit }) => [id, fit]))).catch(() => null);
  underway--;
  for (const [at, { done }] of asked.entries()) done(stills?.[at] ?? undefined);
  next();
}
