// The window host on an installed Chromium.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import openInSystem from 'open';
import { type Browser, browserFolder, startBrowser } from './browser.ts';
import type { Answerer, Clipboard, Dialogs, Host, Screen, Secrets, WindowOptions } from './host.ts';
import { addressOf, Pages } from './pages.ts';
import { rehearse, reportPort } from './rehearsal.ts';
import { startServer } from './server.ts';
import { Surfaces } from './surfaces.ts';
import { X11 } from './x11.ts';

export type ChromiumOptions = {
  /** The folder that the build writes: its pages and the script for them. */
  app: string;
  /** The profile folder. The browser keeps local storage and caches in a folder of its own in it. */
  profile: string;
  /** The first window. The browser starts with it, and `open` hands it over when everything else is ready. */
  first: WindowOptions;
  answer: Answerer;
  headless?: boolean;
  /** For tests: their program attaches to the running windows and answers file dialogs. */
  rehearsal?: boolean;
};

export type Chromium = Host & {
  /** Resolves when the browser has ended: true if that was wanted, false if it died. */
  readonly ended: Promise<boolean>;
};

export async function startChromium(options: ChromiumOptions): Promise<Chromium> {
  const { app, profile, first, headless = false, rehearsal = false } = options;
  let pages: Pages;
  const server = await startServer(join(app, 'pages'), {
    enter: (token, host) => pages.enter(token, host),
    documentReady: () => pages.firstReady.promise,
  });
  const folder = await browserFolder(profile);
  // Watching for windows before the browser can open one.
  const x11 = headless ? undefined : await X11.connect();
  const surfaces: Surfaces = new Surfaces(x11, headless, () => browser.process.pid);
  const surface = surfaces.expect(first);
  const browser: Browser = startBrowser({
    folder,
    port: server.port,
    address: addressOf(first),
    headless,
    attachable: rehearsal,
  });
  const openLink = (address: string) => void openInSystem(address).catch(() => {});
  pages = new Pages({
    devtools: browser.devtools,
    script: readFileSync(join(app, 'platform/injected.js'), 'utf8'),
    secret: server.secret,
    surfaces,
    answer: options.answer,
    openLink: () => {},
  });
  await pages.start();
  const rehearsed = rehearsal ? rehearse() : undefined;
  if (rehearsed) void reportPort(folder);
  let quitting = false;
  const ended = browser.ended.then(() => {
    const wanted = quitting || !pages.windows.size;
    pages.end();
    server.close();
    return wanted;
  });

  const unavailable = (what: string) => () => Promise.reject(new Error(`${what} is not available yet.`));
  return {
    ended,
    open: (window) => (window === first ? pages.openFirst(first, surface) : pages.open(window)),
    windows: () => [...pages.windows.values()],
    focused: () => [...pages.windows.values()].find((window) => window.isFocused()),
    serve: server.serve,
    setTheme: (css, marks = {}) => pages.setTheme({ css, marks }),
    openLink: async (address) => openLink(address),
    memory: async () => process.memoryUsage().rss,
    async quit() {
      quitting = true;
      await browser.devtools.send('Browser.close').catch(() => {});
      await browser.ended;
    },
    dialogs: rehearsed?.dialogs ?? ({ open: unavailable('x'), save: unavailable('x') } as Dialogs),
    clipboard: rehearsed?.clipboard ?? ({} as Clipboard),
    screen: {} as Screen,
    secrets: {} as Secrets,
  };
}
