/*
 * Runs the downloader against simulated sites and a simulated online service, and looks at what it
 * returns, what it leaves on disk and whom it contacted. One downloader and one temporary
 * directory serve all tests. They are emptied of files and records before each test, so that
 * checks such as an empty `staged()` speak of that test alone.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type SharedSites, startSharedSites } from '../../../../tests/shared-sites.ts';
import { zip } from '../../../../tests/zip.ts';
import type { Api } from '../../../cloud/core/api.ts';
import { type Download, type DownloadOptions, downloader } from './downloads.ts';

const dir = mkdtempSync(join(tmpdir(), 'quillfen-'));
const staged = (): string[] => readdirSync(dir);
let sites: SharedSites;
let download: Download;
/** What the online service was asked for. */
const asked: unknown[] = [];
/**
 * Records each route with its parsed body and answers with a PDF, whatever was asked.
 */
const api: Api = async (route, options) => {
  asked.push([route, JSON.parse(options!.body as string)]);
  return new Response('from the service', { headers: { 'Content-Type': 'application/pdf' } });
};
beforeAll(async () => {
  sites = await startSharedSites();
  const shares = await sites.shares();
  download = downloader({ api, shares, dir, progress: () => {}, network: sites.network });
});
beforeEach(() => {
  for (const name of staged()) rmSync(join(dir, name));
  // The lists are emptied in place, because the sites and the stub go on writing to these same
  // arrays. Pages set up by an earlier test aren't cleared here.
  for (const list of [sites.requests, sites.reached, asked]) list.length = 0;
});
afterAll(async () => {
  await sites.stop();
  rmSync(dir, { recursive: true });
});

const fromLink = (url: string, options?: DownloadOptions) => download({ kind: 'link', name: url, url }, options);
const png = { type: 'image/png', body: Buffer.from('a picture') };
const named = (disposition: string) => ({ headers: { 'Content-Disposition': disposition } });
const page = (...tags: string[]) => ({ type: 'text/html', body: Buffer.from(tags.join('')) });

test('a file is kept under the name and the extension that fit it', async () => {
  // Each case gives the answer, the path, the expected name and the extension on disk. The last
  // two may differ: a zip keeps its name but is stored as `.bin`. `100%` isn't valid
  // percent-encoding and stays as it is, `filename*` wins over `filename`, and a long name is cut
  // to 180 characters, with `.zip` counted.
  const cases = [
    [png, 'a%20b', 'a b.png', '.png'],
    [png, '%E5%A4%95.png', '夕.png', '.png'],
    [png, '100%.png', '100%.png', '.png'],
    [
      { ...png, type: 'application/zip' },
      `${encodeURIComponent('夕'.repeat(200))}.zip`,
      `${'夕'.repeat(176)}.zip`,
      '.bin',
    ],
    [{ type: 'application/pdf', body: png.body }, 'report.aspx', 'report.pdf', '.pdf'],
    [{ ...png, ...named(`attachment; filename="a.pdf"; filename*=UTF-8''b%C3%A4.pdf`) }, 'x', 'bä.pdf', '.pdf'],
    [{ ...png, type: 'application/zip', ...named('filename="con:tent?.zip"') }, 'x', 'con_tent_.zip', '.bin'],
    [{ ...png, type: 'text/plain', ...named('filename="../../.bashrc"') }, 'x', '.bashrc', '.bin'],
  ] as const;
  for (const [file, path, name, extension] of cases) {
    sites.file(`files.example/${path}`, file);
    const [saved] = (await fromLink(`https://files.example/${path}`)).files;
    expect([saved!.name, extname(saved!.path)]).toEqual([name, extension]);
    expect(readFileSync(saved!.path)).toEqual(png.body);
  }
});

test('nothing of this computer or its network is asked, whatever a name leads to the next time', async () => {
  const refusal = 'This link points to a private or reserved address.';
  // The first lookup gives a public address, the second this computer's own. The redirect stays on
  // the same host, so it is refused only if the name is checked again for the second request.
  sites.names.set('turns.example', ['93.184.215.14', '127.0.0.1']);
  sites.redirect('turns.example/a', 'https://turns.example/b');
  await expect(fromLink('https://turns.example/a')).rejects.toThrow(refusal);
  sites.names.set('printer.example', ['10.0.0.5']);
  sites.file('mall.example/', page('<a href="https://printer.example/a.png">', '<a href="https://192.168.1.1/b.png">'));
  const { failures } = await fromLink('https://mall.example/');
  // One link is private by its name's lookup, the other by its literal address. Both become
  // failures of the page and don't reject the call.
  expect(failures.map(({ error }) => error)).toEqual([refusal, refusal]);
  // Only the two public first requests got as far as a connection.
  expect(sites.reached).toEqual(['turns.example 93.184.215.14', 'mall.example 93.184.215.14']);
  // Plain HTTP, a user name in the address and a port of its own are each refused.
  for (const url of ['http://a.example/', 'https://me@a.example/', 'https://a.example:8443/'])
    await expect(fromLink(url)).rejects.toThrow('Project links must use public HTTPS addresses.');
  expect(staged()).toEqual([]);
});

test('what a page offers is downloaded, and no page leads on for ever', async () => {
  sites.file('mall.example/a.png', png);
  sites.file('mall.example/get', { ...png, body: Buffer.from('Another') });
  // Covers upper-case and unquoted markup, an escaped `&amp;`, a `download` attribute without a
  // telling extension, and a video tag that leads back to the page itself. The other links are
  // passed over without a failure.
  const tags = [
    '<A HREF=a.png>',
    '<a download href="/get?x=1&amp;y=2">',
    '<a href="/about">',
    `<meta property='og:video' content='https://mall.example/'>`,
    '<a href="http://mall.example/plain.png"><a href="javascript:x.png">',
  ];
  sites.file('mall.example/', page(...tags));
  const { files, failures } = await fromLink('https://mall.example/');
  expect(files.map(({ name, source }) => [name, source])).toEqual([
    ['a.png', 'https://mall.example/a.png'],
    ['get.png', 'https://mall.example/get?x=1&y=2'],
  ]);
  const endless = 'No downloadable file could be resolved from this link.';
  // The loop back to the page costs one failure, and the two files are still delivered.
  expect(failures).toEqual([{ source: 'https://mall.example/', error: endless }]);

  sites.file('mall.example/', page(...Array.from({ length: 101 }, (_, at) => `<a href="${at}.png">`)));
  await expect(fromLink('https://mall.example/')).rejects.toThrow('more than100 download links');
  // Each of a hundred pages offers a hundred others.
  sites.requests.length = 0;
  // Without a common limit this would take 1 + 100 + 10,000 requests. The addresses end in `.zip`
  // but answer with HTML, so each counts as another page.
  for (let at = 0; at < 100; at++) {
    const links = Array.from({ length: 100 }, (_, next) => `<a href="/${at}-${next}.zip">`);
    sites.file(`maze.example/${at}.zip`, page(...links));
  }
  sites.file('maze.example/', page(...Array.from({ length: 100 }, (_, at) => `<a href="${at}.zip">`)));
  await fromLink('https://maze.example/');
  expect(sites.requests.length).toBeLessThanOrEqual(300);
  // Markup that makes a careless reader look at everything again and again.
  const hostile = ['<a x="', '<a'.padEnd(900), "<a href='", '<a b c d '].map((part) => part.repeat(2000)).join('');
  // About 1.8 million characters in which no tag is ever closed; the test's 20 seconds are the
  // bound for reading them.
  sites.file('mall.example/', { ...page(hostile) });
  await expect(fromLink('https://mall.example/')).rejects.toThrow('could not be resolved');
}, 20_000);

test('a large file waits for the user’s word, and none fills the disk', async () => {
  const large = 101 * 1024 * 1024;
  const endless = (size: number, length?: number) =>
    sites.answer('files.example/film.mp4', (_, response) => {
      // The length is announced only where one is given, so a film can also turn out large while
      // it arrives.
      response.writeHead(200, { 'Content-Type': 'video/mp4', ...(length && { 'Content-Length': length }) });
      const part = Buffer.alloc(1024 * 1024);
      const more = (left: number): void => {
        // The next part waits until the last is written, and sending stops once the other side
        // hangs up.
        if (left <= 0) response.end();
        else if (!response.destroyed) response.write(part, () => more(left - part.length));
      };
      more(size);
    });
  const film = 'https://files.example/film.mp4';
  endless(large, large);
  await expect(fromLink(film)).rejects.toMatchObject({ review: { name: 'film.mp4', source: film, size: large } });
  // With no announced length the size shows only in the bytes received, and what was stored until
  // then has to be gone.
  endless(large);
  await expect(fromLink(film)).rejects.toMatchObject({ code: 'FILE_REVIEW' });
  expect(staged()).toEqual([]);
  // Announces 513 MB but sends a single part of 1 MB, so the refusal rests on the announcement.
  // `allowLarge` doesn't lift this limit.
  endless(1, 513 * 1024 * 1024);
  await expect(fromLink(film, { allowLarge: true })).rejects.toThrow('This file exceeds the 512 MB import limit.');
  sites.file('files.example/film.mp4', { ...png, body: Buffer.alloc(0) });
  await expect(fromLink(film)).rejects.toThrow('The download was empty.');
  expect(staged()).toEqual([]);
}, 30_000);

test('a shared folder is unpacked, and the archive goes', async () => {
  const body = zip({ name: 'Project/Edit/cut.mov', data: 'film' }, { name: 'Fonts/logo.otf', data: 'font' });
  const link = 'https://www.dropbox.com/scl/fo/x/y?dl=0';
  sites.answer('www.dropbox.com/scl/fo/x/y', ({ url }, response) => {
    // Only the address ending in `dl=1` gives the archive, so the link's `dl=0` has to be changed
    // on the way, while `source` keeps the link as it was given.
    response.writeHead(url!.endsWith('dl=1') ? 200 : 404, { 'Content-Type': 'application/zip' }).end(body);
  });
  const { files } = await fromLink(link);
  expect(files).toMatchObject([
    { name: 'cut.mov', relativePath: ['Project', 'Edit'], source: link },
    { name: 'logo.otf', relativePath: ['Fonts'] },
  ]);
  // Two files are left for two entries, so the archive itself is gone. The font is stored as
  // `.bin`, though its name stays `logo.otf`.
  expect(
    staged()
      .map((name) => extname(name))
      .sort(),
  ).toEqual(['.bin', '.mov']);
});

test('the service brings what it holds the grants for, a folder on Google Drive with all that lies in it', async () => {
  const document = 'https://docs.google.com/document/d/1/edit';
  await download({ kind: 'attachment', messageId: 'a1', partId: '2', name: 'brief.pdf' });
  await download({ kind: 'dropbox', fileId: 'id:7', name: 'cut.mov', url: 'dropbox:/cut.mov' });
  expect((await fromLink(document)).files).toMatchObject([{ name: 'edit.pdf' }]);
  // The service gets only what identifies the file: the name stays behind, and for Dropbox the
  // address too.
  expect(asked).toEqual([
    ['/api/assistant/gmail/download', { kind: 'attachment', messageId: 'a1', partId: '2' }],
    ['/api/assistant/dropbox/download', { id: 'id:7' }],
    ['/api/assistant/gmail/download', { kind: 'drive', url: document }],
  ]);
  // The document's link goes through the service as well, so no site is contacted directly.
  expect(sites.reached).toEqual([]);
});
