// Passwords are kept as scrypt hashes, each with its salt and its cost. Whoever tries many has to wait.

import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';
import pLimit from 'p-limit';
import { Lasting } from '../../service/lasting.ts';
import { Refusal } from '../../service/refusal.ts';

type Cost = { N: number; r: number; p: number };
const derive = promisify<string, Buffer, number, Cost & { maxmem: number }, Buffer>(scrypt);
const length = 32;
const cost: Cost = { N: 2 ** 15, r: 8, p: 3 };

/** Nobody needs an account to have a password looked at, and the few threads for it also write everybody's edits. */
const lanes = { stranger: pLimit(1), known: pLimit(1) };
const mostOfOne = 5;
const mostWaiting = 100;
const waiting = new Map<string, number>();

/** Who sends a password: a browser that has signed in before doesn't wait for others. */
export type Sender = { name: string; isKnown: boolean };

async function run(password: string, salt: Buffer, at: Cost, { name, isKnown }: Sender): Promise<Buffer> {
  const own = waiting.get(name) ?? 0;
  if (own >= mostOfOne || (!isKnown && !own && waiting.size >= mostWaiting))
    throw new Refusal(429, 'Many people are signing in right now. Try again in a moment.');
  waiting.set(name, own + 1);
  try {
    const inTurn = lanes[isKnown ? 'known' : 'stranger'];
    return await inTurn(() => derive(password.normalize('NFKC'), salt, length, { ...at, maxmem: 256 * at.N * at.r }));
  } finally {
    const left = waiting.get(name)! - 1;
    if (left) waiting.set(name, left);
    else waiting.delete(name);
  }
}

export async function hashPassword(password: string, sender: Sender): Promise<string> {
  if (password.length < 8) throw new Refusal(400, 'A password has at least 8 characters.');
  if (password.length > 1000) throw new Refusal(400, 'This password is too long.');
  const salt = randomBytes(16);
  const key = await run(password, salt, cost, sender);
  return [cost.N, cost.r, cost.p, salt.toString('base64url'), key.toString('base64url')].join('$');
}

/** Takes as long for an account that isn't there, so that nobody learns which are. */
export async function isPassword(password: string, kept: string | null | undefined, sender: Sender): Promise<boolean> {
  const [N, r, p, salt = '', key = ''] = (kept ?? `${cost.N}$${cost.r}$${cost.p}$$`).split('$');
  const found = await run(password.slice(0, 1000), Buffer.from(salt, 'base64url'), { N: +N!, r: +r!, p: +p! }, sender);
  const wanted = Buffer.from(key, 'base64url');
  return wanted.length === length && timingSafeEqual(found, wanted);
}

const mostAtOnce = 5;
const longestWait = 60_000;

/** Counts the failures of each key. After a few, each further one doubles the time to wait. */
export class Attempts {
  readonly #failures = new Lasting<{ count: number; free: number; until: number }>();

  check(key: string, now: number): void {
    const { free = 0 } = this.#failures.get(key) ?? {};
    // Nobody waits for longer, unless the clock was ahead then.
    if (free <= now || free > now + longestWait) return;
    const seconds = Math.ceil((free - now) / 1000);
    throw new Refusal(429, `Too many attempts. Try again in ${seconds === 1 ? 'a second' : `${seconds} seconds`}.`);
  }

  /** Call it before the password is looked at: attempts at the same moment count as well. */
  note(key: string, now: number): void {
    const count = (this.#failures.get(key)?.count ?? 0) + 1;
    const wait = count < mostAtOnce ? 0 : Math.min(longestWait, 1000 * 2 ** (count - mostAtOnce));
    this.#failures.set(key, { count, free: now + wait, until: now + wait + longestWait }, now);
  }

  clear(key: string): void {
    this.#failures.delete(key);
  }
}
