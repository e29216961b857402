// No test reaches the internet: names resolve as each case says, and every connection ends at a server of this test,
// after it has been noted where it would have gone.

import {
  createServer,
  request as httpRequest,
  type RequestListener,
  type RequestOptions,
  type Server,
} from 'node:http';
import { request } from 'node:https';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startOffice } from '../../tests/office.ts';
import { wayOut } from '../service/proxies.ts';
import { downloads, type Network, openPublic, publicAddress, publicURL, readPublic } from './public-fetch.ts';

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

test('a download follows six redirects, and comes as a stream that may pause, but not for ever', async () => {
  const names = network({ 'site.example': ['93.184.215.14'], 'papers.example': ['198.51.4.4'] });
  const agents = new Set<unknown>();
  answer = ({ url, headers }, response) => {
    agents.add(headers['user-agent']);
    const left = Number(/\d+/.exec(url!));
    if (left) return void response.writeHead(303, { Location: `/${left - 1}` }).end();
    response.write('Half of it');
    if (url === '/0') response.end(', and the rest.');
  };
  const open = (address: string, manner = downloads) => openPublic(address, manner, undefined, names);
  const found = await open(`https://site.example/6?${'x'.repeat(3000)}`);
  expect([found.url.pathname, await text(found.answer)]).toEqual(['/0', 'Half of it, and the rest.']);
  const lost = await open('https://site.example/7');
  lost.answer.destroy();
  expect([lost.answer.statusCode, [...agents]]).toEqual([303, ['QuillfenProjectImporter/0.83']]);

  const { answer: silent } = await open('https://site.example/0/silent', { ...downloads, longestSilence: 50 });
  await expect(text(silent)).rejects.toThrow('Download timed out.');
  const refusal = 'This link points to a private or reserved address.';
  for (const address of ['papers.example', '203.0.113.9', 'printer.local'])
    await expect(open(`https://${address}/`)).rejects.toThrow(refusal);
  await expect(open('http://site.example/')).rejects.toThrow('Use a public HTTPS download link.');
});

test('a proxy is asked for the address that was looked at, and for none beside it', async () => {
  const office = await startOffice({});
  const { tunnel } = wayOut(async () => new URL(office.address));
  const names = { ...network({ 'site.example': ['93.184.215.14'], 'inside.example': ['10.0.0.7'] }), request, tunnel };
  // The certificate behind that address is not the site's.
  await expect(readPublic('https://site.example/', {}, names)).rejects.toThrow('self-signed certificate');
  await expect(readPublic('https://inside.example/', {}, names)).rejects.toThrow('Private destination.');
  expect(office.asked()).toEqual(['CONNECT 93.184.215.14:443']);
  office.close();
});
