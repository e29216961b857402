// What pages reach outside: in a window that shows an online service beside our own, in frames, and where nobody sees them.

import { once } from 'node:events';
import { cpSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { request as connectTo, createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { deflateSync } from 'node:zlib';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { pdfInspector } from '../src/assistant/core/imports/pdf.ts';
import { request } from '../src/bridge/bridge.ts';
import { unseenReader } from '../src/media/core/unseen-reader.ts';
import { type Chromium, hostOn } from '../src/platform/chromium.ts';
import type { HostWindow, WindowOptions } from '../src/platform/host.ts';
import { launch } from '../src/platform/launch.ts';
import { mayShowPlayer } from '../src/platform/players.ts';
import { watchFirst } from '../src/platform/surfaces.ts';
import { builtApp } from './build.ts';
import { startDesktop } from './desktop.ts';
import { freePort } from './programs.ts';

/**
 * Runs the real host against a small HTTP server on the loopback address and checks from both ends
 * what its pages can reach: the server notes the requests that arrive, and the windows tell what
 * their pages saw. The server, its port and the profile folder are shared, while each test
 * launches its own host through one helper and quits it again. The note is emptied before each
 * test, so that an empty or exact list means something. The later tests put a frame, a player, an
 * unseen page or a PDF in place of the service.
 */
const seen: string[] = [];
const service = createServer((asked: IncomingMessage, response) => {
  const { url = '/', headers, method } = asked;
  // An entry is "GET /account", with the cookies behind it only if some were sent: a plain "GET
  // /cleared" therefore also proves that no cookie came along.
  seen.push(`${method} ${url}${headers.cookie ? ` ${headers.cookie}` : ''}`);
  // One redirect stays on the origin and the other leaves it, so that the window has to judge the
  // target as well as the link.
  if (url === '/old') return response.writeHead(302, { Location: '/new' }).end();
  if (url === '/away') return response.writeHead(302, { Location: 'https://elsewhere.example/pay?x=1' }).end();
  // This policy allows inline scripts and nothing else, no styles either. The colours that the
  // tests read must therefore come from the host, in spite of the policy.
  response.writeHead(200, {
    'Content-Type': 'text/html',
    'Content-Security-Policy': "default-src 'none'; script-src 'unsafe-inline'",
  });
  // The script runs while the page is still being parsed: the colour it keeps shows whether the
  // style was there that early. The counter comes back as text, since localStorage holds strings.
  response.end(`<!doctype html><title>${url}</title><h1>Boards</h1><a id="go" href="/boards/1">1</a>
    <a id="new" href="/other" target="_blank">2</a><a id="pay" href="/away">3</a><a id="old" href="/old">4</a>
    <script>
      localStorage.visits = Number(localStorage.visits ?? 0) + 1;
      window.first = getComputedStyle(document.querySelector('h1')).color;
    </script>`);
});
/**
 * Storage belongs to an origin, and the port is part of it. It has to stay the same for the whole
 * run, also when the server is closed and listens again.
 */
const port = await freePort();
const origin = `http://127.0.0.1:${port}`;
beforeEach(async () => {
  seen.length = 0;
  // The test of the unreachable service closes the server; whatever runs after it finds it
  // listening again.
  if (!service.listening) await once(service.listen(port, '127.0.0.1'), 'listening');
});
const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
afterAll(() => {
  service.close();
  // A browser that has just quit may still hold files for a moment, so a busy folder is tried
  // again.
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * The one question that pages can ask. The host answers with what the asking window shows, so the
 * answer also tells which page the bridge belongs to.
 */
const members = { where: request<[], string>('where') };
const common = { title: 'Quillfen', size: { w: 800, h: 600 }, background: '#fff', frame: false };
const first: WindowOptions = {
  ...{ ...common, page: 'board' },
  mayShow: (frame) => frame.address.startsWith('http://127.0.0.1:') || mayShowPlayer(frame),
};
/**
 * One window with two bridges: "welcome" for our own page and "desk" for the script that goes
 * along with the service. That script leaves its answer in the title, the one place where a test
 * can see it from the page.
 */
const home: WindowOptions = {
  ...common,
  page: 'home',
  size: { w: 700, h: 500 },
  least: { w: 640, h: 480 },
  bridge: { name: 'welcome', members },
  site: {
    ...{ origin, partition: 'service', bridge: { name: 'desk', members } },
    script: "addEventListener('load', async () => (document.title = 'desk ' + (await desk.where())))",
  },
};

/**
 * Opens the first window and waits for it. The theme is set before that, with a different colour
 * for our pages (1) and for the service (2), so that a mix-up would show.
 */
async function start(headless: boolean, profile = folder) {
  const launched = await watchFirst(await launch({ profile, first, headless, rehearsal: false }));
  const answer = ({ window }: { window: HostWindow }) => window.shown();
  const host: Chromium = hostOn(launched, { app: await builtApp(), first, answer });
  await host.setTheme('h1 { color: rgb(1, 1, 1) }', {}, 'h1 { color: rgb(2, 2, 2) }');
  const board = await host.open(first);
  await board.loaded;
  // This is the port of the launched application's own loopback server, not the one of the test
  // service above.
  return { host, board, port: launched.loopback.port };
}
/**
 * Clicks inside the page, so that the page itself starts the navigation, unlike a call of load.
 */
const follow = (window: HostWindow, id: string) => window.evaluate(`document.getElementById('${id}').click()`);

// The window is a real one here, which needs a display of its own.
test.runIf(process.platform === 'linux')('what the service has stored is there again at the next start', async () => {
  const { display } = await startDesktop();
  process.env['DISPLAY'] = display;
  const visits: unknown[] = [];
  // Both folders begin empty, and the second is filled from the first after that host has quit. A
  // count of 2 can thus come only from what was stored on disk.
  const profiles = ['first-', 'second-'].map((name) => mkdtempSync(join(folder, name)));
  for (const [time, profile] of profiles.entries()) {
    // This process still holds the first one.
    if (time) cpSync(profiles[0]!, profile, { recursive: true, filter: (path) => !/Singleton|lock/i.test(path) });
    const { host } = await start(false, profile);
    const window = await host.open(home);
    await window.loaded;
    await expect.poll(() => window.bounds()).toMatchObject({ w: 700, h: 500 });
    // As the frame of the system may do, which knows of no least size.
    await window.setBounds({ ...(await window.bounds()), w: 300 });
    // The width of 300 is raised to the least, 640; the height of 500 is above 480 and stays.
    await expect.poll(() => window.bounds()).toMatchObject({ w: 640, h: 500 });
    await window.load(`${origin}/account`);
    // Our script sets this title after the load event, when the page has already counted the
    // visit.
    await expect.poll(() => window.evaluate('document.title')).toContain('desk');
    visits.push(await window.evaluate('localStorage.visits'));
    await host.quit();
  }
  expect(visits).toEqual(['1', '2']);
});

test('a window shows a service and our own pages, and only these have a bridge', async () => {
  const { host, board } = await start(true);
  try {
    const window = await host.open(home);
    await window.loaded;
    expect([window.shown(), await window.evaluate('welcome.where()')]).toEqual(['home', 'home']);
    const went: string[] = [];
    const asked: string[] = [];
    window.on('navigated', () => went.push(window.shown().replace(origin, '')));
    // Refuses one address and agrees to the rest, elsewhere.example included. That the window
    // still stays on the service is therefore not owed to this answer.
    window.mayGo = (address) => {
      asked.push(address.replace(origin, ''));
      return !address.endsWith('/boards/1');
    };

    // Browsers take a name with the prefix __Host- only if the cookie is secure and its path is
    // "/".
    const cookie = { name: '__Host-session', value: 'x', expires: 60, path: '/', secure: true, httpOnly: true };
    await window.setCookie({ ...cookie, sameSite: 'Lax' });
    await window.load(`${origin}/account`);
    expect(seen).toContain('GET /account __Host-session=x');
    // The title is polled because the answer crosses the bridge only after the page has loaded.
    await expect.poll(() => window.evaluate('document.title')).toBe(`desk ${origin}/account`);
    // The page's own scripts know nothing of ours, and its first paint has the style.
    expect(await window.evaluate('[typeof welcome, typeof desk, window.first]')).toEqual([
      'undefined',
      'undefined',
      'rgb(2, 2, 2)',
    ]);
    // The page is not loaded again: a new theme has to reach a document that is already open.
    await host.setTheme('', {}, 'h1 { color: rgb(3, 3, 3) }');
    await expect
      .poll(() => window.evaluate("getComputedStyle(document.querySelector('h1')).color"))
      .toBe('rgb(3, 3, 3)');

    // The first two clicks must lead to no request, which can't be waited for. The question about
    // the third one's target marks the moment to look.
    await follow(window, 'go');
    await follow(window, 'new');
    await follow(window, 'pay');
    await expect.poll(() => asked).toContain('https://elsewhere.example/pay?x=1');
    expect(window.shown()).toBe(`${origin}/account`);
    await follow(window, 'old');
    await expect.poll(() => window.shown()).toBe(`${origin}/new`);
    // Changes the address without a request: it is reported as navigated, but nobody is asked for
    // permission.
    await window.evaluate("history.pushState(null, '', '/new?view=list')");
    await expect.poll(() => went).toEqual(['/account', '/new', '/new?view=list']);
    // A redirect asks twice, for the link and for its target. The link to a new window is missing
    // here, as it is in the server's note.
    expect(asked).toEqual(['/account', '/boards/1', '/away', 'https://elsewhere.example/pay?x=1', '/old', '/new']);
    expect(seen.filter((each) => each.includes('/other') || each.includes('/boards/1'))).toEqual([]);

    await window.load('home');
    expect([window.shown(), await window.evaluate('welcome.where()')]).toEqual(['home', 'home']);
    await window.clearStorage();
    await window.load(`${origin}/cleared`);
    expect(seen).toContain('GET /cleared');
    // Account and new had brought the counter to 2; after clearing, it begins at 1 again.
    await expect.poll(() => window.evaluate('localStorage.visits')).toBe('1');

    // No other window gets out.
    const reach = `fetch('${origin}/stolen', { mode: 'no-cors' }).then(() => 'reached', () => 'refused')`;
    // In this mode a fetch succeeds as soon as any server answers, even if the page may not read
    // it. A refusal thus means that the request failed altogether.
    expect(await board.evaluate(reach)).toBe('refused');

    service.close();
    // Closing only stops new connections; one that is kept alive could still serve the next click.
    service.closeAllConnections();
    // Listens before the click, or the event could pass unnoticed.
    const unreachable = new Promise<void>((resolve) => window.on('unreachable', resolve));
    await follow(window, 'old');
    await unreachable;
    await expect(window.load(origin)).rejects.toThrow(/^127\.0\.0\.1:\d+ could not be reached\.$/);
  } finally {
    await host.quit();
  }
});

test('two windows of ours connect to each other directly', async () => {
  const { host, board } = await start(true, join(folder, 'call'));
  try {
    const other = await host.open({ ...common, page: 'dialog' });
    await other.loaded;
    // Each describes itself once it knows all of its addresses. What one says before the end of the other is open can be
    // lost: so both speak, and answer the first word that they hear.
    const connect = (window: HostWindow, offer?: unknown) =>
      window.evaluate(`(async () => {
        globalThis.peer = new RTCPeerConnection();
        const channel = peer.createDataChannel('call', { negotiated: true, id: 0 });
        channel.onopen = () => channel.send('Hello');
        globalThis.heard = new Promise((resolve) => (channel.onmessage = ({ data }) => resolve(data)));
        heard.then(() => channel.send('Hello'));
        const ready = new Promise((resolve) => {
          peer.onicegatheringstatechange = () => peer.iceGatheringState === 'complete' && resolve();
        });
        if (${offer}) await peer.setRemoteDescription(${offer});
        await peer.setLocalDescription();
        await ready;
        return JSON.stringify(peer.localDescription);
      })()`);
    // The test carries the descriptions between the windows. The JSON text goes into the script as
    // an object literal; without an offer the condition reads "undefined" and is skipped, and the
    // same call then describes an offer instead of an answer.
    const answer = await connect(other, await connect(board));
    await board.evaluate(`peer.setRemoteDescription(${answer})`);
    // A promise settles once, so a second greeting changes nothing.
    expect(await Promise.all([board, other].map((window) => window.evaluate('heard')))).toEqual(['Hello', 'Hello']);
  } finally {
    await host.quit();
  }
});

test('frames find the one port that a part of the application serves, and no other', async () => {
  const { host, board } = await start(true, mkdtempSync(join(folder, 'door-')));
  const door = host.openDoor(({ url }, response) => {
    // The response is never ended: an EventSource would otherwise connect again and repeat the
    // message.
    if (url === '/events')
      return void response.writeHead(200, { 'Content-Type': 'text/event-stream' }).write('data: 7\n\n');
    // The frame first hears from its own port and then tries the test service, so one message
    // reports both results.
    const script = `new EventSource('/events').onmessage = async ({ data }) => {
      const isFound = await fetch('http://127.0.0.1:${port}/', { mode: 'no-cors' }).then(() => true, () => false);
      parent.postMessage({ data, isFound }, '*');
    }`;
    response.writeHead(200, { 'Content-Type': 'text/html' }).end(`<!doctype html><script>${script}</script>`);
  });
  // Listens before the frame is added, and takes only a message from this very frame.
  const show = (address: string) =>
    board.evaluate(`new Promise((resolve) => {
      const frame = document.createElement('iframe');
      frame.src = ${JSON.stringify(address)};
      addEventListener('message', ({ source, data }) => source === frame.contentWindow && resolve(data));
      document.body.append(frame);
    })`);
  // One door at a time: the second is refused while the first is open.
  expect(() => host.openDoor(() => {})).toThrow('Somebody else');
  expect(await show(`http://127.0.0.1:${door.port}/`)).toEqual({ data: '7', isFound: false });
  // The frame's word is not enough; the service must not have been asked at all.
  expect(seen).toEqual([]);
  door.close();
  // The port still answers after closing, but serves nothing any more.
  expect((await fetch(`http://127.0.0.1:${door.port}/`)).status).toBe(503);
  await host.quit();
});

test('what a player needs is let through while the player is there, and nothing else', async () => {
  // Nothing leaves this computer, and the player's page is on its way for as long as the frame is there.
  const proxy = createServer().on('connect', ({ url }: IncomingMessage, socket: Socket) => {
    // The player's host gets no answer at all, which keeps its frame loading; any other host fails
    // at once.
    if (!url!.startsWith('www.youtube-nocookie.com')) socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  process.env['https_proxy'] = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const { host, board, port } = await start(true, mkdtempSync(join(folder, 'player-')));
  // Asks the application's own proxy for a tunnel. Only 403 counts as closed: a 502 from further
  // on means that the request was let through.
  const knock = async (path: string) => {
    const asked = connectTo({ port, method: 'CONNECT', path }).end();
    const [{ statusCode }, socket] = await once(asked, 'connect');
    socket.destroy();
    return statusCode === 403 ? 'closed' : 'open';
  };
  // The right host and port, the right host on another port, and a name that merely contains the
  // right one.
  const doors = () => Promise.all(['i.ytimg.com:443', 'i.ytimg.com:80', 'ytimg.com.example:443'].map(knock));
  const closed = ['closed', 'closed', 'closed'];
  expect(await doors()).toEqual(closed);
  const show = (address: string) =>
    board.evaluate(`document.body.append(Object.assign(document.createElement('iframe'), { src: '${address}' }))`);
  // Neither a page that is no player nor a player's address with a user name in it may open
  // anything.
  await show('https://www.youtube-nocookie.com/account');
  await show('https://mara@www.youtube-nocookie.com/embed/abcdefghijk');
  expect(await doors()).toEqual(closed);
  await show('https://www.youtube-nocookie.com/embed/abcdefghijk?autoplay=0');
  await expect.poll(doors).toEqual(['open', 'closed', 'closed']);
  await board.evaluate("document.querySelectorAll('iframe').forEach((frame) => frame.remove())");
  // The permission ends with the frame, not with the window.
  await expect.poll(doors).toEqual(closed);
  await host.quit();
  proxy.close();
  delete process.env['https_proxy'];
});

test('a page that nobody sees reads one file, its pictures too, and nothing else', async () => {
  const { host } = await start(true, mkdtempSync(join(folder, 'unseen-')));
  const film = resolve('tests/media/red-then-blue.mp4');
  // Any origin may read this answer, so a failure below can't be blamed on a missing header.
  host.serve('pelmedia', async () => ({ status: 200, headers: { 'Access-Control-Allow-Origin': '*' }, body: 'board' }));
  const read = unseenReader(host);
  const reading = { page: 'loading', longest: 20_000, late: 'Too late.', missing: 'No reader.' };
  // Without crossOrigin the drawn picture would taint the canvas, and toDataURL would throw. The
  // first 23 characters are exactly "data:image/jpeg;base64,".
  const frame = `(async (address, time) => {
    const video = Object.assign(document.createElement('video'), { crossOrigin: 'anonymous', muted: true, src: address });
    await new Promise((go) => (video.onloadeddata = go));
    video.currentTime = time;
    await new Promise((go) => (video.onseeked = go));
    const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 36 });
    canvas.getContext('2d').drawImage(video, 0, 0, 64, 36);
    return canvas.toDataURL('image/jpeg').slice(0, 23);
  })`;
  // Each work is the text of a function, called with the file's address and then the data, here
  // 0.1 as the time. All three run at once on the same film.
  const seen = await Promise.all([
    read(film, { ...reading, work: frame, data: [0.1] }),
    read(film, { ...reading, work: `(async (address) => (await (await fetch(address)).arrayBuffer()).byteLength)` }),
    read(film, { ...reading, work: `(() => fetch('http://pelmedia.localhost/').catch(() => 'nothing'))` }),
  ]);
  expect(seen).toEqual(['data:image/jpeg;base64,', statSync(film).size, 'nothing']);
  await expect(read(film, { ...reading, work: 'readTeaLeaves' })).rejects.toThrow('No reader.');
  // This promise never settles, so only the limit of 9 can end it.
  await expect(read(film, { ...reading, work: '(() => new Promise(() => {}))', longest: 9 })).rejects.toThrow(
    'Too late.',
  );
  // The pattern is anchored: the page's message arrives with nothing added.
  await expect(read(film, { ...reading, work: "(() => { throw new Error('Torn.') })" })).rejects.toThrow(/^Torn\.$/);
  await host.quit();
});

test('a PDF of a kilobyte that unpacks without end is damaged, and one with much text is read', async () => {
  const { host } = await start(true, mkdtempSync(join(folder, 'packed-')));
  const inspect = pdfInspector(unseenReader(host));
  const written = (name: string, size: number) => {
    // Spaces are valid but empty page content. Packing them twice shrinks them far more than once,
    // and the file names the filter twice to undo it.
    const content = deflateSync(deflateSync(Buffer.alloc(size, ' ')));
    const file = join(folder, name);
    const start = `%PDF-1.4
1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj
2 0 obj << /Type /Pages /Kids [3 0 R] /Count 1 >> endobj
3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] /Contents 4 0 R >> endobj
4 0 obj << /Filter [/FlateDecode /FlateDecode] /Length ${content.length} >>\nstream\n`;
    // Joined as bytes, since packed content would not survive being turned into text.
    writeFileSync(
      file,
      Buffer.concat([Buffer.from(start), content, Buffer.from('\nendstream endobj\ntrailer << /Root 1 0 R >>')]),
    );
    return file;
  };
  // The two files differ only in size: 2 ** 28 bytes, about 268 million, are refused, and 2 ** 24,
  // about 17 million, are read. The limit lies somewhere between.
  await expect(inspect(written('bomb.pdf', 2 ** 28))).rejects.toThrow('Its file is damaged.');
  expect(await inspect(written('long.pdf', 2 ** 24))).toMatchObject({ pages: 1 });
  await host.quit();
});
