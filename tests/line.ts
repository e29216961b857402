// The way to a test service, which can be cut as a network can: what was open breaks, and nobody answers.

import { createServer, request } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { pipeline } from 'node:stream';
import type { TestMember } from './service.ts';

export type Line = {
  readonly origin: string;
  /** The same member, whose application finds the service at the end of this line. */
  member(member: TestMember): TestMember;
  cut(isCut: boolean): void;
  /** As after a change of network: what is open now never ends, and never says anything again. */
  lose(): void;
  close(): void;
};

export async function lineTo(service: string): Promise<Line> {
  let isCut = false;
  const open = new Set<Socket>();
  const lost = new WeakSet<Socket>();
  const server = createServer((asked, answer) => {
    if (isCut) return asked.destroy();
    if (lost.has(asked.socket)) return;
    const headers = { ...asked.headers, host: new URL(service).host };
    const passed = request(service + asked.url, { method: asked.method!, headers }, (reply) => {
      answer.writeHead(reply.statusCode!, reply.headers);
      const heard = async function* (parts: AsyncIterable<Buffer>) {
        for await (const part of parts) {
          if (lost.has(asked.socket)) await new Promise(() => {});
          yield part;
        }
      };
      pipeline(reply, heard, answer, () => {});
    });
    pipeline(asked, passed, (error) => error && answer.destroy());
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
      if (isCut) server.closeAllConnections();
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
