// Programs of ours that run beside the application, and the ports that they listen at.

import { readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:net';

/** Ends every program with these arguments without any warning. Only on Linux. */
export function killPrograms(...args: string[]): void {
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    const isMeant = (() => {
      try {
        return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(`\0${args.join('\0')}\0`);
      } catch {
        return false;
      }
    })();
    if (isMeant) process.kill(Number(pid), 'SIGKILL');
  }
}

export async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await new Promise((listening) => server.once('listening', listening));
  const { port } = server.address() as { port: number };
  await new Promise((closed) => server.close(closed));
  return port;
}
