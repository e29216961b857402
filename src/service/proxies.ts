// The way out of a network that reaches the internet through a proxy alone. Node.js 20 looks for none by itself.

import { once } from 'node:events';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { BlockList, isIP, type Socket } from 'node:net';
import { connect as connectSafely } from 'node:tls';
import { decoded } from '../model/decoded.ts';

export type Proxies = {
  /** By the protocol of what is asked for. */
  readonly http?: URL | undefined;
  readonly https?: URL | undefined;
  /**
   * What is reached without: names and addresses, also with asterisks or a port; networks such as "10.0.0.0/8"; and
   * "<local>", which is every name without a dot.
   */
  readonly except: readonly string[];
};

/** As people write it, such as "proxy.example.com:8080". One that doesn't speak HTTP counts as none. */
export function readProxy(text = ''): URL | undefined {
  const address = /^\w+:\/\//.test(text) ? text : `http://${text}`;
  const proxy = URL.canParse(address) ? new URL(address) : undefined;
  return proxy && /^https?:$/.test(proxy.protocol) ? proxy : undefined;
}

export function proxiesIn(env: NodeJS.ProcessEnv): Proxies {
  const read = (name: string): string | undefined => (env[name] || env[name.toUpperCase()])?.trim();
  const all = read('all_proxy');
  const names = (read('no_proxy') ?? '').split(/[\s,]+/).filter(Boolean);
  return {
    http: readProxy(read('http_proxy') || all),
    https: readProxy(read('https_proxy') || all),
    // Here, and only here, a name also means all below it.
    except: names.map((name) => name.replace(/^\*?\./, '')).flatMap((name) => [name, `*.${name}`]),
  };
}

const hostOf = ({ hostname }: URL): string => hostname.replace(/^\[|\]$|\.$/g, '').toLowerCase();
const isPlain = ({ protocol }: URL): boolean => protocol === 'http:' || protocol === 'ws:';
const portOf = (url: URL): number => Number(url.port) || (isPlain(url) ? 80 : 443);

const isHere = (host: string): boolean => /^(localhost|.+\.localhost|127(\.\d+){3}|0\.0\.0\.0|::1?)$/.test(host);

export function proxyFor(url: URL, proxies: Proxies): URL | undefined {
  const host = hostOf(url);
  const proxy = isPlain(url) ? proxies.http : proxies.https;
  return proxies.except.some((each) => matches(each, host, portOf(url))) ? undefined : proxy;
}

function matches(exception: string, host: string, port: number): boolean {
  if (exception === '<local>') return !/[.:]/.test(host);
  const [, network = '', bits] = /^([\da-f.:]+)\/(\d+)$/i.exec(exception) ?? [];
  if (bits) return isWithin(host, network, Number(bits));
  const [, name = exception, only] = isIP(exception) ? [] : /^\[?(.*?)\]?(?::(\d+))?$/.exec(exception)!;
  const pattern = name
    .toLowerCase()
    .replace(/[^\w*]/g, '\\$&')
    .replaceAll('*', '.*');
  return (!only || Number(only) === port) && new RegExp(`^${pattern}$`).test(host);
}

function isWithin(host: string, network: string, bits: number): boolean {
  const family = isIP(host) === 6 ? 'ipv6' : 'ipv4';
  // macOS writes "169.254/16".
  const whole = network.includes(':') ? network : [...network.split('.'), '0', '0', '0'].slice(0, 4).join('.');
  if (!isIP(host) || isIP(host) !== isIP(whole) || bits > (family === 'ipv6' ? 128 : 32)) return false;
  const list = new BlockList();
  list.addSubnet(whole, bits, family);
  return list.check(host, family);
}

/** What the proxy wants to know of its user. */
export function credentialsOf(proxy: URL): { username: string; password: string } | undefined {
  return proxy.username || proxy.password
    ? { username: decoded(proxy.username), password: decoded(proxy.password) }
    : undefined;
}

function signIn(proxy: URL): string | undefined {
  const { username, password } = credentialsOf(proxy) ?? {};
  return username === undefined ? undefined : `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`;
}

export type WayOut = {
  /** The one that leads to an address, if there is any. */
  proxy(url: URL): Promise<URL | undefined>;
  readonly fetch: typeof fetch;
  /** Whatever is asked next takes a new connection: those that are open may lead nowhere. */
  renew(): Promise<void>;
  /**
   * A connection through the proxy that leads to an address; nothing where none is needed. The proxy is asked for `ip`, if
   * there is one, and finds no name by itself.
   */
  tunnel(url: URL, ip?: string): Promise<Socket | undefined>;
};

/**
 * `look` answers which proxy leads to another computer, before each request. `lost` hears of those that got no answer:
 * another way may lead there by now.
 */
export function wayOut(look: (url: URL) => Promise<URL | undefined>, lost = () => {}): WayOut {
  const ask = globalThis.fetch;
  const agents = new Map<string, Promise<object>>();
  // No proxy leads to this computer: it would end at itself.
  const find = async (url: URL) => (isHere(hostOf(url)) ? undefined : look(url));
  const watched = <Answer>(answer: Promise<Answer>): Promise<Answer> => {
    answer.catch(lost);
    return answer;
  };

  return {
    proxy: find,
    async fetch(input, init) {
      const proxy = await find(new URL(input instanceof Request ? input.url : input));
      if (!proxy) return watched(ask(input, init));
      const agent = agents.get(proxy.href) ?? agentOf(proxy);
      agents.set(proxy.href, agent);
      return watched(ask(input, { ...init, dispatcher: await agent } as RequestInit));
    },
    async renew() {
      agents.clear();
      const { default: undici } = await import('undici');
      const last = undici.getGlobalDispatcher();
      undici.setGlobalDispatcher(new undici.Agent());
      last.close().catch(() => {});
    },
    async tunnel(url, ip) {
      const proxy = await find(url);
      return proxy && watched(openTunnel(proxy, url, ip));
    },
  };
}

async function agentOf(proxy: URL): Promise<object> {
  const { default: undici } = await import('undici');
  const token = signIn(proxy);
  // Many proxies open tunnels for encrypted connections alone, and pass on all others by themselves.
  return new undici.ProxyAgent({ uri: proxy.origin, ...(token && { token }), proxyTunnel: false });
}

/** In milliseconds, until a proxy has opened a way. */
const patience = 30_000;

async function openTunnel(proxy: URL, url: URL, ip?: string): Promise<Socket> {
  const host = hostOf(url);
  const goal = ip ?? host;
  const door = `${isIP(goal) === 6 ? `[${goal}]` : goal}:${portOf(url)}`;
  const token = signIn(proxy);
  const request = (proxy.protocol === 'https:' ? https : http).request({
    ...{ host: hostOf(proxy), port: portOf(proxy), servername: nameOf(hostOf(proxy)) },
    ...{ method: 'CONNECT', path: door, agent: false, timeout: patience },
    headers: { Host: door, ...(token && { 'Proxy-Authorization': token }) },
  });
  request.on('timeout', () => request.destroy(new Error('The proxy doesn’t answer.')));
  request.end();
  const [answer, socket, head] = (await once(request, 'connect')) as [IncomingMessage, Socket, Buffer];
  socket.setTimeout(0);
  if (answer.statusCode !== 200) {
    socket.destroy();
    throw new Error(`The proxy has answered ${answer.statusCode}.`);
  }
  socket.unshift(head);
  return socket;
}

/**
 * For a request through such a connection. That is encrypted, where the address asks for it, only once the request has
 * begun: Node.js gives up one on which anything has arrived before.
 */
export const throughTunnel = (socket: Socket, url: URL, longestSilence: number) => ({
  createConnection(): Socket {
    const host = hostOf(url);
    const isSafe = /^(https|wss):$/.test(url.protocol);
    const line = isSafe ? connectSafely({ socket: openSoon(socket), host, servername: nameOf(host) }) : socket;
    return line.setTimeout(longestSilence);
  },
});

/** Whoever gets the connection waits for it as for a new one, until this turn is over. */
function openSoon(socket: Socket): Socket {
  setImmediate(() => {
    Object.assign(socket, { connecting: false });
    if (!socket.destroyed) socket.emit('connect');
  });
  return Object.assign(socket, { connecting: true });
}

/** What a certificate is asked for; an address has no name. */
const nameOf = (host: string): string => (isIP(host) ? '' : host);
