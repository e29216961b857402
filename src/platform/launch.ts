// Starts the browser, which takes longer than everything else together. So as little as possible is loaded before it,
// and the application meanwhile.

import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { addressOf } from './addresses.ts';
import { type Browser, browserFolder, startBrowser } from './browser.ts';
import type { WindowOptions } from './host.ts';
import { withResolvers } from './page-link.ts';

export type LaunchOptions = {
  /** The browser keeps local storage and caches in a folder of its own in it. */
  profile: string;
  /** The window that the browser starts with. */
  first: Pick<WindowOptions, 'page' | 'frame'>;
  /** So are windows that have nothing to show yet, on Linux. */
  isDark?: boolean;
  headless: boolean;
  /** For tests: their program attaches to the running windows and answers file dialogs. */
  rehearsal: boolean;
};

export type Launched = LaunchOptions & {
  browser: Browser;
  folder: string;
  loopback: Loopback;
};

export async function launch(options: LaunchOptions): Promise<Launched> {
  const { profile, first, isDark, headless, rehearsal } = options;
  const [loopback, folder] = await Promise.all([listen(), browserFolder(profile)]);
  const { port } = loopback;
  const browser = startBrowser({ folder, port, address: addressOf(first), isDark, headless, attachable: rehearsal });
  return { ...options, browser, folder, loopback };
}

/** The port that only this computer reaches. Requests wait until somebody answers them. */
export type Loopback = { readonly server: Server; readonly port: number; answer(listener: RequestListener): void };

export async function listen(): Promise<Loopback> {
  const { promise: answering, resolve: answer } = withResolvers<RequestListener>();
  const server = createServer(async (request, response) => (await answering)(request, response));
  await new Promise<void>((resolve, reject) => {
    // For good: later, a request that can't be taken must not end the application.
    server.on('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  return { server, port: (server.address() as AddressInfo).port, answer };
}
