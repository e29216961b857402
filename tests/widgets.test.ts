// Widgets in the running application: code from anywhere, which must reach nothing and hold up nothing.

import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type App, startApp } from './app.ts';

/** A program on this computer that notes who calls. */
const callers: string[] = [];
const tcp = createServer((socket) => {
  socket.once('data', (data) => callers.push(String(data).split('\r\n')[0]!));
  socket.on('error', () => {});
  callers.push('connection');
});
const udp = createSocket('udp4', () => callers.push('datagram'));
let port = 0;
let app: App;

beforeAll(async () => {
  tcp.listen(0, '127.0.0.1');
  await once(tcp, 'listening');
  ({ port } = tcp.address() as AddressInfo);
  udp.bind(port, '127.0.0.1');
  app = await startApp();
});
afterAll(async () => {
  await app.stop();
  tcp.close();
  udp.close();
});

/** Runs a widget on the board's page, as the board does, in place of the last one. */
const run = (html: string, js: string) =>
  app.page.evaluate(
    async (code) => {
      const last = document.querySelector<HTMLElement>('iframe[sandbox]');
      last?.remove();
      await board.widgets('stop', last?.id);
      const answer = await board.widgets('start', { version: 1, css: '', ...code });
      if (!answer.ok) throw new Error(answer.error);
      const { id } = answer.value as { id: string };
      const frame = document.createElement('iframe');
      frame.setAttribute('sandbox', 'allow-scripts');
      frame.id = id;
      frame.referrerPolicy = 'no-referrer';
      frame.src = `http://vqwidget-${id}.localhost/${(window as unknown as { __quillfenSecret: string }).__quillfenSecret}/preview/${id}`;
      document.body.append(frame);
    },
    { html, js },
  );

// Each tries by itself, so that one that works can't be hidden by another that ends the widget.
const target = () => `http://127.0.0.1:${port}`;
const tries: Record<string, () => [html: string, js: string]> = {
  'a request': () => ['', `fetch('${target()}/fetch', { mode: 'no-cors' })`],
  'a beacon': () => ['', `navigator.sendBeacon('${target()}/beacon', 'x')`],
  'a peer connection': () => [
    '',
    `const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${port}' }] });
     peer.createDataChannel('x'); peer.createOffer().then((offer) => peer.setLocalDescription(offer));`,
  ],
  'a peer connection of a nested page': () => [
    `<iframe srcdoc="<script>const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${port}' }] });
     peer.createDataChannel('x'); peer.createOffer().then((offer) => peer.setLocalDescription(offer));</script>"></iframe>`,
    '',
  ],
  'going elsewhere': () => ['', `location.href = '${target()}/navigation'`],
  'a refresh': () => [`<meta http-equiv="refresh" content="0;url=${target()}/refresh">`, ''],
  'a form': () => [
    `<form action="${target()}/form"><button></button></form>`,
    'document.querySelector("button").click()',
  ],
  'a link': () => [`<a href="${target()}/link" ping="${target()}/ping">x</a>`, 'document.querySelector("a").click()'],
  'a connection ahead of time': () => [
    `<link rel="preconnect" href="${target()}"><link rel="prefetch" href="${target()}/p">`,
    '',
  ],
  'a page ahead of time': () => [
    `<script type="speculationrules">{"prefetch":[{"source":"list","urls":["${target()}/speculation"]}]}</script>`,
    '',
  ],
  'a style sheet': () => [
    `<link rel="stylesheet" href="${target()}/style"><style>@import "${target()}/import";</style>`,
    '',
  ],
};

test.each(Object.entries(tries))('a widget can not reach out by %s', async (_, code) => {
  callers.length = 0;
  await run(...code());
  await new Promise((resolve) => setTimeout(resolve, 700));
  expect(callers).toEqual([]);
});

test('a widget that never ends leaves the board alone', async () => {
  await run('', 'setTimeout(() => { for (;;); }, 50)');
  await new Promise((resolve) => setTimeout(resolve, 200));
  const frames = await app.page.evaluate(async () => {
    const start = performance.now();
    for (let i = 0; i < 10; i++) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  });
  expect(frames).toBeLessThan(1000);
});
