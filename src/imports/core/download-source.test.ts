import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type SharedSites, startSharedSites } from '../../../tests/shared-sites.ts';
import { downloadSource } from './download-source.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
let sites: SharedSites;
beforeAll(async () => {
  sites = await startSharedSites();
});
beforeEach(() => {
  for (const name of readdirSync(folder)) rmSync(join(folder, name));
  // Emptied in place, so that the sites go on logging into the same array.
  sites.requests.length = 0;
});
afterAll(async () => {
  await sites.stop();
  rmSync(folder, { recursive: true });
});

/**
 * `latin1` keeps `\x89` a single byte, as at the start of a real PNG; UTF-8 would make it two. The
 * whole is 14 bytes long.
 */
const png = Buffer.from('\x89PNG and so on', 'latin1');
const link = 'www.dropbox.com/s/1/coast.png';
const download = (limit?: number) =>
  downloadSource({ provider: 'dropbox', url: ` https://${link}?dl=0 ` }, folder, {
    ...{ fetcher: sites.fetcher, ...(limit && { limit }) },
  });

test('a shared file arrives under the name that its sender gave it', async () => {
  // The name keeps its capitals while the path's extension is lowered. A sent name without an
  // extension gives way to a general one, `filename*` wins over `filename`, and folders and
  // characters such as `?` and `:` don't survive.
  const cases = [
    ['image/png', undefined, 'coast.png', '.png'],
    ['application/octet-stream', 'attachment; filename="Stair.MOV"', 'Stair.MOV', '.mov'],
    ['image/png', 'attachment; filename="coast"', 'Imported media.png', '.png'],
    ['image/png', `attachment; filename="k.png"; filename*=utf-8''K%C3%BCste%3F.png`, 'Küste_.png', '.png'],
    ['image/png', 'attachment; filename="../../etc/a:b.png"', 'a_b.png', '.png'],
  ] as const;
  for (const [type, disposition, name, extension] of cases) {
    sites.file(link, { type, body: png, ...(disposition && { headers: { 'Content-Disposition': disposition } }) });
    const saved = await download();
    expect([saved.name, extname(saved.path)]).toEqual([name, extension]);
    expect(readFileSync(saved.path)).toEqual(png);
  }
});

test('redirects are followed within the provider alone, and not for ever', async () => {
  const content = 'uc1.dl.dropboxusercontent.com/file';
  sites.redirect(link, `https://${content}`);
  sites.file(content, { type: 'image/png', body: png });
  await download();
  expect(sites.requests).toEqual([link, content]);

  // This host only begins like the provider's; it belongs to `example.com`. The next redirect has
  // the right host, but isn't HTTPS.
  sites.redirect(link, 'https://dropbox.com.example.com/file');
  await expect(download()).rejects.toThrow('Unsupported download redirect.');
  sites.redirect(link, `http://${content}`);
  await expect(download()).rejects.toThrow('Unsupported download redirect.');
  // Only the link was asked again, twice: neither refused target was ever contacted.
  expect(sites.requests).toEqual([link, content, link, link]);

  sites.redirect(link, `https://${link}`);
  await expect(download()).rejects.toThrow('Cannot download this shared file. Check its sharing permissions.');
  // Four requests came before, so the loop ends after six: the first and five redirects.
  expect(sites.requests).toHaveLength(10);
});

test('what is no medium, too large or cut off leaves nothing behind', async () => {
  const web = 'The provider returned a web page or unsupported file.';
  const page = Buffer.from('<!doctype html><title>Sign in</title>');
  const media = { type: 'image/png', body: png };
  // Type and content must both fit: a page labelled as a picture fails, and so does a picture
  // labelled as a program. The last body has 14 + 90 = 104 bytes, just over the limit of 100 used
  // below; the others stay under it.
  const cases: [string, Parameters<SharedSites['file']>[1], string][] = [
    ['a web page', { type: 'text/html; charset=utf-8', body: page }, web],
    ['a web page that calls itself a picture', { type: 'image/png', body: page }, web],
    ['a program', { type: 'application/x-msdownload', body: png }, web],
    [
      'bytes without a name',
      { ...media, type: 'application/binary', headers: { 'Content-Disposition': 'attachment; filename="coast"' } },
      'Unsupported media type.',
    ],
    ['nothing', { ...media, body: Buffer.alloc(0) }, 'The downloaded file is empty.'],
    ['a refusal', { ...media, status: 403 }, 'Cannot download this shared file. Check its sharing permissions.'],
    [
      'more than is taken',
      { ...media, body: Buffer.concat([png, Buffer.alloc(90)]) },
      'Shared imports are limited to 512 MB.',
    ],
  ];
  for (const [name, file, sentence] of cases) {
    sites.file(link, file);
    await expect(download(100), name).rejects.toThrow(sentence);
    expect(readdirSync(folder), name).toEqual([]);
  }

  // No length is announced and the answer never ends, so the limit has to be applied while bytes
  // arrive: the 72nd chunk brings them to 1008.
  sites.answer(link, (_, response) => {
    response.writeHead(200, { 'Content-Type': 'image/png' });
    const more = setInterval(() => response.write(png), 1);
    response.on('close', () => clearInterval(more));
  });
  await expect(download(1000)).rejects.toThrow('Shared imports are limited to 512 MB.');
  sites.answer(link, (_, response) => {
    // Promises 1000 bytes, sends 14 and then cuts the line, which must not pass for a complete
    // file.
    response.writeHead(200, { 'Content-Type': 'image/png', 'Content-Length': 1000 }).write(png);
    setTimeout(() => response.destroy(), 50);
  });
  await expect(download()).rejects.toThrow('The download broke off. Check your connection and try again.');
  expect(readdirSync(folder)).toEqual([]);
});
