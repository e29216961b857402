// Starts the browser: one for each profile, without any window of its own but the first.

import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, readlinkSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { ownProfile, settleBrowser } from './browser-settings.ts';
import { Devtools } from './devtools.ts';
import { findBrowser } from './find-browser.ts';
import { takeLock } from './instance.ts';

export type BrowserFolder = {
  folder: string;
  /** For when the browser has ended. */
  leave(): void;
};

/**
 * A folder for this browser alone, since a second one on the same folder would only open its window in the first.
 * Instances that share a profile each get one, and a browser whose core was killed ends within two seconds.
 */
export async function browserFolder(profile: string): Promise<BrowserFolder> {
  // What the pages remember lies in the first. The last run may just be ending, and gives it back in a moment.
  const longestEnd = performance.now() + 3000;
  for (let number = 1; ; number++) {
    const folder = join(profile, number === 1 ? 'browser' : `browser-${number}`);
    mkdirSync(folder, { recursive: true });
    const lock = join(folder, 'core.lock');
    let leave = takeLock(lock);
    for (; !leave && performance.now() < longestEnd; leave = takeLock(lock)) await wait(50);
    if (!leave) continue;
    const end = performance.now() + 5000;
    while (isInUse(folder) && performance.now() < end) await wait(50);
    return { folder, leave };
  }
}

/** The browser's own mark: a link to the computer's name and the process, or on Windows a file that goes with it. */
function isInUse(folder: string): boolean {
  if (process.platform === 'win32') return existsSync(join(folder, 'lockfile'));
  try {
    process.kill(Number(readlinkSync(join(folder, 'SingletonLock')).replace(/^.*-/, '')), 0);
    return true;
  } catch {
    return false;
  }
}

export type BrowserStart = {
  folder: string;
  port: number;
  /** Pages find no other port of 127.0.0.1 than this one. */
  door: number;
  address: string;
  isDark?: boolean | undefined;
  headless: boolean;
  /** Lets test programs attach to the running windows; never on a user's own profile. */
  attachable?: boolean;
};
export type Browser = {
  devtools: Devtools;
  process: ChildProcess;
  ended: Promise<void>;
  /** Resolves when it has ended, of itself or not. */
  close(): Promise<void>;
  /** Whether a page that breaks out of the browser is still locked in. */
  hasSandbox: boolean;
};

export function startBrowser({ folder, port, door, address, isDark, headless, attachable }: BrowserStart): Browser {
  settleBrowser(folder);
  // The last run's port; a test program would believe it.
  rmSync(join(folder, 'DevToolsActivePort'), { force: true });
  // What GTK's theme has for a background is all that a window shows until its page is there.
  const look = isDark && process.platform === 'linux' ? { GTK_THEME: 'Adwaita:dark' } : {};
  return spawnBrowser(
    folder,
    [
      // Else it would go on with the one used last, which may be a site's.
      `--profile-directory=${ownProfile}`,
      `--app=${address}`,
      // Our own addresses are the only ones there are: whatever a widget tries, its words get no further.
      `--host-resolver-rules=MAP *.localhost:80 127.0.0.1:${port}, MAP 127.0.0.1:${door} 127.0.0.1:${door}, MAP * ~NOTFOUND`,
      // Keeps the bar away that would warn of the rules above in every window.
      '--test-type',
      '--hide-crash-restore-bubble',
      // WebRtcHideLocalIpsWithMdns would hide this computer's addresses behind names, which the rule above lets nobody
      // look up: pages of ours could not call each other. Frames can't connect to anybody; see page/frame.ts.
      // DestroyProfileOnBrowserClose would have the profile of a site loaded anew for each of its windows.
      '--disable-features=MediaRouter,WebRtcHideLocalIpsWithMdns,DestroyProfileOnBrowserClose',
      // Lets a page forbid its frames to take the keyboard's focus by themselves.
      '--enable-blink-features=BlockingFocusWithoutUserActivation',
      '--disable-pinch',
      '--autoplay-policy=no-user-gesture-required',
      ...(headless ? ['--headless=new', '--screen-info={2560x1440}'] : []),
      // A test's camera and microphone show and say something of their own.
      ...(attachable ? ['--remote-debugging-port=0', '--use-fake-device-for-media-stream'] : []),
    ],
    look,
  );
}

/** In milliseconds. One that has lost the line to us, or hangs, doesn't end by itself. */
const longestEnd = 5000;

/** A browser that minds its own business, with all that it keeps in `folder`. It ends when its core does. */
export function spawnBrowser(folder: string, wishes: readonly string[], look: NodeJS.ProcessEnv = {}): Browser {
  const asRoot = process.platform === 'linux' && process.getuid?.() === 0;
  const path = findBrowser();
  const browser = spawn(
    path,
    [
      '--remote-debugging-pipe',
      `--user-data-dir=${folder}`,
      '--no-first-run',
      '--no-default-browser-check',
      // Nobody knows of a browser here, whose own complaints about a full disk would cover the board.
      '--noerrdialogs',
      '--disable-extensions',
      '--disable-sync',
      '--disable-component-update',
      '--disable-background-networking',
      '--password-store=basic',
      // Without these, a window that another one covers stops its frames and videos.
      '--disable-backgrounding-occluded-windows',
      '--disable-renderer-backgrounding',
      '--disable-background-timer-throttling',
      ...(asRoot ? ['--no-sandbox'] : []),
      ...wishes,
    ],
    {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: { ...look, ...process.env },
      // A group of its own: Ctrl+C in the terminal would end the pages before they are saved.
      detached: process.platform !== 'win32',
    },
  );
  const devtools = new Devtools(browser.stdio[3] as Writable, browser.stdio[4] as Readable);
  const ended = new Promise<void>((resolve) => {
    browser.once('exit', () => resolve());
    browser.once('error', () => resolve());
  });
  void Promise.race([ended, devtools.cut]).then(() =>
    devtools.end(`${path}, which shows Quillfen's windows, has ended.`),
  );
  async function close(): Promise<void> {
    devtools.send('Browser.close').catch(() => browser.kill());
    await Promise.race([ended, wait(longestEnd, undefined, { ref: false })]);
    browser.kill('SIGKILL');
    await ended;
  }
  return { devtools, process: browser, ended, close, hasSandbox: !asRoot };
}
