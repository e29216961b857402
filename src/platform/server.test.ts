/*
 * Sends real HTTP, upgrade and CONNECT requests to one running loopback server and compares what
 * comes back with what its door lets through. A second small server plays the site of a window,
 * and a temporary folder holds the pages. The tests share both servers, the folder and the list
 * `heard`, and they depend on their order: the check of `heard` counts on the table of requests
 * having run before it.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, request } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { isAt } from './gate.ts';
import { listen } from './launch.ts';
import { answerPort } from './server.ts';

// Any program on this computer, and any page in the user's own browser, can reach the port.
const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
mkdirSync(join(folder, 'pages', 'board'), { recursive: true });
writeFileSync(join(folder, 'pages', 'board', 'index.html'), 'The board');
// Lies beside `pages`, the folder that is served. The path `/..%2Fsecret.txt` decodes to
// `/../secret.txt`, which `normalize` settles to `/secret.txt` within `pages`, where there is no
// such file: hence the 404.
writeFileSync(join(folder, 'secret.txt'), 'A secret');
const outside = createServer(({ url }, response) => {
  // Written straight to the socket, because `writeHead` throws for a status below 100.
  if (url === '/odd') response.socket!.end('HTTP/1.1 099 Odd\r\nContent-Length: 0\r\n\r\n');
  else response.end('Outside');
}).listen(0, '127.0.0.1');
// Port 0 lets the system choose, so the address can be read only once the server listens.
await once(outside, 'listening');
const site = `127.0.0.1:${(outside.address() as AddressInfo).port}`;
const heard: string[] = [];
const loopback = await listen();
const { port } = loopback;
const server = answerPort(loopback, join(folder, 'pages'), {
  documentReady: async () => {},
  isOpen: (door) => door === site || isAt(door, ['calls.example']),
  enter: (token, host) =>
    token === 'right' && host === 'board.localhost'
      ? { socket: () => heard.push('socket'), body: (name) => heard.push(name) }
      : undefined,
});
server.serve('pelmedia', async ({ url }) => ({ status: 200, headers: {}, body: url }));
afterAll(() => {
  server.close();
  outside.close();
  outside.closeAllConnections();
  rmSync(folder, { recursive: true });
});

type Ask = { method?: string; host: string; path: string; origin?: string; upgrade?: boolean };
/**
 * Resolves to the status and the text, as in `200 The board`, or to the status alone when there is
 * no text. The connection goes to our port whatever `host` says; that only fills the header.
 */
const ask = ({ method = 'GET', host, path, origin, upgrade }: Ask): Promise<string> =>
  new Promise((resolve, reject) => {
    const headers = {
      host,
      ...(origin && { origin }),
      ...(upgrade && {
        connection: 'Upgrade',
        upgrade: 'websocket',
        'sec-websocket-version': '13',
        'sec-websocket-key': 'dGhlIHNhbXBsZSBub25jZQ==',
      }),
    };
    const asked = request({ port, method, path, headers }, async (response) => {
      let text = '';
      for await (const chunk of response) text += chunk;
      resolve(`${response.statusCode} ${text}`.trim());
    });
    // An accepted upgrade comes as this event, a refused one as an ordinary response above. The
    // socket is ours to close from here on.
    asked.on('upgrade', (response, socket) => {
      socket.destroy();
      resolve(String(response.statusCode));
    });
    asked.on('error', reject);
    // Given to `end` in one piece, the text gets a Content-Length of 4. Without that header
    // `takeBody` would compute NaN and answer 413.
    asked.end(method === 'POST' ? 'text' : undefined);
  });

const board = 'board.localhost';
const ours = `http://${board}`;
/**
 * This request and the next are let in as they stand; the rows below change a part of them to be
 * refused.
 */
const bridge = { host: board, path: '/bridge?t=right', origin: ours, upgrade: true };
const body = { method: 'POST', host: board, path: '/bridge/body?t=right&name=a', origin: ours };
test.each<[string, Ask, string]>([
  ['a page', { host: board, path: '/board/' }, '200 The board'],
  ['a page by the number of the port', { host: `127.0.0.1:${port}`, path: '/board/' }, '403 Unavailable'],
  ['a page under a name that leads here', { host: 'stranger.example', path: '/board/' }, '403 Unavailable'],
  ['a file beside the pages', { host: board, path: '/..%2Fsecret.txt' }, '404 Not found'],
  ['media', { host: 'pelmedia.localhost', path: `/${server.secret}/asset/a` }, '200 pelmedia://asset/a'],
  ['media without the secret', { host: 'pelmedia.localhost', path: '/guess/asset/a' }, '403 Unavailable'],
  ['the bridge', bridge, '101'],
  ['the bridge with a guessed token', { ...bridge, path: '/bridge?t=guess' }, '403'],
  ['the bridge by an address that is none', { ...bridge, path: '//' }, '403'],
  ['the bridge from another page', { ...bridge, origin: 'http://stranger.example' }, '403'],
  [
    "the bridge with another window's token",
    { ...bridge, host: 'shell.localhost', origin: 'http://shell.localhost' },
    '403',
  ],
  ['a large message', body, '204'],
  ['a large message from another page', { ...body, origin: 'http://stranger.example' }, '403 Unavailable'],
  ['the site of a window', { host: site, path: `http://${site}/` }, '200 Outside'],
  ['any other address', { host: '127.0.0.1:9', path: 'http://127.0.0.1:9/' }, '403'],
])('%s', async (_, wish, answer) => {
  expect(await ask(wish)).toBe(answer);
});

test('a site that answers nonsense does not end the application', async () => {
  // The connection is cut instead of answered. The second request then shows that the server is
  // still running.
  await expect(ask({ host: site, path: `http://${site}/odd` })).rejects.toThrow('socket hang up');
  expect(await ask({ host: site, path: `http://${site}/` })).toBe('200 Outside');
});

test('what is encrypted passes to the site of a window, and to nothing else', async () => {
  // Returns the first line of the answer to CONNECT. After a 200 it also sends a request through
  // the tunnel and waits for the site's text, so a tunnel that opens but carries nothing fails by
  // running out of time.
  const tunnel = async (door: string): Promise<string> => {
    const socket = connect(port, '127.0.0.1');
    socket.write(`CONNECT ${door} HTTP/1.1\r\nHost: ${door}\r\n\r\n`);
    let text = String((await once(socket, 'data'))[0]);
    if (text.includes(' 200 ')) {
      socket.write(`GET / HTTP/1.1\r\nHost: ${door}\r\n\r\n`);
      while (!text.includes('Outside')) text += (await once(socket, 'data'))[0];
    }
    socket.destroy();
    return text.split('\r\n')[0]!;
  };
  const refused = 'HTTP/1.1 403 Forbidden';
  expect(await tunnel(site)).toBe('HTTP/1.1 200 Connected');
  // The second address ends like `calls.example`, which the door admits, but the bracket makes it
  // no valid host name.
  expect([await tunnel('127.0.0.1:9'), await tunnel('a[.calls.example:443')]).toEqual([refused, refused]);
});

test('only what was let in has been heard', () => {
  // One accepted upgrade and one accepted body, in the order of the table. The refused rows must
  // leave no trace.
  expect(heard).toEqual(['socket', 'a']);
});

test('calls that the system can not hand over do no harm', () => {
  const full = new Error('Too many open files.');
  // `emit` throws an 'error' that nobody listens for, and returns true when somebody does. The
  // second call shows that the listener stays after the first.
  expect([loopback.server.emit('error', full), loopback.server.emit('error', full)]).toEqual([true, true]);
});
