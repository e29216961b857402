// Windows in a browser profile of their own, where the cookies and the storage of a site are kept apart. The browser
// opens such a window when it is started once more on the same folder, which only hands the wish to the running one.

import { spawn } from 'node:child_process';
import { connect } from 'node:net';
import { join } from 'node:path';
import { settleBrowser, throughGate } from './browser-settings.ts';
import type { Devtools } from './devtools.ts';
import { findBrowser } from './find-browser.ts';

export class SiteProfiles {
  readonly #devtools: Devtools;
  readonly #folder: string;
  readonly #headless: boolean;
  readonly #settled = new Set<string>();

  constructor(devtools: Devtools, folder: string, headless: boolean) {
    this.#devtools = devtools;
    this.#folder = folder;
    this.#headless = headless;
  }

  /** The new window announces itself like any other. */
  async open(partition: string, address: string): Promise<void> {
    // Without a display the browser knows only profiles that it forgets.
    if (this.#headless) await this.#openForgetful(address);
    else await this.#wish(partition, `--app=${address}`);
  }

  /** Has the browser read the profile. It keeps it, and the next window need not wait for that. */
  async prepare(partition: string): Promise<void> {
    if (!this.#headless) await this.#wish(partition, '--no-startup-window');
  }

  async #wish(partition: string, ...wishes: string[]): Promise<void> {
    const profile = `site-${partition}`;
    // Later, the running browser has its own copy.
    if (!this.#settled.has(profile)) settleBrowser(this.#folder, profile);
    this.#settled.add(profile);
    // The last one keeps a bar with warnings away; see browser.ts.
    const wish = [`--profile-directory=${profile}`, ...wishes, '--test-type'];
    await this.#hand(wish).catch(() => {
      spawn(findBrowser(), [`--user-data-dir=${this.#folder}`, ...wish], { stdio: 'ignore' }).on('error', () => {});
    });
  }

  /** What a second browser would say to the first, which saves the time to start it. Not on Windows. */
  #hand(wish: string[]): Promise<void> {
    return new Promise((resolve, reject) => {
      const socket = connect(join(this.#folder, 'SingletonSocket'));
      let answer = '';
      socket.on('data', (data) => (answer += data));
      socket.on('error', reject);
      socket.on('end', () => (answer === 'ACK' ? resolve() : reject(new Error(answer))));
      socket.end(['START', process.cwd(), 'quillfen', ...wish].join('\0'));
    });
  }

  async #openForgetful(url: string): Promise<void> {
    const { server: proxyServer, bypass_list: proxyBypassList } = throughGate;
    const context = await this.#devtools.send('Target.createBrowserContext', { proxyServer, proxyBypassList });
    await this.#devtools.send('Target.createTarget', { url, newWindow: true, ...context });
  }
}
