// Reads public pages in nobody's name. Links come from messages, so whoever writes one chooses where this computer looks:
// never at itself or at what stands beside it, whatever a name resolves to, and whenever it is asked.

import { lookup } from 'node:dns/promises';
import type { IncomingMessage } from 'node:http';
import { request as httpsRequest, type RequestOptions } from 'node:https';
import { BlockList, isIP } from 'node:net';

export type Found = {
  /** After all redirects. */
  url: URL;
  /** In small letters, without parameters. */
  type: string;
  charset: string;
  bytes: Buffer;
  /** Of the whole, where only a range was asked for. */
  size: number;
};
export type Wish = {
  signal?: AbortSignal;
  /** In bytes. */
  limit?: number;
  redirects?: number;
  /** A part of it, such as "bytes=0-99". */
  range?: string;
};
/** How names are resolved and connections made. */
export type Network = {
  resolve(host: string): Promise<string[]>;
  request: typeof httpsRequest;
};

const internet: Network = {
  resolve: async (host) => (await lookup(host, { all: true })).map(({ address }) => address),
  request: httpsRequest,
};

/** In milliseconds. */
const longestSilence = 6000;

const networks = (...all: readonly string[]): BlockList => {
  const list = new BlockList();
  for (const each of all) {
    const [address = '', bits] = each.split('/');
    list.addSubnet(address, Number(bits), address.includes(':') ? 'ipv6' : 'ipv4');
  }
  return list;
};
const closed = networks(
  ...['0.0.0.0/8', '10.0.0.0/8', '100.64.0.0/10', '127.0.0.0/8', '169.254.0.0/16', '172.16.0.0/12', '192.0.0.0/16'],
  ...['192.168.0.0/16', '198.18.0.0/15', '224.0.0.0/3'],
  // These stand for other addresses, or for none.
  ...['2001::/32', '2001:db8::/32', '2001:10::/28', '2001:20::/28', '2002::/16'],
);
const worldwide = networks('2000::/3');

export function publicAddress(ip: string): boolean {
  const family = isIP(ip);
  if (!family || ip.includes('%')) return false;
  return family === 4 ? !closed.check(ip) : worldwide.check(ip, 'ipv6') && !closed.check(ip, 'ipv6');
}

const hostOf = ({ hostname }: URL): string => hostname.replace(/^\[|\]$|\.$/g, '');

export function publicURL(value: unknown): URL {
  const url = typeof value === 'string' && value.length <= 2048 && URL.canParse(value) ? new URL(value) : undefined;
  if (url?.protocol !== 'https:' || url.username || url.password || url.port || url.href.length > 2048)
    throw new Error('Public HTTPS link required.');
  const host = hostOf(url);
  const isNamed = host.includes('.') && !/(^|\.)(local|internal|localhost|test|invalid)$/.test(host);
  if (isIP(host) ? !publicAddress(host) : !isNamed) throw new Error('Private link.');
  return url;
}

export async function readPublic(value: string, wish: Wish = {}, network: Network = internet): Promise<Found> {
  const { signal, limit = 512 * 1024, redirects = 3, range } = wish;
  const url = publicURL(value);
  const host = hostOf(url);
  const addresses = isIP(host) ? [host] : await network.resolve(host);
  if (!addresses.length || !addresses.every(publicAddress)) throw new Error('Private destination.');
  signal?.throwIfAborted();

  const answer = await connect(network, url, addresses[0]!, { ...(signal && { signal }), ...(range && { range }) });
  const { statusCode = 0, headers } = answer;
  if ([301, 302, 303, 307, 308].includes(statusCode)) {
    answer.destroy();
    if (!redirects || !headers.location) throw new Error('Redirect unavailable.');
    return readPublic(new URL(headers.location, url).href, { ...wish, redirects: redirects - 1 }, network);
  }
  if (statusCode !== 200 && !(range && statusCode === 206)) {
    answer.destroy();
    throw new Error('Preview unavailable.');
  }
  const bytes = await readWithin(answer, limit, 'Preview too large.');
  const [type = '', ...parameters] = (headers['content-type'] ?? '').toLowerCase().split(';');
  const charset = /charset="?([\w-]+)/.exec(parameters.join(';'))?.[1] ?? '';
  const size = Number(/\/(\d+)$/.exec(headers['content-range'] ?? '')?.[1] ?? bytes.length);
  return { url, type: type.trim(), charset, bytes, size };
}

function connect(
  { request }: Network,
  url: URL,
  address: string,
  { signal, range }: Pick<Wish, 'signal' | 'range'>,
): Promise<IncomingMessage> {
  const family = isIP(address);
  const options: RequestOptions = {
    // A connection of its own, to the very address that was looked at. The name still has to match its certificate.
    agent: false,
    lookup: (_, { all }, done) => (all ? done(null, [{ address, family }]) : done(null, address, family)),
    headers: {
      'User-Agent': 'Quillfen-LinkPreview/1.0',
      Accept: 'text/html,application/json,image/*;q=0.8',
      'Accept-Encoding': 'identity',
      ...(range && { Range: range }),
    },
    timeout: longestSilence,
    ...(signal && { signal }),
  };
  return new Promise((resolve, reject) => {
    const asked = request(url, options, resolve);
    asked.once('timeout', () => asked.destroy(new Error('Preview timed out.')));
    asked.once('error', reject);
    asked.end();
  });
}

/** The body of an answer, unless it is too large. */
export async function readWithin(body: unknown, most: number, refusal: string): Promise<Buffer> {
  const parts: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop early ends the connection.
  for await (const part of (body ?? []) as AsyncIterable<Uint8Array>) {
    size += part.length;
    if (size > most) throw new Error(refusal);
    parts.push(part);
  }
  return Buffer.concat(parts, size);
}
