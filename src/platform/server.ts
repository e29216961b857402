// The loopback server behind the addresses that pages see: the built pages, the private schemes, the bridge's
// sockets and its large bodies. Any program on this computer can reach the port. So every request must name a
// host of ours, media lie behind a secret that is new at each start, and the bridge wants a page's own token.

import { randomBytes } from 'node:crypto';
import { promises as files } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { dirname, extname, join, normalize } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import { callPages, hostOf, pageHosts, unseenHost } from './addresses.ts';
import { openTunnels, passesGate, passOn } from './gate.ts';
import type { SchemeAnswer, SchemeRequest } from './host.ts';
import type { Loopback } from './launch.ts';
import { pacing } from './pacing.ts';
import { Parcels } from './parcels.ts';
import { playerOrigins } from './players.ts';
import { trialHost } from './trials.ts';

export const pagePolicy = [
  "default-src 'none'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self'",
  "font-src 'self'",
  "worker-src 'self'",
  "connect-src 'self' http://pelmedia.localhost",
  "img-src 'self' data: blob: http://pelmedia.localhost http://vqchat.localhost",
  "media-src 'self' http://pelmedia.localhost http://vqchat.localhost",
  `frame-src http://*.localhost http://127.0.0.1:* ${playerOrigins.join(' ')}`,
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
  "require-trusted-types-for 'script'",
  'trusted-types worker',
].join('; ');

/** Where hosted calls take place: there, and below. */
export const callHost = 'realtime.cloudflare.com';

/** The page of a call may ask the service that hosts it, whose library works in threads of its own. */
const callPolicy = pagePolicy
  .replace("connect-src 'self'", `$& https://*.${callHost} wss://*.${callHost}`)
  .replace("worker-src 'self'", '$& blob:')
  .replace('trusted-types worker', '$& default');

const isOfCall = (host: string): boolean => callPages.some((name) => hostOf(name) === host);

/** Whatever a stranger's file makes of the page, it reaches nothing but that file. */
const unseenPolicy = pagePolicy
  .replaceAll('http://pelmedia.localhost', 'http://vqfile.localhost')
  .replaceAll(' http://vqchat.localhost', '')
  .replace(/frame-src [^;]+/, "frame-src 'none'");

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
};

const largestBody = 256 * 1024 * 1024;

export type BridgeDoor = {
  /** The page that a token belongs to, or nothing. */
  enter(
    token: string,
    host: string,
  ): { socket(socket: WebSocket): void; body(name: string, bytes: Uint8Array | Error): void } | undefined;
  /** Resolves when the browser may have a page's document. */
  documentReady(): Promise<void>;
  /** Whether a window's site stands at this host and port. */
  isOpen(door: string): boolean;
};

export type LoopbackServer = {
  readonly secret: string;
  /** For the pages without a window. */
  readonly parcels: Parcels;
  serve(scheme: string, handler: (request: SchemeRequest) => Promise<SchemeAnswer>): void;
  close(): void;
};

const schemeHost = /^(pelmedia|vqchat|vqfile|vqwidget)(-[\w-]+)?\.localhost$/;

export function answerPort(
  { server, answer: hear, close }: Loopback,
  folder: string,
  door: BridgeDoor,
): LoopbackServer {
  const secret = randomBytes(24).toString('base64url');
  const parcels = new Parcels();
  const schemes = new Map<string, (request: SchemeRequest) => Promise<SchemeAnswer>>();
  const pace = pacing();
  const sockets = new WebSocketServer({ noServer: true, maxPayload: largestBody, perMessageDeflate: false });

  openTunnels(server, door.isOpen);
  hear((request, response) => {
    if (passesGate(request)) return passOn(request, response, door.isOpen);
    answer(request, response).catch(() => {
      if (response.headersSent) response.destroy();
      else refuse(response, 500, 'Unavailable');
    });
  });

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const host = request.headers.host ?? '';
    const url = new URL(request.url ?? '/', `http://${host || 'none'}`);
    const scheme = schemeHost.exec(host)?.[1];
    if (scheme) return answerScheme(scheme, request, response, url);
    if (host === 'quillfen.localhost' || host === trialHost)
      return (await parcels.answer(request, response)) ? undefined : emptyPage(response);
    if (!pageHosts.includes(host)) return refuse(response, 403, 'Unavailable');
    if (url.pathname === '/bridge/body') return takeBody(request, response, url);
    if (request.method !== 'GET') return refuse(response, 405, 'Unavailable');
    return page(response, url, host === unseenHost ? unseenPolicy : isOfCall(host) ? callPolicy : pagePolicy);
  }

  /** What a document asks for first, read while the browser isn't ready for the document itself. */
  const ahead = new Map<string, Promise<Buffer | undefined>>();

  function read(file: string): Promise<Buffer | undefined> {
    const content = ahead.get(file) ?? files.readFile(file).catch(() => undefined);
    ahead.delete(file);
    return content;
  }

  function readAhead(document: string, file: string): void {
    for (const [, name] of document.matchAll(/<(?:link|script)\b[^>]* (?:href|src)="([\w./-]+)"/g)) {
      const path = join(dirname(file), name!);
      ahead.set(path, read(path));
    }
  }

  async function page(response: ServerResponse, url: URL, policy: string): Promise<void> {
    const path = url.pathname.endsWith('/') ? `${url.pathname}index.html` : url.pathname;
    // `normalize` settles every "..", so nothing outside the folder can be named.
    const file = join(folder, normalize(`/${decodeURIComponent(path)}`));
    const content = await read(file);
    if (path.endsWith('.html')) {
      readAhead(String(content), file);
      await door.documentReady();
    }
    if (!content) return refuse(response, 404, 'Not found');
    response.writeHead(200, {
      'Content-Type': types[extname(file)] ?? 'application/octet-stream',
      'Content-Length': content.length,
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
      ...(path.endsWith('.html') && { 'Content-Security-Policy': policy }),
    });
    response.end(content);
  }

  async function answerScheme(
    scheme: string,
    request: IncomingMessage,
    response: ServerResponse,
    url: URL,
  ): Promise<void> {
    const handler = schemes.get(scheme);
    const [, key, ...path] = url.pathname.split('/');
    // These pages can read their own addresses. Those have a secret number already, and must not tell the one of the media.
    if (!handler || (key !== secret && scheme !== 'vqwidget' && scheme !== 'vqfile'))
      return refuse(response, 403, 'Unavailable');
    const method = request.method ?? 'GET';
    const range = request.headers.range && pace(url.pathname, request.headers.range);
    const reply = await handler({ method, url: `${scheme}://${path.join('/')}${url.search}`, ...(range && { range }) });
    response.writeHead(reply.status, reply.headers);
    if (reply.body === undefined || method === 'HEAD') response.end();
    else if (typeof reply.body === 'string' || reply.body instanceof Uint8Array) response.end(reply.body);
    // The player ends most answers early, by asking for another range.
    else await pipeline(Readable.from(reply.body, { objectMode: false }), response).catch(() => {});
  }

  async function takeBody(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    const host = request.headers.host ?? '';
    const length = Number(request.headers['content-length']);
    const page = door.enter(url.searchParams.get('t') ?? '', host);
    if (!page || request.method !== 'POST' || request.headers.origin !== `http://${host}`)
      return refuse(response, 403, 'Unavailable');
    const name = url.searchParams.get('name') ?? '';
    if (!(length <= largestBody)) {
      page.body(name, new Error('This board is too large to send.'));
      return refuse(response, 413, 'Too large');
    }
    const bytes = new Uint8Array(length);
    let at = 0;
    try {
      for await (const chunk of request) {
        bytes.set(chunk, at);
        at += chunk.length;
      }
      page.body(name, bytes);
    } catch {
      page.body(name, new Error('The page closed before everything was sent.'));
    }
    response.writeHead(204).end();
  }

  server.on('upgrade', (request, stream, head) => {
    const host = request.headers.host ?? '';
    const address = `http://${host}${request.url}`;
    // What is thrown here would end the application, and any page of any browser may ask.
    const url = URL.canParse(address) ? new URL(address) : undefined;
    const page = url?.pathname === '/bridge' ? door.enter(url.searchParams.get('t') ?? '', host) : undefined;
    if (!page || request.headers.origin !== `http://${host}`) {
      stream.on('error', () => {});
      stream.end('HTTP/1.1 403 Forbidden\r\n\r\n');
      return;
    }
    sockets.handleUpgrade(request, stream, head, (socket) => page.socket(socket));
  });

  return {
    secret,
    parcels,
    serve: (scheme, handler) => schemes.set(scheme, handler),
    close,
  };
}

function refuse(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { 'Content-Type': 'text/plain', 'Cache-Control': 'no-store' });
  response.end(text);
}

/** In a process of its own: the core opens windows from one even while the board is busy, and tries pictures in others. */
function emptyPage(response: ServerResponse): void {
  response.writeHead(200, {
    'Content-Type': 'text/html',
    'Content-Security-Policy': `default-src 'none'; connect-src 'self'; img-src data:; frame-ancestors ${pageHosts.map((host) => `http://${host}`).join(' ')}`,
  });
  response.end('<!doctype html><title>empty</title>');
}
