// A network whose only way out is a proxy that asks for a name and a password. Names mean something to that proxy alone.
//
//   const office = await startOffice({ 'boards.example': service.origin });
//   const app = await startApp({ env: office.env });     asks the proxy for https://boards.example
//   office.asked();                                      what went through since the last time

import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener, request } from 'node:http';
import { createServer as createSafeServer } from 'node:https';
import { type AddressInfo, connect, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pipeline } from 'node:stream';
import { findBrowser } from '../src/platform/find-browser.ts';

const pem = resolve('tests/shared-sites.pem');

export type Office = Awaited<ReturnType<typeof startOffice>>;

/** `sites` are the origins that stand behind the names, by HTTP. From outside, they are reached by HTTPS as well. */
export async function startOffice(sites: Record<string, string>) {
  const folder = mkdtempSync(join(tmpdir(), 'quillfen-office-'));
  const servers: Server[] = [];
  const listen = async (server: Server): Promise<number> => {
    servers.push(server);
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
    return (server.address() as AddressInfo).port;
  };
  const asked: string[] = [];
  const password = 'sesame open';
  const credentials = `Basic ${Buffer.from(`mara:${password}`).toString('base64')}`;

  const wanted = 'Basic realm="office"';

  const passOn: RequestListener = (ask, answer) => {
    const { host, pathname, search } = new URL(ask.url!, `http://${ask.headers.host}`);
    const site = sites[host];
    if (!site) return void answer.writeHead(502).end();
    const passed = request(site + pathname + search, { method: ask.method!, headers: ask.headers }, (reply) => {
      answer.writeHead(reply.statusCode!, reply.headers);
      pipeline(reply, answer, () => {});
    });
    pipeline(ask, passed, (error) => error && answer.destroy());
  };
  const outside = createSafeServer({ key: readFileSync(pem), cert: readFileSync(pem) }, passOn);
  outside.on('upgrade', (ask, inside, head) => {
    const site = connect(Number(new URL(sites[ask.headers.host!]!).port), '127.0.0.1');
    const headers = Object.entries(ask.headers).map(([name, value]) => `${name}: ${value}\r\n`);
    site.write(`GET ${ask.url} HTTP/1.1\r\n${headers.join('')}\r\n`);
    site.write(head);
    pipeline(inside, site, inside, () => {});
  });
  const secure = await listen(outside);

  const proxy = createServer((ask, answer) => {
    asked.push(`${ask.method} ${ask.url}`);
    if (ask.headers['proxy-authorization'] !== credentials)
      answer.writeHead(407, { 'Proxy-Authenticate': wanted }).end();
    else passOn(ask, answer);
  });
  proxy.on('connect', (ask, inside, head) => {
    asked.push(`CONNECT ${ask.url}`);
    inside.on('error', () => {});
    const isKnown = ask.headers['proxy-authorization'] === credentials;
    if (!isKnown) return inside.end(`HTTP/1.1 407 Who?\r\nProxy-Authenticate: ${wanted}\r\nContent-Length: 0\r\n\r\n`);
    if (!ask.url?.endsWith(':443')) return inside.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    const site = connect(secure, '127.0.0.1');
    inside.write('HTTP/1.1 200 Connected\r\n\r\n');
    site.write(head);
    pipeline(inside, site, inside, () => {});
  });
  const port = await listen(proxy);

  // The sites' certificate is nobody's but these tests'.
  const browser = join(folder, 'browser');
  writeFileSync(browser, `#!/bin/sh\nexec "${findBrowser()}" "$@" --ignore-certificate-errors\n`);
  chmodSync(browser, 0o755);
  const address = `http://mara:${encodeURIComponent(password)}@127.0.0.1:${port}`;
  return {
    port,
    password,
    address,
    env: { https_proxy: address, http_proxy: address, NODE_EXTRA_CA_CERTS: pem, QUILLFEN_BROWSER: browser },
    asked: (): string[] => asked.splice(0),
    close(): void {
      for (const server of servers) server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
