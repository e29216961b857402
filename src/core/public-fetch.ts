// Asks for public pages and files in nobody's name. Links come from messages, so whoever writes one chooses where this computer looks:
// never at itself or at what stands beside it, whatever a name resolves to, and whenever it is asked.

import { lookup } from 'node:dns/promises';
import type { IncomingMessage } from 'node:http';
import { request as httpsRequest, type RequestOptions } from 'node:https';
import { BlockList, isIP } from 'node:net';
import { network, throughTunnel } from '../platform/network.ts';
import { readWithin } from './within.ts';

export type Found = {
  /** After all redirects. */
  url: URL;
  /** In small letters, without parameters. */
  type: string;
  charset: string;
  bytes: Buffer;
};
export type Wish = {
  signal?: AbortSignal;
  /** In bytes. */
  limit?: number;
};
/** In what manner links are asked for, and what is said where that fails. */
export type Manner = {
  readonly headers: Readonly<Record<string, string>>;
  readonly longestLink: number;
  /** For one link, redirects included. */
  readonly requests: number;
  /** In milliseconds. */
  readonly longestSilence: number;
  readonly isPublic: (ip: string) => boolean;
  readonly says: { readonly [About in 'link' | 'host' | 'address' | 'redirect' | 'silence']: string };
};
/** How names are resolved and connections made. */
export type Network = {
  resolve(host: string): Promise<string[]>;
  request: typeof httpsRequest;
  tunnel?: typeof network.tunnel;
};

const internet: Network = {
  resolve: async (host) => (await lookup(host, { all: true, order: 'ipv4first' })).map(({ address }) => address),
  request: httpsRequest,
  tunnel: network.tunnel,
};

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

const previews: Manner = {
  headers: {
    'User-Agent': 'Quillfen-LinkPreview/1.0',
    Accept: 'text/html,application/json,image/*;q=0.8',
    'Accept-Encoding': 'identity',
  },
  longestLink: 2048,
  requests: 4,
  longestSilence: 6000,
  isPublic: publicAddress,
  says: {
    link: 'Public HTTPS link required.',
    host: 'Private link.',
    address: 'Private destination.',
    redirect: 'Redirect unavailable.',
    silence: 'Preview timed out.',
  },
};

/** Nearly all of these networks is for examples. */
const examples = networks('198.51.0.0/16', '203.0.0.0/16');
const notPublic = 'This link points to a private or reserved address.';
/** For files that the user wants to have. */
export const downloads: Manner = {
  headers: { 'User-Agent': 'QuillfenProjectImporter/0.83', Accept: '*/*' },
  longestLink: Infinity,
  requests: 7,
  longestSilence: 180_000,
  isPublic: (ip) => publicAddress(ip) && !(isIP(ip) === 4 && examples.check(ip)),
  says: {
    link: 'Use a public HTTPS download link.',
    host: notPublic,
    address: notPublic,
    redirect: 'The download redirect is missing.',
    silence: 'Download timed out.',
  },
};

const hostOf = ({ hostname }: URL): string => hostname.replace(/^\[|\]$|\.$/g, '');

export function publicURL(value: unknown, { longestLink, isPublic, says }: Manner = previews): URL {
  const url =
    typeof value === 'string' && value.length <= longestLink && URL.canParse(value) ? new URL(value) : undefined;
  if (url?.protocol !== 'https:' || url.username || url.password || url.port || url.href.length > longestLink)
    throw new Error(says.link);
  const host = hostOf(url);
  const isNamed = host.includes('.') && !/(^|\.)(local|internal|localhost|test|invalid)$/.test(host);
  if (isIP(host) ? !isPublic(host) : !isNamed) throw new Error(says.host);
  return url;
}

export async function readPublic(value: string, wish: Wish = {}, network: Network = internet): Promise<Found> {
  const { signal, limit = 512 * 1024 } = wish;
  const { url, answer } = await openPublic(value, previews, signal, network);
  requireStatus(answer, 200);
  const { headers } = answer;
  const bytes = await readWithin(answer, limit, 'Preview too large.');
  const [type = '', ...parameters] = (headers['content-type'] ?? '').toLowerCase().split(';');
  const charset = /charset="?([\w-]+)/.exec(parameters.join(';'))?.[1] ?? '';
  return { url, type: type.trim(), charset, bytes };
}

/**
 * A part of a public file, such as "bytes=0-99"; all of it, with the status 200, from a server that knows no parts. Whoever
 * asked reads the answer, or destroys it.
 */
export async function openPart(link: string, range: string, network: Network = internet): Promise<IncomingMessage> {
  const manner = { ...previews, headers: { ...previews.headers, Range: range } };
  const { answer } = await openPublic(link, manner, undefined, network);
  requireStatus(answer, 200, 206);
  return answer;
}

function requireStatus(answer: IncomingMessage, ...wanted: number[]): void {
  const { statusCode = 0 } = answer;
  if (wanted.includes(statusCode)) return;
  answer.destroy();
  throw new Error(isRedirect(statusCode) ? previews.says.redirect : 'Preview unavailable.');
}

const isRedirect = (status: number): boolean => [301, 302, 303, 307, 308].includes(status);

/**
 * Answers with whatever stands at a public link after its redirects, and where that is. Nothing of the answer has been
 * read: whoever asked reads it, or destroys it. Its status is a redirect's where there were too many.
 */
export async function openPublic(
  link: string,
  manner: Manner,
  signal?: AbortSignal,
  network: Network = internet,
): Promise<{ url: URL; answer: IncomingMessage }> {
  let url = publicURL(link, manner);
  for (let request = 1; ; request++) {
    const answer = await ask(url, manner, signal, network);
    const { statusCode = 0, headers } = answer;
    if (!isRedirect(statusCode) || request === manner.requests) return { url, answer };
    answer.destroy();
    const { location } = headers;
    if (!location) throw new Error(manner.says.redirect);
    url = publicURL(URL.canParse(location, url.href) && new URL(location, url).href, manner);
  }
}

async function ask(
  url: URL,
  { headers, longestSilence, isPublic, says }: Manner,
  signal: AbortSignal | undefined,
  { resolve: addressesOf, request, tunnel }: Network,
): Promise<IncomingMessage> {
  const host = hostOf(url);
  const addresses = isIP(host) ? [host] : await addressesOf(host);
  const [address] = addresses;
  if (!address || !addresses.every(isPublic)) throw new Error(says.address);
  signal?.throwIfAborted();
  const family = isIP(address);
  // A connection of its own, to the very address that was looked at: a proxy is asked for that, too, since names may lead
  // it to what stands beside it. The name still has to match its certificate.
  const line = await tunnel?.(url, address);
  const options: RequestOptions = {
    ...(line
      ? throughTunnel(line, url, longestSilence)
      : {
          agent: false,
          lookup: (_, { all }, done) => (all ? done(null, [{ address, family }]) : done(null, address, family)),
        }),
    headers,
    timeout: longestSilence,
    ...(signal && { signal }),
  };
  return new Promise((resolve, reject) => {
    let answer: IncomingMessage | undefined;
    const asked = request(url, options, (arrived) => resolve((answer = arrived)));
    // Whoever reads the answer hears of it there.
    asked.on('timeout', () => (answer ?? asked).destroy(new Error(says.silence)));
    asked.on('error', reject);
    asked.end();
  });
}
