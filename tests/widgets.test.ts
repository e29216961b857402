// Widgets in the running application: code from anywhere, which must reach nothing and hold up nothing.

import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';

let app: App;
beforeAll(async () => {
  app = await startApp();
});
afterAll(() => app.stop());

/** Runs widgets on the board's page, as the board does, in place of the last ones; answers once their scripts have started. */
const run = (widgets: { html?: string; js?: string }[]) =>
  app.page.evaluate(async (codes) => {
    const { __quillfenSecret: secret } = window as unknown as { __quillfenSecret: string };
    for (const last of document.querySelectorAll('iframe[sandbox]')) {
      last.remove();
      await board.widgets('stop', last.id);
    }
    for (const { html = '', js = '' } of codes) {
      const code = { version: 1, html, css: '', js: `parent.postMessage('started', '*');\n${js}` };
      const answer = await board.widgets('start', code);
      if (!answer.ok) throw new Error(answer.error);
      const { id } = answer.value as { id: string };
      const frame = document.createElement('iframe');
      frame.setAttribute('sandbox', 'allow-scripts');
      frame.id = id;
      frame.referrerPolicy = 'no-referrer';
      frame.src = `http://vqwidget-${id}.localhost/${secret}/preview/${id}`;
      const started = new Promise((resolve) =>
        addEventListener('message', ({ source }) => source === frame.contentWindow && resolve(undefined)),
      );
      document.body.append(frame);
      await started;
    }
  }, widgets);

/** A program on this computer at whose door nobody may knock. */
async function listen(heard: () => void): Promise<{ port: number; close(): void }> {
  const tcp = createServer((socket) => {
    socket.on('error', () => {});
    heard();
  }).listen(0, '127.0.0.1');
  await once(tcp, 'listening');
  const { port } = tcp.address() as AddressInfo;
  const udp = createSocket('udp4', heard).bind(port, '127.0.0.1');
  return {
    port,
    close() {
      tcp.close();
      udp.close();
    },
  };
}

test('a widget reaches nothing outside its page', async () => {
  const peer = (
    port: number,
  ) => `const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${port}' }] });
    peer.createDataChannel('x'); peer.createOffer().then((offer) => peer.setLocalDescription(offer));`;
  const ways: Record<string, (address: string, port: number) => { html?: string; js?: string }> = {
    request: (address) => ({ js: `navigator.sendBeacon('${address}', 'x'); fetch('${address}', { mode: 'no-cors' })` }),
    peer: (_, port) => ({ js: peer(port) }),
    'peer of a nested page': (_, port) => ({ html: `<iframe srcdoc="<script>${peer(port)}</script>"></iframe>` }),
    navigation: (address) => ({ js: `location.href = '${address}'` }),
    refresh: (address) => ({ html: `<meta http-equiv="refresh" content="0;url=${address}">` }),
    form: (address) => ({
      html: `<form action="${address}"><button></button></form>`,
      js: 'document.querySelector("button").click()',
    }),
    link: (address) => ({
      html: `<a href="${address}" ping="${address}">x</a>`,
      js: 'document.querySelector("a").click()',
    }),
    preconnection: (address) => ({
      html: `<link rel="preconnect" href="${address}"><link rel="prefetch" href="${address}">`,
    }),
    speculation: (address) => ({
      html: `<script type="speculationrules">{"prefetch":[{"source":"list","urls":["${address}"]}]}</script>`,
    }),
    styles: (address) => ({ html: `<link rel="stylesheet" href="${address}"><style>@import "${address}";</style>` }),
  };
  const reached = new Set<string>();
  const doors = await Promise.all(Object.keys(ways).map((way) => listen(() => reached.add(way))));
  await run(Object.values(ways).map((way, i) => way(`http://127.0.0.1:${doors[i]!.port}/`, doors[i]!.port)));
  await new Promise((resolve) => setTimeout(resolve, 1000));
  for (const door of doors) door.close();
  expect([...reached]).toEqual([]);
});

test('a widget that never ends leaves the board alone', async () => {
  await run([{ js: 'setTimeout(() => { for (;;); })' }]);
  await new Promise((resolve) => setTimeout(resolve, 200));
  const time = await app.page.evaluate(async () => {
    const start = performance.now();
    for (let i = 0; i < 10; i++) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  });
  expect(time).toBeLessThan(1000);
});
