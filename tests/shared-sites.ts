// The sites whose shared links can be imported, played by this computer. What asks them is the application's own code,
// with its own addresses; only the way there is another, and none leads to the real ones.
//
//   const sites = await startSharedSites();
//   sites.file('www.dropbox.com/s/1/coast.png', { type: 'image/png', body: png });
//   sites.review('abc/view/stair', { name: 'Stair.mp4', comments: [['Ana', '00:00:01:00', 'Darker']], file: mp4 });
//   await downloadSource({ provider: 'dropbox', url }, folder, { fetcher: sites.fetcher });
//   sites.names.set('turns.example', ['93.184.215.14', '127.0.0.1']);   what a name resolves to, one time after the other
//   await openPublic('https://turns.example/', downloads, undefined, sites.network);
//   const app = await startApp({ env: sites.env });     players in frames find these sites as well

import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import http, { createServer as createPlainServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
// @ts-expect-error: the build is plain JavaScript, so that a fresh clone can run it.
import { buildShareReader } from '../scripts/build.mjs';
import type { Network } from '../src/core/public-fetch.ts';
import type { Shares } from '../src/imports/core/share-page.ts';
import { findBrowser } from '../src/platform/find-browser.ts';
import { openPrivatePage } from '../src/platform/private-page.ts';

type Answer = (request: IncomingMessage, response: ServerResponse) => void;
type File = { type: string; body: Uint8Array; headers?: Record<string, string>; status?: number };
export type Comment = readonly [author: string, timecode: string, text: string];
type Review = {
  name: string;
  comments?: readonly Comment[];
  file?: Uint8Array;
  menu?: readonly MenuEntry[];
  extra?: string;
};
type MenuEntry = { label: string; text: string; file?: string; disabled?: boolean };
type Entry = { id: string; name: string; folder?: boolean };

const fixture = (name: string): Buffer => readFileSync(join(process.cwd(), 'tests', name));
const clip = fixture('media/frames-23.976.mp4');

export type SharedSites = Awaited<ReturnType<typeof startSharedSites>>;

export async function startSharedSites() {
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-sites-'));
  /** By host and path. */
  const answers = new Map<string, Answer>();
  /** What has been asked for, in order. */
  const requests: string[] = [];

  /** Where names lead; each time to the next address, and then to the last. All others are in the public net. */
  const names = new Map<string, string[]>();
  /** The hosts that were connected to, with the address that each was believed to have. */
  const reached: string[] = [];

  const handle: Answer = (request, response) => {
    const { 'x-resolve': name, 'x-address': address } = request.headers;
    if (name) {
      const [first = '93.184.215.14', ...others] = names.get(String(name)) ?? [];
      if (others.length) names.set(String(name), others);
      return void response.end(JSON.stringify([first]));
    }
    if (address) reached.push(`${request.headers['x-site']} ${address}`);
    const host = request.headers['x-site'] ?? request.headers.host;
    const { pathname } = new URL(request.url!, 'http://site');
    requests.push(host + pathname);
    const answer = answers.get(host + pathname);
    if (answer) answer(request, response);
    else response.writeHead(404).end();
  };
  const pem = fixture('shared-sites.pem');
  const servers = [createPlainServer(handle), createServer({ key: pem, cert: pem }, handle)] as const;
  /** Each host to which a connection was begun by HTTPS, even if nothing was asked there. */
  const greeted = new Set<string>();
  servers[1].on('secureConnection', ({ servername }) => greeted.add(String(servername)));
  for (const server of servers) await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const [plain, secure] = servers.map((server) => (server.address() as AddressInfo).port);

  // The browser that shows our own windows is started by the same name: what it may reach, the core connects it to.
  const browser = join(folder, 'browser');
  const rules = `MAP *:443 127.0.0.1:${secure}, MAP * ~NOTFOUND`;
  writeFileSync(
    browser,
    `#!/bin/sh
case "$*" in *frame-fetch-*|*frame-project-*) set -- "$@" "--host-resolver-rules=${rules}";; esac
exec "${findBrowser()}" "$@" --ignore-certificate-errors
`,
  );
  chmodSync(browser, 0o755);

  // Also runs in the application's core, before anything else.
  const detour = `(real) => (address, options = {}) => {
    const { protocol, host, pathname, search } = new URL(address);
    if (protocol !== 'https:') return real(address, options);
    const headers = new Headers(options.headers);
    headers.set('x-site', host);
    return real('http://127.0.0.1:${plain}' + pathname + search, { ...options, headers });
  }`;
  /** The way to public addresses, for the core as well. */
  const way = `(http, fetch) => ({
    resolve: async (host) => (await fetch('http://127.0.0.1:${plain}', { headers: { 'x-resolve': host } })).json(),
    request(url, { lookup, headers, signal, timeout }, hear) {
      let at = '';
      lookup(url.hostname, {}, (_, address) => (at = address));
      const own = { headers: { ...headers, 'x-site': url.host, 'x-address': at }, timeout, ...(signal && { signal }) };
      return http.request('http://127.0.0.1:${plain}' + url.pathname + url.search, own, hear);
    },
  })`;
  const preload = `
    import dns from 'node:dns/promises';
    import http from 'node:http';
    import https from 'node:https';
    import net from 'node:net';
    import { syncBuiltinESMExports } from 'node:module';
    const { resolve, request } = (${way})(http, globalThis.fetch);
    dns.lookup = async (host) => (await resolve(host)).map((address) => ({ address }));
    https.request = request;
    const { connect } = net;
    net.connect = (port, ...more) => (port === 443 ? connect(${secure}, '127.0.0.1') : connect(port, ...more));
    syncBuiltinESMExports();
    globalThis.fetch = (${detour})(globalThis.fetch);`;

  const answer = (address: string, how: Answer): void => void answers.set(address, how);
  const file = (address: string, { type, body, headers, status = 200 }: File): void =>
    answer(address, (_, response) =>
      response.writeHead(status, { 'Content-Type': type, 'Content-Length': body.length, ...headers }).end(body),
    );
  const page = (path: string, title: string, body: string, script = ''): void =>
    file(`next.frame.io/share/${path}`, {
      type: 'text/html; charset=utf-8',
      body: Buffer.from(
        `<!doctype html><title>${title}</title><style>${style}</style>${body}<script>${script}</script>`,
      ),
    });
  answer('next.frame.io/clip.mp4', (_, response) =>
    response.writeHead(200, { 'Content-Type': 'video/mp4', 'Content-Length': clip.length }).end(clip),
  );

  return {
    ...{ requests, answer, file, page, names, reached, greeted },
    /** Where other programs find them, by the header "x-site". */
    address: `http://127.0.0.1:${plain}`,
    fetcher: new Function(`return ${detour}`)()(fetch) as typeof fetch,
    network: new Function(`return ${way}`)()(http, fetch) as Network,
    /** For `startApp`. */
    env: {
      QUILLFEN_BROWSER: browser,
      NODE_OPTIONS: `--import=data:text/javascript;base64,${Buffer.from(preload).toString('base64')}`,
    },
    /** What the core's own modules open reviews with. */
    async shares(): Promise<Shares> {
      process.env['QUILLFEN_BROWSER'] = browser;
      await buildShareReader(folder);
      return { openPrivately: openPrivatePage, reader: () => readFileSync(join(folder, 'share-reader.js'), 'utf8') };
    },

    redirect: (from: string, to: string): void =>
      answer(from, (_, response) => response.writeHead(302, { Location: to }).end()),

    /** The page of one file, with its comments in a list that holds only those in view. */
    review(path: string, { name, comments = [], file: bytes = clip, menu, extra = '' }: Review): void {
      const own: MenuEntry = { label: 'Original', text: `Original\n1920 x 1080\n${bytes.length} bytes`, file: name };
      const offered = menu ?? [{ label: 'Proxy 540', text: 'Small\n960 x 540\n1 MB' }, own];
      const entries = offered.map(({ label, text, disabled = false, file: to = 'proxy.mp4' }) => {
        // Files lie elsewhere than the page.
        const address = `files.frame.example/${path}/${encodeURIComponent(to)}`;
        file(address, {
          ...{ type: 'application/octet-stream', body: bytes },
          headers: { 'Content-Disposition': `attachment; filename="${to}"` },
        });
        const lines = text.replaceAll('\n', '<br>');
        return `<a role="menuitem" aria-label="${label}" aria-disabled="${disabled}" href="https://${address}">${lines}</a>`;
      });
      const rows = comments.map(([author, timecode, text], at) => ({
        id: `comment-cell-c${at}`,
        html: [author, '2 days ago', `#${at + 1}`, timecode, ...text.split('\n'), 'Reply'].join('<br>'),
      }));
      page(
        path,
        `${name} - Frame.io`,
        `<video src="/clip.mp4" muted></video><h3>All comments</h3><div class="list"></div>${extra}
         <button onclick="menu.hidden = false">Download</button><div id="menu" hidden>${entries.join('')}</div>`,
        listOf(rows, 160),
      );
    },

    /** The page of a folder. Entries beyond the view come when it is scrolled. */
    folder(path: string, name: string, entries: readonly Entry[], announced = entries.length): void {
      const rows = entries.map(({ id, name, folder }) => ({
        id: `card-${id}`,
        html: `<span aria-label="Select asset ${name}">☐</span> ${name}`,
        data: {
          'data-finder-asset-card': '',
          'data-asset-id': id,
          'data-dd-action-name': folder ? 'finder.folder' : '',
        },
      }));
      const empty = entries.length ? '' : '<p>This is an empty folder</p>';
      page(
        path,
        `${name} - Frame.io`,
        `<button aria-label="Collapse ${announced} Assets">⌄</button>
         <main aria-label="directoryContent"><section aria-label="${name}">${empty}<div class="list"></div></section></main>`,
        listOf(rows, 20),
      );
    },

    async stop(): Promise<void> {
      for (const server of servers) {
        server.closeAllConnections();
        await new Promise((done) => server.close(done));
      }
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

const style = `.list { height: 400px; overflow-y: auto; position: relative } .list > * { position: absolute; overflow: hidden }
  a { display: block }`;

/** Of the rows, each so many pixels high, the page has only those in view. */
const listOf = (rows: readonly object[], height: number): string => `
  const rows = ${JSON.stringify(rows)}, height = ${height}, list = document.querySelector('.list');
  const end = document.createElement('i');
  end.style.cssText = 'height: 1px; top: ' + (rows.length * height - 1) + 'px';
  const draw = () => {
    const first = Math.floor(list.scrollTop / height);
    list.replaceChildren(end, ...rows.slice(first, first + Math.ceil(400 / height) + 1).map((row, at) => {
      const element = document.createElement('div');
      element.id = row.id;
      element.innerHTML = row.html;
      element.style.cssText = 'height: ' + height + 'px; top: ' + (first + at) * height + 'px';
      for (const [name, value] of Object.entries(row.data ?? {})) element.setAttribute(name, value);
      return element;
    }));
  };
  list.onscroll = draw;
  draw();`;
