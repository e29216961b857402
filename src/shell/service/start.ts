// Starts the online service: opens its data folder, finds its port, and answers requests until it is stopped.

import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { readAssets } from '../../cloud/service/pages/assets.ts';
import { refusalPage } from '../../cloud/service/pages/pages.ts';
import { answerUploads, dropUnfinished, uploadTables } from '../../cloud/service/uploads.ts';
import { copyBeforeUpdate, copyRegularly } from '../../service/copies.ts';
import { afflict, Diagnostics, type Effect } from '../../service/diagnostics.ts';
import { Files } from '../../service/files.ts';
import { largeJson } from '../../service/large-json.ts';
import { Refusal, refusalOf } from '../../service/refusal.ts';
import { json, Reply } from '../../service/reply.ts';
import { incoming } from '../../service/request.ts';
import { router } from '../../service/router.ts';
import { makeSettings, proof, writeSettings } from '../../service/settings.ts';
import { takeSteadyRequests } from '../../service/steady-requests.ts';
import { Store } from '../../service/store.ts';
import { strayTables } from '../../service/strays.ts';
import { Streams } from '../../service/streams.ts';
import type { Service, UploadKind } from '../../service/subject.ts';
import { unreadAnswers } from '../../service/unread.ts';
import { subjects } from './subjects.ts';

const minute = 60_000;

export type ServiceOptions = {
  /** Everything that the service keeps. */
  folder: string;
  /** The built style sheet, script and icons of the pages. */
  assets: string;
  /** The kept one unless named; 0 is any free one, for this time. */
  port?: number | undefined;
  /** Where others reach the service, when HTTPS stands in front of it. The kept one unless named; empty for none. */
  address?: string | undefined;
  /** Switches the diagnostics on, unless others reach the service. */
  diagnostics?: string | undefined;
  /** Ends the service after so many milliseconds in which nobody has used it, unless others reach it. It also gives way to a newer one then. */
  restAfter?: number | undefined;
  /** When this program was built. */
  built?: number;
  now?: () => number;
};

export type Running = {
  readonly service: Service;
  /** Where others reach it. */
  readonly origin: string;
  /** Where this computer alone does. */
  readonly here: string;
  /** Does what is due every hour. */
  tidy(): Promise<void>;
  /** Resolves when the service has ended. */
  readonly ended: Promise<void>;
  stop(): Promise<void>;
};

class PortTaken extends Error {
  constructor(port: number) {
    super(`Another program holds port ${port} of this computer. End it, or name a free one with --port.`);
  }
}

export async function startService({
  folder,
  assets,
  port,
  address: named,
  diagnostics: secret,
  restAfter,
  built = 0,
  now = Date.now,
}: ServiceOptions): Promise<Running> {
  const settings = makeSettings(folder);
  const wished = named ?? settings.address;
  const address = wished && new URL(wished).origin;
  const store = new Store(join(folder, 'service.sqlite'));
  const server = createServer();
  // Longer than applications keep a connection for later, or they would meet closed ones.
  server.keepAliveTimeout = 90_000;
  takeSteadyRequests(server);
  let own: number;
  try {
    const all = [...subjects, { name: 'uploads', tables: uploadTables }, { name: 'strays', tables: strayTables }];
    await copyBeforeUpdate(store, folder, all);
    store.migrate(all);
    own = address ? await listenAgain(port ?? settings.port) : await listen(port ?? settings.port, port === undefined);
    if (own !== settings.port || address !== settings.address)
      writeSettings(folder, { port: own, key: settings.key, ...(address && { address }) });
  } catch (error) {
    server.close();
    store.close();
    throw error;
  }

  const here = `http://127.0.0.1:${own}`;
  const origin = address || here;
  const hosts = new Set([origin, here].map((each) => new URL(each).host));
  const service: Service = {
    origin,
    store,
    files: new Files(folder),
    streams: new Streams(),
    key: Buffer.from(settings.key, 'base64url'),
    assets: readAssets(assets),
    held: (account) => holding.reduce((sum, { held }) => sum + (held?.(account) ?? 0), 0),
    now,
    newId: randomUUID,
  };
  const kinds: Record<string, UploadKind> = Object.assign({}, ...subjects.map(({ uploads }) => uploads?.(service)));
  /** One kind may have several names. */
  const holding = [...new Set(Object.values(kinds))];
  const find = router([...subjects.flatMap(({ handlers }) => handlers(service)), ...answerUploads(service, kinds)]);
  const diagnostics = secret && !address ? new Diagnostics(secret, service.streams) : undefined;
  const noteUnread = unreadAnswers();
  let used = Date.now();
  let busy = 0;

  server.on('request', async (message, response) => {
    busy++;
    response.once('close', () => {
      busy--;
      used = Date.now();
    });
    try {
      await answer(message, response);
    } catch (error) {
      // The caller has gone, or the file has; nobody is left to tell.
      if (!response.destroyed) console.error(error);
      response.destroy();
    }
  });

  async function answer(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const asked = here + message.url;
    const { pathname, searchParams } = new URL(URL.canParse(asked) ? asked : here);
    const method = message.method ?? 'GET';
    const isApi = /^\/(api|auth\/desktop|diagnostics|review\/[^/]+)\//.test(pathname);
    const reply = async (): Promise<Reply> => {
      try {
        // The page that says so needs its style.
        if (!hosts.has(message.headers.host ?? '') && !pathname.startsWith('/assets/'))
          throw new Refusal(421, 'This address is not the online service.');
        if (pathname === '/api/service')
          return json({
            proof: proof(settings, own, searchParams.get('challenge') ?? ''),
            ...(restAfter && { guest: { built, pid: process.pid } }),
          });
        if (diagnostics && pathname.startsWith('/diagnostics/')) return await diagnostics.answer(message, pathname);
        const found = find(method, pathname);
        if (!found) throw new Refusal(found === null ? 405 : 404, 'There is nothing at this address.');
        const value = await found.handler.handle(incoming(message, found.path, searchParams), service);
        return value instanceof Reply ? value : await largeJson(value, message);
      } catch (error) {
        const refusal = refusalOf(error);
        // What has no cause is meant as it is.
        if (refusal.status >= 500 && refusal.cause) console.error(refusal.cause);
        return isApi
          ? json({ error: refusal.message }, refusal.status)
          : refusalPage(service, refusal, message.url ?? '/');
      }
    };
    let effect: Effect | undefined;
    if (diagnostics && isApi && !pathname.startsWith('/diagnostics/')) {
      diagnostics.note(message);
      effect = diagnostics.effect(method, pathname);
    }
    const made = effect ? await afflict(effect, response, reply) : await reply();
    if (!made || response.destroyed) return;
    response.writeHead(made.status, {
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
      ...made.headers,
    });
    await made.write(response);
    noteUnread(response);
  }

  /** Another program may hold the port that was kept; then the service moves once and stays there. */
  async function listen(wanted: number, mayMove: boolean): Promise<number> {
    server.listen(wanted, '127.0.0.1');
    try {
      await once(server, 'listening');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
      if (!mayMove) throw new PortTaken(wanted);
      return listen(wanted + 1, wanted + 1 < settings.port + 20);
    }
    return (server.address() as AddressInfo).port;
  }

  /** A web server leads others to this very port, and would lead them to whoever else is there. */
  async function listenAgain(wanted: number): Promise<number> {
    for (const end = Date.now() + minute; ; await wait(250))
      try {
        return await listen(wanted, false);
      } catch (error) {
        if (!(error instanceof PortTaken) || Date.now() > end) throw error;
      }
  }

  const holdSpareRoom = () => service.files.holdSpareRoom();
  /** One that fails, on a full disk for instance, keeps nobody from the others. */
  async function tidyAll(): Promise<void> {
    const all = [dropUnfinished, ...subjects.flatMap((subject) => subject.tidy ?? []), copyRegularly, holdSpareRoom];
    for (const each of all)
      try {
        await each(service);
      } catch (error) {
        if (!isStopped) console.error(error);
      }
  }
  let isStopped = false;
  let tidying: Promise<void> | undefined;
  const tidy = () => (tidying ??= tidyAll().finally(() => (tidying = undefined)));
  const hourly = [setTimeout(tidy, minute), setInterval(tidy, 60 * minute)];

  let end: () => void;
  const ended = new Promise<void>((resolve) => (end = resolve));
  const rest =
    restAfter &&
    setInterval(
      () => {
        const isNeeded = address || busy || subjects.some((subject) => subject.isNeeded?.(service));
        if ((!isNeeded && Date.now() - used > restAfter) || !existsSync(folder)) void stop();
      },
      Math.min(restAfter, 10_000),
    );

  function stop(): Promise<void> {
    isStopped = true;
    if (rest) clearInterval(rest);
    for (const timer of hourly) clearInterval(timer);
    server.close(() => {
      store.close();
      end();
    });
    server.closeAllConnections();
    return ended;
  }

  return { service, origin, here, tidy, ended, stop };
}
