// The host of boards: a process of its own that goes on when the application has ended. It listens on this computer
// alone; whoever invites people from elsewhere has an HTTPS address lead here.

import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { type Fields, fields, isText, isWithin } from '../../model/reading.ts';
import { largeJson } from '../../service/large-json.ts';
import { Lasting } from '../../service/lasting.ts';
import { Pace } from '../../service/pace.ts';
import { isDiskFull } from '../../service/refusal.ts';
import { file, Reply } from '../../service/reply.ts';
import { readBytes, senderOf } from '../../service/request.ts';
import { proof, writeForOwner } from '../../service/settings.ts';
import { takeSteadyRequests } from '../../service/steady-requests.ts';
import { readStrange } from '../../service/strange-json.ts';
import { unreadAnswers } from '../../service/unread.ts';
import {
  type HostMessage,
  hostEnds,
  isId,
  largestMedium,
  largestMessage,
  type Member,
  mediumPart,
  protocolVersion,
  usualPort,
} from '../wire.ts';
import { hash, requireEditor, Store, token } from './store.ts';

/** `id` tells clients whose host answers, and `admin` proves it; whoever can read that may host boards here, and stop it. */
type Config = { id: string; admin: string };
/** `sent` and `received` are bytes at the last beat, `isBehind` says that more was to be sent then. */
type Connection = {
  socket: WebSocket;
  line: Socket;
  member: Member;
  sent: number;
  received: number;
  isBehind: boolean;
};

/** In bytes. */
const largestRequest = 4 * 1024 * 1024;
/** Strangers send it. */
const longestRedeem = 4096;
/** Each connection begins with the whole board, and words wait behind it. In bytes, from where on that is worth while. */
const perMessageDeflate = { threshold: 16 * 1024, serverNoContextTakeover: true, clientNoContextTakeover: true };
/** What viewers say of themselves, in bytes. Everybody waits while a message is read. */
const largestLook = 64 * 1024;
/** Who has fallen this far behind has to come back and read the board anew: all of it stands in memory. */
const longestQueue = 256 * 1024 * 1024;
/** In milliseconds. */
const heartbeat = 30_000;
const minute = 60_000;
/** By this the other side knows why its line was closed. */
const tooMuchSaid = 1008;
const patience = 5000;
const goodbye = 500;
/** Nobody sends a list again after that. */
const memory = 5 * minute;
/** Of one member. Each is sent the whole board; a line that was lost may seem open for a while. */
const mostConnections = 3;
/** Messages of one member: everybody on the board hears of most. To come in counts as many, since all of the board is sent. */
const talking = { atOnce: 1000, every: 10, aDay: Number.POSITIVE_INFINITY };
const comingIn = 100;
/** From one address, in a minute. */
const mostAttempts = 20;

const headers = { 'Cache-Control': 'no-store', 'X-Content-Type-Options': 'nosniff' };
const json = (value: unknown, status = 200): Reply =>
  new Reply(status, { 'Content-Type': 'application/json' }, JSON.stringify(value));

const signIn = ({ headers }: IncomingMessage): string => (headers.authorization ?? '').replace(/^Bearer /, '');

export async function start({ directory, port = usualPort }: { directory: string; port?: number }) {
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const store = new Store(directory);
  const connections = new Set<Connection>();
  const redeems = attempts();
  const pace = new Pace(talking);
  const noteUnread = unreadAnswers();
  const run = randomUUID();
  const server = createServer();
  // Longer than applications keep a connection for later, or they would meet closed ones.
  server.keepAliveTimeout = 90_000;
  takeSteadyRequests(server);
  const ownPort = (): number => (server.address() as AddressInfo).port;
  const live = new WebSocketServer({ noServer: true, maxPayload: largestMessage, perMessageDeflate });
  const looking = new WebSocketServer({ noServer: true, maxPayload: largestLook, perMessageDeflate });
  let config: Config;
  try {
    config = makeConfig(join(directory, 'host.json'));
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(port, '127.0.0.1', resolve);
    });
  } catch (error) {
    store.close();
    throw error;
  }

  const forAll: Readonly<Record<string, (message: IncomingMessage) => unknown>> = {
    'GET /health': ({ url }) => ({
      ...{ service: 'pelliton', version: protocolVersion, id: config.id },
      proof: proof({ key: config.admin }, ownPort(), new URL(`http://host${url}`).searchParams.get('challenge') ?? ''),
    }),
    'POST /stop': (message) => {
      requireAdmin(message);
      return new Reply(200, { 'Content-Type': 'application/json' }, (response) => {
        response.once('close', () => void close());
        response.end('{"ok":true}');
      });
    },
    'POST /create': async (message) => {
      requireAdmin(message);
      const { name, user } = await readBody(message);
      return store.create(name, user);
    },
    'POST /redeem': async (message) => {
      // Everybody from elsewhere comes through one web server: a stranger must not use up the attempts of all.
      redeems(senderOf(message, { origin: '' }));
      const { invite, name, guest } = await readBody(message, longestRedeem);
      const known = isText(guest, 100) && guest ? hash(`${guest} ${invite}`) : undefined;
      const before = known && admitted.get(known);
      if (before) return before.answer;
      const answer = store.redeem(invite, name);
      if (known) admitted.set(known, { answer, until: Date.now() + memory }, Date.now());
      return answer;
    },
  };

  /** Who has come in lately, by what the guest's application calls itself: its answer may have been lost. */
  const admitted = new Lasting<{ answer: ReturnType<Store['redeem']>; until: number }>();

  const forMembers: Readonly<Record<string, (member: Member, message: IncomingMessage) => unknown>> = {
    'GET /board': (member, message) => largeJson({ ...store.board(member), member }, message),
    'POST /invite': async (member, message) => ({ invite: store.invite(member, (await readBody(message))['role']) }),
    'GET /people': (member) => store.people(member),
    'GET /storage': (member) => store.storage(member),
    'POST /cleanup': async (member, message) => {
      const { ids } = await readBody(message);
      const removed = store.cleanup(member, ids);
      tell(member.board, { type: 'removed', ids: ids as string[] });
      return { removed };
    },
  };

  async function answer(message: IncomingMessage): Promise<unknown> {
    const { method } = message;
    const { pathname } = new URL(`http://host${message.url}`);
    const route = `${method} ${pathname}`;
    if (Object.hasOwn(forAll, route)) return forAll[route]!(message);
    const member = store.authenticate(signIn(message));
    if (Object.hasOwn(forMembers, route)) return forMembers[route]!(member, message);
    const [, id] = /^\/assets\/([^/]*)$/.exec(pathname) ?? [];
    if (isId(id) && method === 'PUT') return takeMedium(member, id, message);
    const [, ofPart, from] = /^\/assets\/([^/]*)\/(\d+)$/.exec(pathname) ?? [];
    if (isId(ofPart) && method === 'PUT') return takeMedium(member, ofPart, message, Number(from));
    if (isId(id) && method === 'GET') return giveMedium(store.asset(member, id).file, message);
    return json({ error: 'Not found.' }, 404);
  }

  /** Each stands in memory while it comes, so a member has one. Whoever sends again has lost the line of the first. */
  const arriving = new Map<string, IncomingMessage>();

  /** All of it, or the part that begins there. */
  async function takeMedium(member: Member, id: string, message: IncomingMessage, from?: number): Promise<unknown> {
    requireEditor(member.role);
    arriving.get(member.id)?.destroy();
    arriving.set(member.id, message);
    message.once('close', () => {
      if (arriving.get(member.id) === message) arriving.delete(member.id);
    });
    const { 'x-asset-name': name, 'x-asset-type': type, 'x-asset-extension': extension } = message.headers;
    const info = { id, name: decodeURIComponent(String(name ?? '')), type, extension };
    const size = Number(message.headers['x-asset-size']);
    if (from !== undefined && !isWithin(size, from + 1, largestMedium)) throw tooLarge();
    const bytes = await readBytes(message, from === undefined ? largestMedium : mediumPart, tooLarge());
    if (from === undefined) store.addAsset(member, info, bytes);
    return { ok: true, ...(from !== undefined && { received: store.addPart(member, info, { from, size }, bytes) }) };
  }

  function requireAdmin(message: IncomingMessage): void {
    if (hash(String(message.headers['x-host-secret'] ?? '')) !== hash(config.admin))
      throw new Error('Host authorization required.');
  }

  server.on('request', async (message: IncomingMessage, response: ServerResponse) => {
    try {
      const value = await answer(message).catch((error) => json({ error: sentence(error) }, 400));
      const reply = value instanceof Reply ? value : json(value);
      response.writeHead(reply.status, { ...headers, ...reply.headers });
      await reply.write(response);
      noteUnread(response);
    } catch {
      // The caller has gone, or the file has.
      response.destroy();
    }
  });

  server.on('upgrade', (message: IncomingMessage, socket: Duplex, head: Buffer) => {
    socket.on('error', () => {});
    try {
      if (message.url !== '/live') throw new Error('Not found.');
      const member = store.authenticate(signIn(message));
      if (!pace.tryTake(member.id, Date.now(), comingIn)) {
        socket.end('HTTP/1.1 429 Too Many Requests\r\nConnection: close\r\n\r\n');
        return;
      }
      const lines = member.role === 'viewer' ? looking : live;
      lines.handleUpgrade(message, socket, head, (opened) => connect(opened, message.socket, member));
    } catch {
      socket.end('HTTP/1.1 401 Unauthorized\r\nConnection: close\r\n\r\n');
    }
  });

  function connect(socket: WebSocket, line: Socket, member: Member): void {
    const connection: Connection = { socket, line, member, sent: 0, received: -1, isBehind: false };
    const before = [...connections].filter((each) => each.member.id === member.id);
    for (const each of before.slice(0, 1 - mostConnections)) each.socket.terminate();
    connections.add(connection);
    socket.on('error', () => {});
    socket.on('close', () => {
      connections.delete(connection);
      tellWhoIsThere(member.board);
    });
    socket.on('message', (data) => {
      if (socket.readyState !== socket.OPEN) return;
      if (!pace.tryTake(member.id, Date.now())) {
        socket.close(tooMuchSaid, 'That was too much at once.');
        return;
      }
      try {
        hear(connection, fields(readStrange(data as Buffer)));
      } catch (error) {
        send(connection, { type: 'error', error: sentence(error) });
      }
    });
    send(connection, { type: 'snapshot', ...store.board(member), member, run });
    tellWhoIsThere(member.board);
  }

  /** Lists that have been carried out lately, by member and id: an answer can be lost. */
  const done = new Lasting<{ revision: number; until: number }>();

  function hear(connection: Connection, { type, id, changes, x, y }: Fields): void {
    const { member } = connection;
    const { board, name } = member;
    if (type === 'edit') {
      if (!isText(id, 100)) throw new Error('Invalid message ID.');
      const known = `${member.id} ${id}`;
      const before = done.get(known);
      if (before) {
        send(connection, { type, id, actor: member.id, changes: [], revision: before.revision });
        return;
      }
      const edit = store.edit(member, changes);
      if (edit.refusal) {
        send(connection, { type, id, actor: member.id, ...edit });
        return;
      }
      done.set(known, { revision: edit.revision, until: Date.now() + memory }, Date.now());
      tell(board, { type, id, actor: member.id, ...edit });
    }
    if (type === 'cursor' && isWithin(x, -Infinity, Infinity) && isWithin(y, -Infinity, Infinity))
      tell(board, { type, id: member.id, name, x, y });
  }

  const on = (board: string): Connection[] => [...connections].filter(({ member }) => member.board === board);

  function tell(board: string, message: HostMessage): void {
    const text = JSON.stringify(message);
    for (const connection of on(board)) pass(connection, text);
  }

  const send = (connection: Connection, message: HostMessage): void => pass(connection, JSON.stringify(message));

  function pass({ socket }: Connection, text: string): void {
    if (socket.bufferedAmount > longestQueue) socket.terminate();
    else if (socket.readyState === socket.OPEN) socket.send(text);
  }

  function tellWhoIsThere(board: string): void {
    const people = on(board).map(({ member: { id, name, role } }) => ({ id, name, role }));
    tell(board, { type: 'presence', people });
  }

  /**
   * Who hasn't answered since the last time is gone, whatever the network says. An answer may have to wait until a large
   * board has gone over a slow line.
   */
  const beat = setInterval(() => {
    for (const connection of connections) {
      const { socket, line } = connection;
      const [sent, received] = [line.bytesWritten - line.writableLength, line.bytesRead];
      if (received === connection.received && !(connection.isBehind && sent > connection.sent)) socket.terminate();
      Object.assign(connection, { sent, received, isBehind: line.writableLength > 0 });
      if (socket.readyState === socket.OPEN) socket.ping();
    }
  }, heartbeat).unref();

  /** Without room for it, or in the middle of the end, there is none this time. */
  const copy = () => store.copy().catch((error) => closed || console.error(error));
  const copying = [setTimeout(copy, minute), setInterval(copy, 60 * minute)].map((timer) => timer.unref());

  let closed: Promise<void> | undefined;
  function close(): Promise<void> {
    closed ??= new Promise((resolve) => {
      for (const timer of [beat, ...copying]) clearInterval(timer);
      for (const { socket } of connections) {
        socket.close(hostEnds);
        setTimeout(() => socket.terminate(), goodbye);
      }
      live.close();
      looking.close();
      server.close(() => {
        store.close();
        resolve();
      });
      // A slow upload has this much time left.
      setTimeout(() => server.closeAllConnections(), patience).unref();
    });
    return closed;
  }

  return { port: ownPort(), store, config, close };
}

/** What the caller reads of a failure. What the system says of a file would tell guests where it lies. */
function sentence(error: unknown): string {
  if (isDiskFull(error)) return 'The disk of this board’s host is full.';
  if (!Object(error).code) return (error as Error).message;
  console.error(error);
  return 'The host could not complete this request.';
}

const tooLarge = (): Error => new Error('Upload is too large.');

const readBody = async (message: IncomingMessage, largest = largestRequest): Promise<Fields> =>
  fields(readStrange(await readBytes(message, largest, tooLarge())));

/** A media file; of ranges only those that say where they begin. */
function giveMedium(path: string, message: IncomingMessage): Reply | Promise<Reply> {
  const { range } = message.headers;
  if (range && !/^bytes=\d+-\d*$/.test(range)) return new Reply(416, {});
  return file(path, 'application/octet-stream', { message });
}

/** Nobody finds an invitation by trying. Answers what counts an attempt from an address, or refuses it. */
function attempts(): (address: string) => void {
  const known = new Lasting<{ times: number[]; until: number }>();
  return (address) => {
    const now = Date.now();
    const recent = (known.get(address)?.times ?? []).filter((time) => time > now - minute);
    if (recent.length >= mostAttempts) throw new Error('Too many attempts. Try again in a minute.');
    known.set(address, { times: [...recent, now], until: now + minute }, now);
  };
}

/** Made at the first start, and kept for good. */
function makeConfig(path: string): Config {
  let config: Config;
  try {
    config = JSON.parse(readFileSync(path, 'utf8'));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    config = { id: token(), admin: token() };
  }
  writeForOwner(path, config);
  return config;
}
