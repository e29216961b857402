// The window host on an installed Chromium.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Browser, browserFolder, startBrowser } from './browser.ts';
import { systemClipboard } from './clipboard.ts';
import { fileDialogs } from './dialogs.ts';
import { HiddenPage } from './hidden-page.ts';
import type { Answerer, Host, HostWindow, WindowOptions } from './host.ts';
import { usedMemory } from './memory.ts';
import { addressOf, Pages } from './pages.ts';
import { rehearse, reportPort } from './rehearsal.ts';
import { systemScreen } from './screen.ts';
import { userSecrets } from './secrets.ts';
import { startServer } from './server.ts';
import { Surfaces } from './surfaces.ts';
import type { BrowserWindow } from './window.ts';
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
  const [x11, server, folder] = await Promise.all([
    // Watching for windows before the browser can open one.
    headless ? undefined : X11.connect(),
    startServer(join(app, 'pages'), {
      enter: (token, host) => pages.enter(token, host),
      documentReady: () => pages.firstReady.promise,
    }),
    browserFolder(profile),
  ]);
  const surfaces: Surfaces = new Surfaces(x11, headless, () => browser.process.pid);
  const surface = surfaces.expect(first);
  const browser: Browser = startBrowser({
    folder,
    port: server.port,
    address: addressOf(first),
    headless,
    attachable: rehearsal,
  });
  const { devtools } = browser;
  pages = new Pages({
    devtools,
    script: readFileSync(join(app, 'platform/injected.js'), 'utf8'),
    secret: server.secret,
    surfaces,
    answer: options.answer,
    first,
    surface,
  });

  let quitting = false;
  const ended = browser.ended.then(() => {
    const wanted = quitting || !pages.windows.size;
    pages.end();
    server.close();
    return wanted;
  });

  const hidden = new HiddenPage(devtools);
  const windows = () => [...pages.windows.values()];
  const focused = () => windows().find((window) => window.isFocused());
  const over = (parent: HostWindow | undefined) => {
    const window = (parent ?? focused() ?? windows()[0]) as BrowserWindow | undefined;
    return ({ pid }: { pid?: number | undefined }) =>
      void window?.surface.then((surface) => surfaces.adopt(pid, surface));
  };
  const host: Chromium = {
    ended,
    open: (window) => (window === first ? pages.showFirst() : pages.open(window)),
    windows,
    focused,
    serve: server.serve,
    setTheme: (css, marks = {}) => pages.setTheme({ css, marks }),
    async openLink(address) {
      const { default: openInSystem } = await import('open');
      await openInSystem(address);
    },
    memory: () => usedMemory(devtools),
    async quit() {
      quitting = true;
      await devtools.send('Browser.close').catch(() => {});
      await ended;
    },
    dialogs: fileDialogs(over),
    clipboard: systemClipboard(hidden),
    screen: systemScreen(hidden, x11, () => focused()?.pointer() ?? { x: 0, y: 0 }),
    secrets: userSecrets(),
  };
  if (!rehearsal) return host;
  void reportPort(folder);
  return { ...host, ...rehearse(profile) };
}
