// From the start of the application to its first paint, and what the bridge costs; each beside the same browser
// with a page that has nothing of ours.

import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { startBrowser } from '../src/platform/browser.ts';
import { debuggingPort } from '../src/platform/rehearsal.ts';
import { startCore } from './app.ts';
import { type AttachedPage, attach } from './attach.ts';
import { startDesktop } from './desktop.ts';
import { middle, report } from './measure.ts';

type Started = { paint: number; page: AttachedPage; core?: ChildProcess; stop(): Promise<unknown> };

const profiles = mkdtempSync(join(tmpdir(), 'quillfen-'));
const desktop = process.platform === 'linux' ? await startDesktop() : undefined;
if (desktop) process.env['DISPLAY'] = desktop.display;

/** Milliseconds from a moment to the page's first paint. */
async function paintSince(start: number, page: AttachedPage): Promise<number> {
  const paint = await page.run(
    () =>
      new Promise<number>((resolve) =>
        new PerformanceObserver((list) => resolve(performance.timeOrigin + list.getEntries()[0]!.startTime)).observe({
          type: 'paint',
          buffered: true,
        }),
      ),
  );
  return paint - start;
}

async function startOurs(env: Record<string, string> = {}): Promise<Started> {
  const start = Date.now();
  const { core, ended, port } = await startCore({
    profile: join(profiles, 'ours'),
    ...(desktop && { display: desktop.display }),
    // A setting of some test machines, and of no user's computer: every Node first reads that file, for 40 ms.
    env: { NODE_EXTRA_CA_CERTS: '', ...env },
  });
  const page = await attach(port);
  const stop = () => {
    core.kill();
    return ended;
  };
  return { paint: await paintSince(start, page), page, core, stop };
}

/** The same browser with the same flags and a page with one letter, which also takes what is posted to it. */
const server = createServer(async (request, response) => {
  const bytes = new Uint8Array(Number(request.headers['content-length'] ?? 0));
  let at = 0;
  for await (const chunk of request) {
    bytes.set(chunk, at);
    at += chunk.length;
  }
  response.writeHead(200, { 'Content-Type': 'text/html' }).end('<!doctype html><title>Empty</title>a');
});
server.listen(0, '127.0.0.1');
await once(server, 'listening');

async function startEmpty(): Promise<Started> {
  const folder = join(profiles, 'empty');
  const start = Date.now();
  const { port } = server.address() as AddressInfo;
  const { devtools, ended } = startBrowser({
    folder,
    port,
    door: port,
    address: 'http://board.localhost/',
    headless: !desktop,
    attachable: true,
  });
  const page = await attach(await debuggingPort(folder));
  const stop = () => {
    devtools.send('Browser.close').catch(() => {});
    return ended;
  };
  return { paint: await paintSince(start, page), page, stop };
}

// Each profile is warm after its first start.
await (await startOurs()).stop();
await (await startEmpty()).stop();
const starts: { ours: number; empty: number }[] = [];
for (let round = 0; round < 15; round++) {
  const ours = await startOurs();
  await ours.stop();
  const empty = await startEmpty();
  await empty.stop();
  starts.push({ ours: ours.paint, empty: empty.paint });
}
console.table(starts);
report(
  'From the start to the first paint of the board / of an empty page',
  // The computer may be slower for a while: each is compared with the one right after it.
  middle(starts.map(({ ours, empty }) => ours / empty)),
  1.3,
);

const ours = await startOurs({ NODE_OPTIONS: `--import ${join(process.cwd(), 'tests/stalls.mjs')}` });
const empty = await startEmpty();
await wait(2000);

const small = await ours.page.run(async () => {
  const times: number[] = [];
  for (let i = 0; i < 501; i++) {
    const start = performance.now();
    await board.theme();
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[250]!;
});
report('A small request to the core and its answer', small, 1, ' ms');

const stall = async (): Promise<number> => {
  ours.core!.send('stall');
  const [message] = await once(ours.core!, 'message');
  return message.stall;
};
const posts: { bridge: number; post: number; stall: number }[] = [];
for (let round = 0; round < 15; round++) {
  await stall();
  const bridge = await ours.page.run(async () => {
    // No board: the worker refuses it as soon as it has it, and nothing else is counted.
    const text = 'no board '.repeat(20_000_000 / 9);
    const start = performance.now();
    await board.validateScene(new Blob([text]) as never);
    return performance.now() - start;
  });
  const held = await stall();
  const post = await empty.page.run(async () => {
    const text = 'no board '.repeat(20_000_000 / 9);
    const start = performance.now();
    await (await fetch('/', { method: 'POST', body: new Blob([text]) })).text();
    return performance.now() - start;
  });
  posts.push({ bridge, post, stall: held });
}
console.table(posts);
report(
  'A board of 20 MB from the page to the worker that reads it / a plain POST',
  middle(posts.map(({ bridge }) => bridge)) / middle(posts.map(({ post }) => post)),
  1.5,
);
report('Longest time that the core was held up meanwhile', middle(posts.map(({ stall }) => stall)), 20, ' ms');

await Promise.all([ours.stop(), empty.stop()]);
server.close();
rmSync(profiles, { recursive: true, force: true, maxRetries: 5 });
