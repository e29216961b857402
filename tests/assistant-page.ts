// The assistant's page as it was built, before its own server and engine (assistant-core.ts). It stands in a frame, as it
// does above the board, or alone, as in its own window.

import { rmSync } from 'node:fs';
import { mkdir, mkdtemp } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Frame, Page } from 'playwright-core';
// @ts-expect-error: the build is plain JavaScript, so that a fresh clone can run it.
import { buildOnePage } from '../scripts/build.mjs';
import { type AssistantCore, startAssistantCore } from './assistant-core.ts';
import { openBrowser } from './page.ts';

type Told = {
  type: string;
  state?: Record<string, unknown>;
  expanded?: boolean;
  press?: { type: string; key: string };
};

export type AssistantPage = {
  core: AssistantCore;
  /** Holds the frame, or is the assistant's page itself. */
  page: Page;
  assistant: Page | Frame;
  /** What the frame has told the board, by the messages' types without "quillfen-". */
  told(type: string): Promise<Told[]>;
  tell(message: object): Promise<void>;
  stop(): Promise<void>;
};

const size = { width: 560, height: 410 };

let built: Promise<string> | undefined;

async function build(): Promise<string> {
  const cache = join(process.cwd(), '.cache');
  await mkdir(cache, { recursive: true });
  const folder = await mkdtemp(join(cache, 'assistant-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  await buildOnePage('assistant', folder);
  return join(folder, 'pages/assistant');
}

/** `prepare` runs before the page is opened. */
export async function openAssistant({
  framed = false,
  viewport = size,
  prepare = (_: AssistantCore): unknown => undefined,
} = {}): Promise<AssistantPage> {
  built ??= build();
  const core = await startAssistantCore(await built);
  await prepare(core);
  const page = await (await openBrowser()).newPage({ viewport });
  page.on('pageerror', (error) => console.error(error));
  if (framed) await openFramed(page, core.url);
  else await page.goto(core.url);
  const assistant = framed ? page.frames()[1]! : page;
  await assistant.waitForSelector('#prompt:enabled');
  return {
    ...{ core, page, assistant },
    told: (type) => page.evaluate((type) => heard.filter((message) => message.type === `quillfen-${type}`), type),
    tell: (message) =>
      page.evaluate((message) => document.querySelector('iframe')!.contentWindow!.postMessage(message, '*'), message),
    async stop() {
      await page.close();
      await core.stop();
    },
  };
}

declare const heard: { type: string }[];

/** Another origin on this computer, as the board is: the browser lets no other page reach it. */
async function openFramed(page: Page, url: string): Promise<void> {
  const server = createServer((_, response) =>
    response.setHeader('Content-Type', 'text/html').end(
      `<!doctype html><style>body { margin: 0 } iframe { width: 100vw; height: 100vh; border: 0 }</style>
      <script>
        heard = [];
        addEventListener('message', ({ data, source }) => {
          heard.push(data);
          if (data.type === 'quillfen-focus') source.postMessage({ type: 'quillfen-caught-up' }, '*');
        });
      </script>
      <iframe sandbox="allow-scripts allow-same-origin" src="${url}"></iframe>`,
    ),
  );
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  server.close();
}
