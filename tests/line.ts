// The way to a test service, which can be cut as a network can: what was open breaks, and nobody answers.

import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { pipeline } from 'node:stream';
import type { TestMember } from './service.ts';

export type Line = {
  /** The same member, whose application finds the service at the end of this line. */
  member(member: TestMember): TestMember;
  cut(isCut: boolean): void;
  close(): void;
};

export async function lineTo(service: string): Promise<Line> {
  let isCut = false;
  const server = createServer((asked, answer) => {
    if (isCut) return asked.destroy();
    const headers = { ...asked.headers, host: new URL(service).host };
    const passed = request(service + asked.url, { method: asked.method!, headers }, (reply) => {
      answer.writeHead(reply.statusCode!, reply.headers);
      pipeline(reply, answer, () => {});
    });
    pipeline(asked, passed, (error) => error && answer.destroy());
  });
  // As the service does: an application must not meet a connection that has just been given up.
  server.keepAliveTimeout = 90_000;
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    member: (member) => Object.assign(member.bind(undefined), { ...member, origin }),
    cut(next) {
      isCut = next;
      if (isCut) server.closeAllConnections();
    },
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
