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

/** Below those that the system gives to whoever connects to something, and so still free a moment later. */
export async function freePort(): Promise<number> {
  const port = 20_000 + Math.floor(Math.random() * 12_000);
  const server = createServer().listen(port, '127.0.0.1');
  const isFree = await new Promise((resolve) =>
    server.once('listening', () => resolve(true)).once('error', () => resolve(false)),
  );
  if (!isFree) return freePort();
  await new Promise((closed) => server.close(closed));
  return port;
}
