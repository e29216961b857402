import { createServer, request as httpRequest, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Publish } from '../requests.ts';
import type { ActiveRun, Runtime, Workbench } from './parts.ts';
import { startServer } from './server.ts';

let workbench: Workbench;
let owner = 'mara';
/**
 * Caught when the server creates its runtime, so that a test can send events just as the engine
 * would.
 */
let publish: Publish;
const heard: unknown[] = [];
const touched: string[] = [];

beforeEach(async () => {
  owner = 'mara';
  // The arrays are constants shared with the closures below, so they are emptied in place.
  heard.length = touched.length = 0;
  const run = { id: 'r1', owner: 'mara', session: { id: 's1' }, token: 'of the run' } as ActiveRun;
  const runtime: Runtime = {
    active: new Map([['s1', run]]),
    isBusy: () => true,
    work: () => ({ busy: true, waits: false }),
    async route(owner, name, body) {
      heard.push([owner, name, body]);
      // The status 409 is there on purpose: the server puts it into the body and answers with 400
      // all the same, which the refusal case below expects.
      if (name === 'stop') throw Object.assign(new Error('Not now.'), { status: 409, code: 'BUSY' });
      return { name };
    },
    mcp: async (token) => ({ token }),
    close: async () => {},
  };
  workbench = await startServer({
    listen: async (answer) => {
      const server = createServer(answer);
      // Port 0 lets the system choose a free one. The promise resolves only once the server
      // listens, as its address has no port before that.
      await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
      const close = () => new Promise<void>((done) => void server.close(() => done()));
      return { port: (server.address() as AddressInfo).port, close };
    },
    page: { read: async (path) => (path === '/' ? { type: 'text/html', bytes: Buffer.from('page') } : undefined) },
    getOwner: async () => owner,
    native: Object.assign(async () => ({ ok: true }), {
      touch: (id: string) => touched.push(id),
      pause() {},
      resume() {},
    }) as never,
    createRuntime: async (given) => {
      publish = given.publish;
      return runtime;
    },
  });
});
afterEach(() => workbench.close());

type Sent = { method?: string; headers?: Record<string, string>; body?: string | Buffer };
async function ask(path: string, { method = 'GET', headers = {}, body }: Sent = {}) {
  // The secret is the part of the address after "#", which is never sent by itself. It is put into
  // a header here, and headers given by a test win over it.
  const { origin, hash } = new URL(workbench.url);
  const all = { Authorization: `Bearer ${hash.slice(1)}`, ...headers };
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    httpRequest(origin + path, { method, headers: all }, resolve)
      .on('error', reject)
      .end(body);
  });
  return response;
}
const read = async (response: IncomingMessage) => Buffer.concat(await response.toArray()).toString();

test.each([
  ['another name of this computer', '/api/state', { headers: { Host: 'localhost:1' } }, 403, 'Invalid host.'],
  ['a page of the web', '/api/state', { headers: { Origin: 'https://example.com' } }, 403, 'Invalid origin.'],
  ['a wrong secret', '/api/state', { headers: { Authorization: `Bearer ${'0'.repeat(64)}` } }, 401, 'Unauthorized.'],
  ['no secret', '/events', { headers: { Authorization: '' } }, 401, 'Unauthorized.'],
  ['another method', '/api/state', { method: 'PUT' }, 405, 'Unsupported method.'],
  ['a refusal of the engine', '/api/stop', { method: 'POST' }, 400, 'Not now.'],
  ['no JSON', '/api/send', { method: 'POST', body: '{' }, 400, 'JSON'],
  ['a path out of its folder', '/../../etc/passwd', {}, 404, ''],
])('refuses %s', async (_, path, sent: Sent, status, text) => {
  const response = await ask(path, sent);
  expect([response.statusCode, await read(response)]).toEqual([status, expect.stringContaining(text)]);
  // The policy is set before any check, so refusals and missing files carry it as well.
  expect(response.headers['content-security-policy']).toContain("default-src 'self'");
});

test('passes on what its page asks, and serves the page to anybody, without the secret', async () => {
  expect(await read(await ask('/', { headers: { Authorization: '' } }))).toBe('page');
  await ask('/api/connection?a=1');
  await ask('/api/new', { method: 'POST' });
  // A query becomes the body of a GET, with its values as texts, and a POST without a body arrives
  // as an empty object.
  expect(heard).toEqual([
    ['mara', 'connection', { a: '1' }],
    ['mara', 'new', {}],
  ]);
  const called = async (token: string) =>
    read(await ask('/mcp/call', { headers: { Authorization: `Bearer ${token}` } }));
  // The run's own token opens the tool paths, where the page's secret plays no part.
  expect(await called('of the run')).toContain('of the run');
  expect(await called('made up')).toContain('Unauthorized');
});

test('breaks off a message that is too long', async () => {
  // One byte more than the server takes. It breaks the connection instead of answering, so the
  // client sees an error, and the route is never called.
  const body = Buffer.alloc(34_000_001, ' ');
  await expect(ask('/api/send', { method: 'POST', body })).rejects.toThrow();
  expect(heard).toEqual([]);
});

test('tells each user alone what happens', async () => {
  const response = await ask('/events');
  let text = '';
  response.on('data', (data) => (text += data));
  publish('ilse', 'busy', { id: 's9', busy: true });
  publish('mara', 'busy', { id: 's1', busy: true });
  workbench.progress({ stage: 'Uploading Stair.mp4', loaded: 1, total: 3 });
  // All events come through one stream in order, so once the last has arrived, the earlier ones
  // must have as well.
  await vi.waitFor(() => expect(text).toContain('Uploading'));
  // The event for ilse is missing because the stream belongs to mara. One of three loaded gives
  // 33%, and the last, empty piece comes from the blank line that ends each event.
  expect(text.split('\n\n')).toEqual([
    ': connected',
    'data: {"type":"busy","id":"s1","busy":true}',
    'data: {"type":"progress","id":"s1","message":"Uploading Stair.mp4 · 33%"}',
    '',
  ]);
  expect(touched).toEqual(['r1']);
});
