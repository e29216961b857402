import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { connect } from 'node:tls';
import { inspect } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Office, startOffice } from '../../tests/office.ts';
import { createCloudFetch } from '../cloud/core/cloud-fetch.ts';
import { proxiesIn, proxyFor, wayOut } from './proxies.ts';

const site = createServer(async (request, response) => response.end(`${request.url} ${await text(request)}`));
let here: string;
let office: Office;
beforeAll(async () => {
  await new Promise<void>((done) => site.listen(0, '127.0.0.1', done));
  here = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  office = await startOffice({ 'boards.example': here });
});
afterAll(() => {
  office.close();
  site.close();
});

test.each([
  ['https://boards.example/', 'https_proxy=proxy.example:8080', 'http://proxy.example:8080/'],
  ['wss://boards.example/', 'HTTPS_PROXY=https://proxy.example', 'https://proxy.example/'],
  ['http://boards.example/', 'https_proxy=proxy.example:8080', undefined],
  ['http://boards.example/', 'ALL_PROXY=http://proxy.example', 'http://proxy.example/'],
  ['https://boards.example/', 'all_proxy=socks5://proxy.example', undefined],
])('%s with %s', (address, setting, proxy) => {
  const [name = '', value] = setting.split('=');
  expect(proxyFor(new URL(address), proxiesIn({ [name]: value }))?.href).toBe(proxy);
});

test('exceptions are names, all below them, addresses, networks and ports', () => {
  const { http, except } = proxiesIn({
    ...{
      http_proxy: 'proxy',
      no_proxy: 'example.com, .team.example *.lab.example,10.0.0.0/8,fd00::/8,::5,one.example:81',
    },
  });
  // As macOS and Windows have them.
  const proxies = { http, except: [...except, '169.254/16', '172.16.*', '<local>'] };
  const isDirect = (host: string): boolean => !proxyFor(new URL(`http://${host}`), proxies);
  const direct = [
    ...['example.com', 'a.b.EXAMPLE.com.', 'team.example', 'a.team.example', 'x.lab.example', 'one.example:81'],
    ...['10.20.30.40', '[fd00::7]', '[::5]', '169.254.1.1', '172.16.3.4', 'printer'],
  ];
  const others = ['anexample.com', 'example.com.evil.example', 'one.example', '11.0.0.1', '[fc00::7]', '172.17.0.1'];
  expect([...direct, ...others].filter(isDirect)).toEqual(direct);
  expect(proxyFor(new URL('https://a.example'), proxiesIn({ https_proxy: 'proxy', no_proxy: '*' }))).toBe(undefined);
});

test('requests and tunnels go through the proxy, and nothing that stays on this computer', async () => {
  const looked: string[] = [];
  const { fetch, tunnel } = wayOut(async (url) => {
    looked.push(url.hostname);
    return new URL(office.address);
  });
  const read = async (address: string) => (await fetch(address, { method: 'POST', body: 'Oak' })).text();
  expect([await read('http://boards.example/a?b'), await read(`${here}/c`)]).toEqual(['/a?b Oak', '/c Oak']);
  expect(await tunnel(new URL(here))).toBe(undefined);
  expect(office.asked()).toEqual(['POST http://boards.example/a?b']);
  expect(looked).toEqual(['boards.example']);

  const line = await tunnel(new URL('tunnel://boards.example:443'), 'fd00::7');
  const socket = connect({ socket: line!, ca: readFileSync('tests/shared-sites.pem'), servername: 'boards.example' });
  socket.write('GET /d HTTP/1.0\r\nConnection: close\r\nHost: boards.example\r\n\r\n');
  expect(await text(socket)).toContain('/d ');
  expect(office.asked()).toEqual(['CONNECT [fd00::7]:443']);

  // The password is in no sentence that somebody may print.
  await expect(tunnel(new URL('tunnel://boards.example:22'))).rejects.toThrow('The proxy has answered 403.');
  const stranger = wayOut(async () => new URL(`http://mara:wrong@127.0.0.1:${office.port}`));
  await expect(stranger.tunnel(new URL('wss://boards.example'))).rejects.toThrow('The proxy has answered 407.');
  await expect(createCloudFetch(stranger.fetch)('https://boards.example')).rejects.toThrow('Could not reach Quillfen.');
  for (const scheme of ['http', 'https']) {
    const failure = await stranger.fetch(`${scheme}://boards.example`).catch((error) => error);
    expect(failure.message).toBe('fetch failed');
    expect(inspect(failure, { depth: 9, showHidden: true })).not.toMatch(/wrong|bWFyYT/);
  }
});
