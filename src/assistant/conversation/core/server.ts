// Serves the assistant's page, and answers it, on this computer alone. Any program here can reach the port, and any page
// of the web can try to: so each request must name this very host, come from this page, and know its secret.

import { randomBytes } from 'node:crypto';
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { spoken } from '../../../core/file-failure.ts';
import { type Fields, fields } from '../../../model/reading.ts';
import { isSecret } from '../../../service/cipher.ts';
import type { Work } from '../../bridge.ts';
import type { Native } from '../../native.ts';
import type { EventName, Events, Publish, RouteName } from '../requests.ts';
import type { Runtime, VideoStore, Workbench } from './parts.ts';
import { pictureAt } from './shown.ts';

/**
 * The server asks for the port first and for the runtime second, because the runtime is told the
 * origin, which contains the port.
 */
export type ServerOptions = {
  /** Answers the port's requests from now on. The port is one of 127.0.0.1 alone. */
  listen(answer: RequestListener): Promise<{ port: number; close(): void }>;
  /** The page's own files by their paths, "/" for its document. Nothing else is ever read. */
  page: PageFiles;
  getOwner(): Promise<string>;
  native: Native;
  videoStore?: VideoStore;
  /** The board shows it, wherever the page stands. */
  tellWork?(work: Work): void;
  createRuntime(served: { origin: string; publish: Publish }): Promise<Runtime>;
};
export type PageFiles = { read(path: string): Promise<{ type: string; bytes: Uint8Array } | undefined> };

/**
 * Goes out with every answer. Scripts and styles run only from the page's own files, not inline;
 * pictures may also be data URLs, which is how attached ones are sent.
 */
const policy = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self'",
  "img-src 'self' data:",
  "media-src 'self'",
  "connect-src 'self'",
  "frame-src 'none'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');

/**
 * In bytes as received. Pictures travel as base64, which makes them a third larger, so about 25 MB
 * of them fill a message.
 */
const largestBody = 34_000_000;
/** In milliseconds. */
const keepalive = 10_000;

type Listener = { owner: string; response: ServerResponse };

/**
 * The secret is made anew at each start: 32 random bytes, written as 64 hex digits. Requests may
 * arrive while the runtime is still being created, and they are refused until it is there.
 */
export async function startServer(options: ServerOptions): Promise<Workbench> {
  const { page, getOwner, native, videoStore } = options;
  const token = randomBytes(32).toString('hex');
  const listeners = new Set<Listener>();
  let origin = '';
  let runtime: Runtime | undefined;

  const publish: Publish = (owner, type, data) => {
    send(type, data, (listener) => listener.owner === owner);
    // These three kinds change whether work is going on or waiting. They may be published only
    // after createRuntime has resolved, since the runtime is read here.
    if (type === 'busy' || type === 'approval' || type === 'approvalDone') options.tellWork?.(runtime!.work());
  };
  const send = <Name extends EventName>(type: Name, data: Events[Name], isFor: (listener: Listener) => boolean) => {
    const hearing = [...listeners].filter(isFor);
    if (!hearing.length) return;
    // JSON escapes line breaks, so an event stays on its one data line, and the blank line after
    // it marks its end.
    const event = `data: ${JSON.stringify({ type, ...data })}\n\n`;
    for (const { response } of hearing) response.write(event);
  };

  const port = await options.listen((request, response) => {
    answer(request, response).catch((error) => {
      // Once the headers are out, no error can be sent any more, only the end. Before that each
      // failure becomes a 400, with the error's own status in the body.
      if (response.headersSent) return void response.end();
      const { code, status } = fields(error);
      json(response, { error: spoken(error), code, status }, 400);
    });
  });

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader('Cache-Control', 'no-store');
    response.setHeader('X-Content-Type-Options', 'nosniff');
    response.setHeader('Referrer-Policy', 'no-referrer');
    response.setHeader('Content-Security-Policy', policy);
    const { host, origin: from, authorization = '' } = request.headers;
    // The host has to match down to the port. A web name that resolves to this computer still
    // sends that name as its host and fails here.
    if (!runtime || `http://${host}` !== origin) return json(response, { error: 'Invalid host.' }, 403);
    // Browsers leave the origin out of some requests, such as opening the page itself, so a
    // missing one passes.
    if (from !== undefined && from !== origin) return json(response, { error: 'Invalid origin.' }, 403);
    const address = new URL(request.url ?? '/', origin);
    const { pathname: path } = address;
    const shown = authorization.replace(/^Bearer /, '');

    if (videoStore && path.startsWith('/clips/')) return videoStore.play(request, response, address, await getOwner());
    if (path.startsWith('/mcp/')) {
      // Nothing is read of a stranger's request.
      if (![...runtime.active.values()].some((run) => isSecret(shown, run.token)))
        return json(response, { error: 'Unauthorized.' }, 401);
      return json(response, await runtime.mcp(shown, path.slice(5), await bodyOf(request)));
    }
    // The page loads without the secret because it can only learn it afterwards: the secret stands
    // in the fragment of its address, which browsers do not send.
    if (path !== '/events' && !path.startsWith('/api/')) return file(response, path);

    // EventSource cannot set this header, so a page has to read the events by other means, such as
    // fetch.
    if (!isSecret(shown, token)) return json(response, { error: 'Unauthorized.' }, 401);
    const owner = await getOwner();
    leaveOthers(owner);
    if (path === '/events') return hear(response, owner);
    // The upload comes before bodyOf, which would gather it all in memory and break it off at the
    // largest body. The store reads the request itself.
    if (request.method === 'POST' && path === '/api/video-upload' && videoStore)
      return json(response, await videoStore.store(request, owner, address.searchParams.get('name') ?? undefined));
    if (request.method !== 'GET' && request.method !== 'POST')
      return json(response, { error: 'Unsupported method.' }, 405);
    // From a query each value is a text, and of a repeated name the last one counts.
    const body = request.method === 'POST' ? await bodyOf(request) : Object.fromEntries(address.searchParams);
    return json(response, await runtime.route(owner, path.slice(5) as RouteName, body));
  }

  async function file(response: ServerResponse, path: string): Promise<void> {
    const found = pictureAt(path) ?? (await page.read(path));
    if (!found) return void response.writeHead(404).end();
    response.writeHead(200, { 'Content-Type': found.type }).end(found.bytes);
  }

  function hear(response: ServerResponse, owner: string): void {
    response.writeHead(200, { 'Content-Type': 'text/event-stream', Connection: 'keep-alive' });
    // A line starting with a colon is a comment, which readers of the stream skip. The response
    // stays open, and its closing takes it out of the listeners.
    response.write(': connected\n\n');
    const listener = { owner, response };
    listeners.add(listener);
    response.on('close', () => listeners.delete(listener));
  }

  /** Whoever has signed out hears nothing of the next one. */
  function leaveOthers(owner: string | undefined): void {
    for (const listener of listeners) {
      if (listener.owner === owner) continue;
      listeners.delete(listener);
      listener.response.end();
    }
  }

  async function keepAlive(): Promise<void> {
    // This notices a change of user even while no requests come in. If the owner cannot be found
    // out, undefined matches nobody and every stream is ended.
    leaveOthers(await getOwner().catch(() => undefined));
    for (const { response } of listeners) response.write(': keepalive\n\n');
  }

  const known = `http://127.0.0.1:${port.port}`;
  try {
    runtime = await options.createRuntime({ origin: known, publish });
  } catch (error) {
    // The port is open already, and without this it would go on listening with no engine behind
    // it.
    port.close();
    throw error;
  }
  origin = known;
  const engine = runtime;
  // Unref keeps this timer from holding the process open by itself.
  const timer = setInterval(() => void keepAlive(), keepalive).unref();
  const each = (tell: (runId: string) => void) => {
    for (const { id } of engine.active.values()) tell(id);
  };

  return {
    url: `${origin}/#${token}`,
    runtime,
    progress({ stage, loaded = 0, total }) {
      // One of three loaded gives "· 33%". Without a total, or with a total of 0, only the stage
      // is told, so nothing is divided by zero.
      const message = total ? `${stage} · ${Math.round((loaded / total) * 100)}%` : stage;
      for (const { id, owner, session } of engine.active.values()) {
        native.touch(id);
        publish(owner, 'progress', { id: session.id, message });
      }
    },
    contextChanged: () => send('account', {}, () => true),
    pause: () => each(native.pause),
    resume: () => each(native.resume),
    async close() {
      clearInterval(timer);
      // The engine closes while the streams are still open, so its last events can be heard. The
      // streams end before the port does, because a Node server finishes closing only when its
      // connections have ended.
      await engine.close();
      for (const { response } of listeners) response.end();
      port.close();
    },
  };
}

/**
 * Fields that are undefined vanish in the JSON, so an error without a code has none in the answer.
 * No value at all becomes an empty object.
 */
function json(response: ServerResponse, value: unknown, status = 200): void {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(value ?? {}));
}

async function bodyOf(request: IncomingMessage): Promise<Fields> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    // The size is checked before a piece is kept, so memory never holds more than the limit plus
    // one piece.
    if (size > largestBody) {
      request.destroy();
      throw new Error('Message exceeds 32 MB.');
    }
    chunks.push(chunk);
  }
  // The pieces are joined before they are decoded, because a character of several bytes may be
  // split between two of them. Broken JSON throws here and is answered with 400.
  const text = Buffer.concat(chunks).toString();
  return fields(text ? JSON.parse(text) : {});
}
