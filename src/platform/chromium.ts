// The window host on an installed Chromium.

import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import openInSystem from 'open';
import { type Browser, startBrowser } from './browser.ts';
import type { Answerer, Clipboard, Dialogs, Host, Screen, Secrets, WindowOptions } from './host.ts';
import { addressOf, Pages } from './pages.ts';
import { rehearse, reportPort } from './rehearsal.ts';
import { startServer } from './server.ts';

export type ChromiumOptions = {
  /** The folder that the build writes: its pages and the script for them. */
  app: string;
  /** Where the browser keeps what belongs to this user: local storage and caches. */
  folder: string;
  /** The page of the first window, which the browser starts with. */
  first: string;
  answer: Answerer;
  headless?: boolean;
  /** For tests: their program attaches to the running windows and answers file dialogs. */
  rehearsal?: boolean;
};

/** Starts the browser at once; the first `open` takes over its first window. */
export async function startChromium(options: ChromiumOptions): Promise<Host & { readonly ended: Promise<void> }> {
  let pages: Pages;
  const server = await startServer(join(options.app, 'pages'), {
    enter: (token, host) => pages.enter(token, host),
    documentReady: () => pages.firstReady.promise,
  });
  mkdirSync(options.folder, { recursive: true });
  const browser: Browser = startBrowser({
    folder: options.folder,
    port: server.port,
    address: addressOf({ page: options.first }),
    headless: options.headless ?? false,
    attachable: options.rehearsal ?? false,
  });
  const openLink = (address: string) => void openInSystem(address).catch(() => {});
  pages = new Pages({
    devtools: browser.devtools,
    script: readFileSync(join(options.app, 'platform/injected.js'), 'utf8'),
    secret: server.secret,
    answer: options.answer,
    openLink: () => {},
  });
  await pages.start();
  const rehearsed = options.rehearsal ? rehearse() : undefined;
  if (rehearsed) void reportPort(options.folder);
  void browser.ended.then(() => server.close());

  let first = true;
  const unavailable = (what: string) => () => Promise.reject(new Error(`${what} is not available yet.`));
  return {
    ended: browser.ended,
    async open(window: WindowOptions) {
      if (!first) return pages.open(window);
      first = false;
      return pages.openFirst(window);
    },
    windows: () => [...pages.windows.values()],
    focused: () => [...pages.windows.values()].find((window) => window.isFocused()),
    serve: server.serve,
    setTheme: (css, marks = {}) => pages.setTheme(css, marks),
    openLink: async (address) => openLink(address),
    memory: async () => process.memoryUsage().rss,
    async quit() {
      await browser.devtools.send('Browser.close').catch(() => {});
      await browser.ended;
    },
    dialogs: rehearsed?.dialogs ?? ({ open: unavailable('x'), save: unavailable('x') } as Dialogs),
    clipboard: rehearsed?.clipboard ?? ({} as Clipboard),
    screen: {} as Screen,
    secrets: {} as Secrets,
  };
}
