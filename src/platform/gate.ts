// The one way out for pages. The browser finds no address but our own, and has this proxy for all others: it lets a window
// through to its site alone, and while a player of another site is open in a frame, to what that needs. It can't tell who
// asks: widgets are held by their own policy and by page/frame.ts.

import { once } from 'node:events';
import { request as ask, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { connect, type Socket } from 'node:net';
import { pipeline } from 'node:stream';
import { network } from './network.ts';

/** The host and port of an origin, as the browser names them to a proxy. */
export function doorOf(origin: string): string {
  const { protocol, hostname, port } = new URL(origin);
  return `${hostname}:${port || (protocol === 'https:' ? 443 : 80)}`;
}

/** Whether a door leads to one of these hosts, or below it, by HTTPS. */
export const isAt = (door: string, hosts: readonly string[] = []): boolean =>
  hosts.some((host) => door === `${host}:443` || door.endsWith(`.${host}:443`));

/** Is this request meant for somebody else? */
export const passesGate = ({ url = '' }: IncomingMessage): boolean => url.startsWith('http://');

/** What is encrypted, or no ordinary request, passes as it is. */
export function openTunnels(server: Server, isOpen: (door: string) => boolean): void {
  server.on('connect', async ({ url: door = '' }, inside, head) => {
    inside.on('error', () => {});
    const address = `tunnel://${door}`;
    // What is thrown here would end the application.
    if (!isOpen(door) || !URL.canParse(address)) return inside.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    try {
      const outside = await reach(new URL(address));
      inside.write('HTTP/1.1 200 Connected\r\n\r\n');
      outside.write(head);
      pipeline(inside, outside, inside, () => {});
    } catch {
      inside.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    }
  });
}

async function reach(address: URL): Promise<Socket> {
  const tunnel = await network.tunnel(address);
  if (tunnel) return tunnel;
  const outside = connect(Number(address.port), address.hostname.replace(/^\[|\]$/g, ''));
  await once(outside, 'connect');
  return outside;
}

export function passOn(request: IncomingMessage, response: ServerResponse, isOpen: (door: string) => boolean): void {
  const url = URL.canParse(request.url!) ? new URL(request.url!) : undefined;
  if (!url || !isOpen(doorOf(url.origin))) {
    response.writeHead(403).end();
    return;
  }
  const { 'proxy-connection': _, ...headers } = request.headers;
  const outside = ask(url, { method: request.method!, headers }, (answer) => {
    try {
      response.writeHead(answer.statusCode!, answer.headers);
    } catch {
      // No status or header that there can be. Thrown here, it would end the application.
      outside.destroy();
      response.destroy();
      return;
    }
    pipeline(answer, response, () => {});
  });
  // The browser tells the same of a site that is not there.
  outside.on('error', () => response.destroy());
  response.on('close', () => outside.destroy());
  pipeline(request, outside, () => {});
}
