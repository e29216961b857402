// The browser finds no names, so that pages reach nothing outside; for the servers of a call, they are looked up here.

import { lookup } from 'node:dns/promises';
import type { CallServer } from '../calls.ts';

/** Those that can't be found are left out. */
export async function withAddresses(servers: readonly CallServer[] = []): Promise<CallServer[]> {
  const found = await Promise.all(
    servers.map(async (server) => {
      const [, kind, host = '', port = ''] = /^(\w+):(.*?)(:\d+)?$/.exec(server.urls) ?? [];
      const known = await lookup(host.replace(/^\[|\]$/g, '')).catch(() => undefined);
      const address = known?.family === 6 ? `[${known.address}]` : known?.address;
      return address ? [{ ...server, urls: `${kind}:${address}${port}` }] : [];
    }),
  );
  return found.flat();
}
