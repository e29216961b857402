// The way to a test service, which can be cut as a network can: what was open breaks, and nobody answers. It can be slow
// as well: everything on it then shares so many bytes a second.

import { createServer, request } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { pipeline, Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { vi } from 'vitest';
import type { TestMember } from './service.ts';

export type Line = {
  readonly origin: string;
  /** The same member, whose application finds the service at the end of this line. */
  member(member: TestMember): TestMember;
  cut(isCut: boolean): void;
  /** As after a change of network: what is open now never ends, and never says anything again. */
  lose(): void;
  /** What is asked arrives, and no answer comes back. */
  mute(isMute: boolean): void;
  close(): void;
};

/**
 * In bytes: how many a second go there and back, and after how many it breaks. `queue` is how long in milliseconds something
 * may wait in front of it before its sender is held up: modems take a few seconds, and whatever comes next stands behind.
 */
export type Slow = { up: number; down: number; breaksAfter?: number; queue?: number };

export async function lineTo(service: string, slow?: Slow): Promise<Line> {
  let passed = 0;
  const passing = (bytes: number): void => {
    passed += bytes;
    if (!slow?.breaksAfter || passed < slow.breaksAfter) return;
    passed = 0;
    for (const socket of open) socket.destroy();
  };
  const [up, down] = [slowed(passing, slow?.up, slow?.queue), slowed(passing, slow?.down, slow?.queue)];
  let [isCut, isMute] = [false, false];
  const open = new Set<Socket>();
  const lost = new WeakSet<Socket>();
  const heard = (socket: Socket) =>
    async function* (parts: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
      for await (const part of parts) {
        if (lost.has(socket)) await new Promise(() => {});
        yield part;
      }
    };
  const server = createServer((asked, answer) => {
    if (isCut) return asked.destroy();
    if (lost.has(asked.socket)) return;
    const headers = { ...asked.headers, host: new URL(service).host };
    const passed = request(service + asked.url, { method: asked.method!, headers }, (reply) => {
      if (isMute) return;
      answer.writeHead(reply.statusCode!, reply.headers);
      pipeline(reply, heard(asked.socket), down, answer, () => {});
    });
    pipeline(asked, up, passed, (error) => error && answer.destroy());
  });
  server.on('upgrade', (asked, socket: Socket) => {
    if (isCut) return socket.destroy();
    const passed = request(service + asked.url, { headers: asked.headers });
    passed.on('error', () => socket.destroy());
    passed.on('upgrade', ({ rawHeaders }, there: Socket, head: Buffer) => {
      const lines = rawHeaders.flatMap((name, at) => (at % 2 ? [] : `${name}: ${rawHeaders[at + 1]}`));
      socket.write(['HTTP/1.1 101 Switching Protocols', ...lines, '', ''].join('\r\n'));
      there.unshift(head);
      pipeline(there, heard(socket), down, socket, () => {});
      pipeline(socket, heard(socket), up, there, () => {});
    });
    passed.end();
  });
  server.on('connection', (socket: Socket) => {
    open.add(socket);
    socket.once('close', () => open.delete(socket));
  });
  // As the service does: an application must not meet a connection that has just been given up.
  server.keepAliveTimeout = 90_000;
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    origin,
    member: (member) => Object.assign(member.bind(undefined), { ...member, origin }),
    cut(next) {
      isCut = next;
      if (isCut) for (const socket of open) socket.destroy();
    },
    mute(next) {
      isMute = next;
    },
    lose() {
      for (const socket of open) lost.add(socket);
    },
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

/** Whatever waits for an answer by now has done so for a minute, or for so many milliseconds. */
export async function silence<T>(work: () => Promise<T>, length = 60_000): Promise<T> {
  await wait(100);
  const { now } = Date;
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + length);
  return work().finally(() => clock.mockRestore());
}

/** In bytes: what is on the line at once. */
const slice = 4096;

/** Passes on what comes, in the order in which it came to the line. */
function slowed(passing: (bytes: number) => void, speed = Infinity, queue = 0) {
  let free = 0;
  async function* taken(parts: AsyncIterable<Buffer>): AsyncGenerator<{ piece: Buffer; due: number }> {
    for await (const part of parts)
      for (let at = 0; at < part.length; at += slice) {
        const piece = part.subarray(at, at + slice);
        // On a busy computer this may wake up late.
        free = Math.max(free, performance.now() - 200) + (piece.length / speed) * 1000;
        const due = free;
        await until(due - queue);
        yield { piece, due };
      }
  }
  return async function* (parts: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
    for await (const { piece, due } of Readable.from(taken(parts), { highWaterMark: 1000 })) {
      await until(due);
      passing(piece.length);
      yield piece;
    }
  };
}

async function until(time: number): Promise<void> {
  if (time > performance.now() + 1) await wait(time - performance.now());
}
