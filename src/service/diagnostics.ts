// Faults on demand, for tests of what the application does then. There only when the service is started with a secret,
// which every request here must bring along.
//
//   POST /diagnostics/rules    {method, path, count, effect}: for the next calls there, one of the effects below
//   GET  /diagnostics/log      the calls to /api/ so far: method, path, headers, exact body (files: their size); secrets are blanked
//   POST /diagnostics/streams  {place, line} sends a line to the streams of a place, {place} breaks them off;
//                              a place is `board:<id>` or `conversation:<id>`

import type { IncomingMessage, ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { isSecret } from './cipher.ts';
import { json, Reply } from './reply.ts';
import { incoming } from './request.ts';
import type { Streams } from './streams.ts';

export type Effect =
  | { status: number; error?: string }
  | { redirect: string }
  | { delay: number }
  /** Breaks the connection off before anything is done, or when all is done but the answer. */
  | { hangUp: 'before' | 'after' }
  /** The body is a byte shorter than announced, or the announced length a byte shorter than the body. */
  | { length: 'short' | 'long' };
/** `path` may end in "*"; one call is meant unless `count` says more. With a `count` of 0 the rules for that path end. */
export type Rule = { method: string; path: string; count?: number; effect?: Effect };
export type Logged = { method: string; path: string; headers: Record<string, string>; body: string };

const longestLog = 10_000;

export class Diagnostics {
  readonly #secret: string;
  readonly #streams: Streams;
  #rules: Required<Rule>[] = [];
  #log: Logged[] = [];

  constructor(secret: string, streams: Streams) {
    this.#secret = `Bearer ${secret}`;
    this.#streams = streams;
  }

  /** Answers what was asked of the diagnostics themselves. */
  async answer(message: IncomingMessage, path: string): Promise<Reply> {
    if (!isSecret(message.headers.authorization ?? '', this.#secret))
      return json({ error: 'Diagnostics need their secret.' }, 403);
    if (path === '/diagnostics/log') return json({ requests: this.#log });
    const body = await incoming(message, {}, new URLSearchParams()).body();
    if (path === '/diagnostics/rules') {
      const rule = { count: 1, ...body } as Required<Rule>;
      if (rule.count) this.#rules.push(rule);
      else this.#rules = this.#rules.filter(({ method, path }) => method !== rule.method || path !== rule.path);
    } else if (path === '/diagnostics/streams') {
      const { place, line } = body as { place: string; line?: { type: string } };
      if (line) this.#streams.tell(place, line);
      else this.#streams.cut(place);
    } else return json({ error: 'There is no such diagnosis.' }, 404);
    return json({});
  }

  /** The effect that the next rule has on this call. */
  effect(method: string, path: string): Effect | undefined {
    const rule = this.#rules.find((each) => each.method === method && matches(each.path, path));
    if (rule && --rule.count <= 0) this.#rules = this.#rules.filter((each) => each !== rule);
    return rule?.effect;
  }

  /** Notes the call down; the body follows while it is read. */
  note(message: IncomingMessage): void {
    const entry = {
      method: message.method ?? '',
      path: message.url ?? '',
      headers: Object.fromEntries(
        Object.entries(message.headers).map(([name, value]) => [
          name,
          name === 'authorization' || name === 'cookie' ? '…' : String(value),
        ]),
      ),
      body: '',
    };
    if (this.#log.push(entry) > longestLog) this.#log.shift();
    const isRaw = message.headers['content-type'] === 'application/octet-stream';
    const parts: Buffer[] = [];
    const push = message.push;
    // Listening for data would read the body before the handler wants it.
    message.push = (part: Buffer | null, encoding?: BufferEncoding) => {
      if (part) parts.push(part);
      else entry.body = isRaw ? `${parts.reduce((sum, { length }) => sum + length, 0)} bytes` : textOf(parts);
      return push.call(message, part, encoding);
    };
  }
}

const matches = (wanted: string, path: string): boolean =>
  wanted.endsWith('*') ? path.startsWith(wanted.slice(0, -1)) : path === wanted;

const textOf = (parts: Buffer[]): string =>
  Buffer.concat(parts)
    .toString()
    .replace(/"(token|key|verifier|password)":"[^"]*"/g, (_, name) => `"${name}":"…"`);

/** Answers with the effect in place of the truth, or along with it. */
export async function afflict(
  effect: Effect,
  response: ServerResponse,
  answer: () => Promise<Reply>,
): Promise<Reply | undefined> {
  if ('status' in effect)
    return effect.error ? json({ error: effect.error }, effect.status) : new Reply(effect.status, {});
  if ('redirect' in effect) return new Reply(302, { Location: effect.redirect });
  if ('delay' in effect) return wait(effect.delay).then(answer);
  if ('hangUp' in effect) {
    if (effect.hangUp === 'after') await answer();
    response.destroy();
    return undefined;
  }
  const reply = await answer();
  const length = Number(reply.headers['content-length'] ?? reply.headers['Content-Length']);
  const shift = effect.length === 'short' ? 1 : -1;
  // The next answer on this connection would begin in the wrong place.
  const headers = { ...reply.headers, 'Content-Length': length + shift, Connection: 'close' };
  return new Reply(reply.status, headers, reply.write);
}
