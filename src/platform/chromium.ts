// The window host on an installed Chromium.

import type { ChildProcess } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { systemClipboard } from './clipboard.ts';
import { watchOver } from './costs.ts';
import { fileDialogs } from './dialogs.ts';
import { answerFileFields } from './file-fields.ts';
import { HiddenPage } from './hidden-page.ts';
import type { Answerer, Host, HostWindow, WindowOptions } from './host.ts';
import { usedMemory } from './memory.ts';
import { systemNotices } from './notices.ts';
import { Pages } from './pages.ts';
import { rehearse, reportPort } from './rehearsal.ts';
import { systemScreen } from './screen.ts';
import { userSecrets } from './secrets.ts';
import { answerPort } from './server.ts';
import { systemSharing } from './sharing.ts';
import { SiteProfiles } from './site-profiles.ts';
import type { Watched } from './surfaces.ts';
import { drawingTrials } from './trials.ts';
import { openUnseenPage } from './unseen-page.ts';

import type { BrowserWindow } from './window.ts';

export type ChromiumOptions = {
  /** The folder that the build writes: its pages and the script for them. */
  app: string;
  /** The window that the browser was launched with; `open` hands it over when everything else is ready. */
  first: WindowOptions;
  answer: Answerer;
};

export type Chromium = Host & {
  /** Resolves when the browser has ended: true if that was wanted, false if it died. */
  readonly ended: Promise<boolean>;
};

/** The browser itself would say so in every window. */
const noSandbox =
  'Quillfen runs as root, where the browser has no sandbox: a harmful page could reach the whole computer. Start it as an ordinary user.';

/**
 * Joins the parts around a browser that is already running. Several of them need each other, so
 * they are tied by closures that look up `pages` or `host` only when called; none of these may be
 * called before this function has assigned both.
 */
export function hostOn(launched: Watched, { app, first, answer }: ChromiumOptions): Chromium {
  const { browser, loopback, surfaces, surface } = launched;
  const { devtools } = browser;
  // Comes before `pages`, which needs the server's secret. The callbacks name `pages` ahead of its
  // declaration, which works because requests are handled only after this function has returned.
  const server = answerPort(loopback, join(app, 'pages'), {
    enter: (token, host) => pages.enter(token, host),
    documentReady: () => pages.documentReady(),
    isOpen: (door) => pages.isOpen(door),
  });
  const read = (script: string) => readFileSync(join(app, 'platform', script), 'utf8');
  const profiles = new SiteProfiles(devtools, launched.folder, launched.headless);
  const watch = watchOver(devtools);
  const pages = new Pages({
    devtools,
    watch,
    script: read('injected.js'),
    // Read from the disk whenever it is asked for, unlike the script above, which is read once at
    // the start.
    siteScript: () => read('site.js'),
    profiles,
    secret: server.secret,
    surfaces,
    answer,
    // Goes through `host` rather than straight to the function below, so that it follows whatever
    // a rehearsal lays over the host's members.
    openLink: (address) => host.openLink(address),
    first,
    surface,
  });

  let quitting = false;
  // Settles how the browser's end is judged, then closes what depended on it. A browser killed by
  // a signal has the exit code null, so with a window still open and no `quit` before it, the
  // result is false.
  const ended = browser.ended.then(() => {
    // It ends by itself with its last window.
    const wanted = quitting || !pages.windows.size || browser.process.exitCode === 0;
    pages.end();
    server.close();
    launched.door.close();
    return wanted;
  });

  const hidden = new HiddenPage(devtools);
  const windows = () => [...pages.windows.values()];
  const focused = () => windows().find((window) => window.isFocused());
  // Finds the window that a helper program belongs to: the given parent, else the focused one,
  // else the first. It is chosen right away, but its surface may come later, and the program
  // doesn't wait for it. Without any window nothing is adopted.
  const over = (parent: HostWindow | undefined) => {
    const window = (parent ?? focused() ?? windows()[0]) as BrowserWindow | undefined;
    return (program: ChildProcess) => void window?.surface.then((surface) => surfaces.adopt(program, surface));
  };
  const screen = systemScreen(hidden, surfaces.desktop, () => focused()?.pointer() ?? { x: 0, y: 0 });
  const openLink = async (address: string): Promise<void> => {
    const { default: openInSystem } = await import('open');
    await openInSystem(address);
  };
  const host: Chromium = {
    ended,
    async open(window) {
      // Compared by identity: only the very object given as `first` gets the window that the
      // browser was launched with. A copy with equal fields would open another one.
      if (window === first) {
        const shown = await pages.showFirst();
        if (!browser.hasSandbox && !launched.rehearsal) console.warn(noSandbox);
        return shown;
      }
      // The browser would put it into the profile used last.
      if (window.site || window.hosts) await hidden.ready();
      return pages.open(window);
    },
    async prepareSite(partition) {
      await hidden.ready();
      await profiles.prepare(partition);
    },
    windows,
    focused,
    serve: server.serve,
    openDoor: launched.door.open,
    setTheme: (css, marks = {}, siteCss = '') => pages.setTheme({ css, marks, siteCss }),
    openLink,
    notice: systemNotices(hidden),
    openUnseen: (page) => openUnseenPage(devtools, watch, page),
    async openPrivately(page) {
      const { openPrivatePage } = await import('./private-page.ts');
      return openPrivatePage(page);
    },
    drawings: drawingTrials(devtools, watch, server.parcels),
    memory: () => usedMemory(devtools),
    async quit() {
      // Set before closing, since `close` may have to kill the browser, and that would otherwise
      // count as a death.
      quitting = true;
      await browser.close();
      // Waits for the host's own `ended` as well, so the pages, the server and the door have been
      // told to close by the time `quit` resolves.
      await ended;
    },
    dialogs: fileDialogs(over),
    clipboard: systemClipboard(hidden, server.parcels),
    screen,
    sharing: systemSharing({ devtools, screen, surfaces, windows, openLink }),
    secrets: userSecrets(undefined, launched.profile),
  };
  // Changes the same object instead of making a new one, so closures that already hold `host` see
  // the replaced members too.
  if (launched.rehearsal) {
    void reportPort(launched.folder);
    Object.assign(
      host,
      rehearse(launched.profile, () => windows()[0]!),
    );
  }
  answerFileFields({ devtools, host, windowOf: (session) => pages.around(session) });
  return host;
}
