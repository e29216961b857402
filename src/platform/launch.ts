// Starts the browser, which takes longer than everything else together. So as little as possible is loaded before it,
// and the application meanwhile.

import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { addressOf } from './addresses.ts';
import { type Browser, browserFolder, startBrowser } from './browser.ts';
import type { Host, WindowOptions } from './host.ts';
import { withResolvers } from './with-resolvers.ts';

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
  door: Door;
};

export async function launch(options: LaunchOptions): Promise<Launched> {
  const { profile, first, isDark, headless, rehearsal } = options;
  const [loopback, door, { folder, leave }] = await Promise.all([listen(), makeDoor(), browserFolder(profile)]);
  const ports = { port: loopback.port, door: door.port };
  const browser = startBrowser({
    folder,
    ...ports,
    address: addressOf(first),
    isDark,
    headless,
    attachable: rehearsal,
  });
  void browser.ended.then(leave);
  return { ...options, browser, folder, loopback, door };
}

/** The port that only this computer reaches. Requests wait until somebody answers them. */
export type Loopback = Served & { answer(listener: RequestListener): void };
type Served = { readonly server: Server; readonly port: number; close(): void };

export async function listen(): Promise<Loopback> {
  const { promise: answering, resolve: answer } = withResolvers<RequestListener>();
  return { ...(await serve(async (request, response) => (await answering)(request, response))), answer };
}

/** The only other port of this computer that pages find, for what a part of the application serves by itself. */
export type Door = { readonly port: number; open: Host['openDoor']; close(): void };

async function makeDoor(): Promise<Door> {
  const nobody: RequestListener = (_, response) => response.writeHead(503).end();
  let answer = nobody;
  const { server, port, close } = await serve((request, response) => answer(request, response));
  return {
    port,
    open(listener) {
      if (answer !== nobody) throw new Error('Somebody else serves this port.');
      answer = listener;
      const leave = (): void => {
        if (answer !== listener) return;
        answer = nobody;
        server.closeAllConnections();
      };
      return { port, close: leave };
    },
    close,
  };
}

async function serve(listener: RequestListener): Promise<Served> {
  const server = createServer(listener);
  await new Promise<void>((resolve, reject) => {
    // For good: later, a request that can't be taken must not end the application.
    server.on('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  const close = (): void => {
    server.close();
    server.closeAllConnections();
  };
  return { server, port: (server.address() as AddressInfo).port, close };
}
