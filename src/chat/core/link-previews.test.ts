// No test reaches the internet: names resolve as each case says, and every connection ends at a server of this test,
// after it has been noted where it would have gone.

import {
  createServer,
  request as httpRequest,
  type RequestListener,
  type RequestOptions,
  type Server,
} from 'node:http';
import type { AddressInfo } from 'node:net';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { soon } from '../../../tests/soon.ts';
import { type Network, publicAddress, publicURL, readPublic } from '../../core/public-fetch.ts';
import type { LinkPreview } from '../link-preview.ts';
import { linkPreviews, preview, type Read } from './link-previews.ts';

let server: Server;
let port: number;
let answer: RequestListener;
beforeAll(async () => {
  server = createServer((request, response) => answer(request, response)).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  ({ port } = server.address() as AddressInfo);
});
afterAll(() => server.close());

/** Each name resolves to the next of its addresses, and stays at the last. */
function network(names: Record<string, string[]>): Network & { reached: string[] } {
  const reached: string[] = [];
  const request = (url: URL, options: RequestOptions, hear: never) => {
    options.lookup!(url.hostname, {}, (_, address) => reached.push(`${url.hostname} ${address}`));
    const { headers, signal, timeout } = options;
    const own = { headers: { ...headers, host: url.host }, ...(signal && { signal }), ...(timeout && { timeout }) };
    return httpRequest(`http://127.0.0.1:${port}${url.pathname}`, own, hear);
  };
  return {
    reached,
    resolve: async (host) => [(names[host]!.length > 1 ? names[host]!.shift() : names[host]![0])!],
    request: request as unknown as Network['request'],
  };
}

test('tells public addresses from all others', () => {
  const open = ['93.184.215.14', '172.32.0.1', '100.128.0.1', '2606:4700::1', '2a00:1450::5'];
  const closed = [
    ...['0.0.0.0', '10.1.2.3', '100.64.0.1', '127.0.0.1', '169.254.169.254', '172.16.0.1', '192.0.2.1', '192.168.1.1'],
    ...['198.19.0.1', '224.0.0.1', '255.255.255.255', '::1', '::ffff:8.8.8.8', 'fe80::1', 'fd00::1', '64:ff9b::a00:1'],
    ...['2001::1', '2001:db8::1', '2002:7f00:1::', '2::1', 'fe80::1%eth0', 'somewhere'],
  ];
  expect([...open, ...closed].filter(publicAddress)).toEqual(open);
});

test.each([
  ['http://site.example', 'Public HTTPS link required.'],
  ['https://me:secret@site.example', 'Public HTTPS link required.'],
  ['https://site.example:8443', 'Public HTTPS link required.'],
  [`https://site.example/${'a'.repeat(2048)}`, 'Public HTTPS link required.'],
  ['https://intranet', 'Private link.'],
  ['https://localhost.', 'Private link.'],
  ['https://printer.local', 'Private link.'],
  ['https://2130706433/', 'Private link.'],
  ['https://[::ffff:127.0.0.1]/', 'Private link.'],
])('refuses %s', (link, sentence) => expect(() => publicURL(link)).toThrow(sentence));

test('reaches the address that it has looked at, and looks again after each redirect', async () => {
  answer = (request, response) =>
    request.url === '/'
      ? response.writeHead(302, { Location: 'https://turns.example/there' }).end()
      : response.end('secret');
  // The name turns to this computer as soon as it has been looked at.
  const turning = network({ 'turns.example': ['93.184.215.14', '127.0.0.1'] });
  await expect(readPublic('https://turns.example/', {}, turning)).rejects.toThrow('Private destination.');
  expect(turning.reached).toEqual(['turns.example 93.184.215.14']);
  const steady = network({ 'turns.example': ['93.184.215.14'] });
  expect((await readPublic('https://turns.example/', {}, steady)).bytes.toString()).toBe('secret');
});

test('follows three redirects, and reads no more than it may', async () => {
  const names = network({ 'site.example': ['93.184.215.14'] });
  answer = ({ url }, response) => {
    const left = Number(url!.slice(1));
    if (left) response.writeHead(301, { Location: `/${left - 1}` }).end();
    else response.end('x'.repeat(600 * 1024));
  };
  const limit = 1024 * 1024;
  expect((await readPublic('https://site.example/3', { limit }, names)).url.href).toBe('https://site.example/0');
  await expect(readPublic('https://site.example/4', { limit }, names)).rejects.toThrow('Redirect unavailable.');
  await expect(readPublic('https://site.example/0', {}, names)).rejects.toThrow('Preview too large.');
});

const chair = await sharp({ create: { width: 8, height: 6, channels: 3, background: '#8a5a2b' } })
  .png()
  .toBuffer();
const pages: Record<string, [type: string, content: string | Buffer]> = {
  'https://site.example/chairs': [
    'text/html',
    `<title>x</title><meta property=og:title content="Chairs &amp; more"><meta name='description' content='All of them.'>
     <meta property="og:image" content="/chair.png"><meta property="og:site_name" content="Northlight">`,
  ],
  'https://site.example/chair.png': ['image/png', chair],
  'https://site.example/list.pdf': ['application/pdf', '…'],
  'https://www.youtube.com/oembed?format=json&url=https%3A%2F%2Fwww.youtube.com%2Fwatch%3Fv%3Dabcdefghijk': [
    'application/json',
    '{"title":"A film","author_name":"Mara","thumbnail_url":"https://10.0.0.1/x.png"}',
  ],
};
const read: Read = async (url) => {
  const [type, content = ''] = pages[publicURL(url).href] ?? [];
  if (!type) throw new Error('Preview unavailable.');
  return { url: new URL(url), type, charset: '', bytes: Buffer.from(content as string), size: content.length };
};
const record = (url: string) =>
  preview(url, new AbortController().signal, { remote: () => 'vqchat://token/video' }, read);

test('fills a card with what there is', async () => {
  expect(await record('https://site.example/chairs')).toEqual({
    ...{ url: 'https://site.example/chairs', kind: 'link', provider: 'Northlight', title: 'Chairs & more' },
    ...{ description: 'All of them.', thumbnail: `data:image/png;base64,${chair.toString('base64')}`, available: true },
  });
  expect(await record('https://site.example/list.pdf')).toMatchObject({ title: 'list.pdf', available: false });
  expect(await record('https://site.example/gone')).toMatchObject({ title: 'gone', available: false });
  expect(await record('https://site.example/take.mp4')).toMatchObject({ kind: 'video', media: 'vqchat://token/video' });
  for (const link of ['https://youtu.be/abcdefghijk', 'https://www.youtube.com/watch?v=abcdefghijk'])
    expect(await record(link)).toMatchObject({ title: 'A film', author: 'Mara', available: true });
});

test('looks at three pages at a time, and forgets those whose cards have gone', async () => {
  const open: ((found: LinkPreview) => void)[] = [];
  const load = vi.fn(() => new Promise<LinkPreview>((resolve) => open.push(resolve)));
  const previews = linkPreviews(load);
  const asked = Array.from({ length: 65 }, (_, at) => previews.get('window', String(at), `https://site.example/${at}`));
  expect(await asked[64]).toBeUndefined();
  expect(load).toHaveBeenCalledTimes(3);
  previews.cancel('window');
  expect(await Promise.all(asked)).toEqual(asked.map(() => undefined));
  for (const end of open) end({ available: true } as LinkPreview);
  // Those that were cancelled are not looked at any more, nor remembered.
  const again = previews.get('window', 'again', 'https://site.example/0');
  await soon(() => expect(load).toHaveBeenCalledTimes(4));
  const found = { available: true, title: 'Here' } as LinkPreview;
  open.at(-1)!(found);
  expect(await again).toBe(found);
  expect(await previews.get('other', 'card', 'https://site.example/0')).toBe(found);
  expect(load).toHaveBeenCalledTimes(4);
});
