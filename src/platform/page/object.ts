// The bridge object that the page's scripts see, made from the window's table of members.

import type { AnyBridgeMember, BridgeTable } from '../../bridge/bridge.ts';
import { filesName, hostChannel } from './setup.ts';
import type { BridgeSocket } from './socket.ts';

/** A page with several such objects has one `filePath` for all of them. */
export function bridgeObject(members: BridgeTable, socket: BridgeSocket, filePath = pathFinder(socket)): object {
  return Object.freeze(
    Object.fromEntries(Object.entries(members).map(([name, member]) => [name, call(member, socket, filePath)])),
  );
}

function call(
  { kind, channel }: AnyBridgeMember,
  socket: BridgeSocket,
  filePath: (file: File) => Promise<string>,
): unknown {
  switch (kind) {
    case 'send':
      return (...args: unknown[]) => {
        tellPointer(socket);
        socket.tell(channel, args);
      };
    case 'event':
      return (listener: (news: unknown) => void) => socket.hear(channel, listener);
    case 'question': {
      let stop = (): void => {};
      return (answer: (data: unknown) => unknown) => {
        stop();
        stop = socket.answer(channel, answer);
      };
    }
    case 'bulk':
      return (...args: unknown[]) => socket.askWithBody(channel, args);
    case 'path':
      return filePath;
    default:
      return (...args: unknown[]) => socket.ask(channel, trimmed(args));
  }
}

/** A window that follows the pointer needs its place; the page's messages name none. */
function tellPointer(socket: BridgeSocket): void {
  const { event } = window;
  if (event instanceof MouseEvent) socket.tell(hostChannel.pointer, [event.screenX, event.screenY]);
}

/** JSON turns a missing argument into null, which handlers would take for a value. */
function trimmed(args: unknown[]): unknown[] {
  let length = args.length;
  while (length && args[length - 1] === undefined) length--;
  return args.slice(0, length);
}

/** Files asked for in the same turn travel together: 40 dropped files then take 10 ms. */
export function pathFinder(socket: BridgeSocket): (file: File) => Promise<string> {
  let batch: File[] = [];
  let paths: Promise<string[]> | undefined;
  const batches = new Map<number, File[]>();
  Object.defineProperty(window, filesName, { value: (number: number) => batches.get(number) ?? [] });
  let next = 1;
  return async (file) => {
    const index = batch.push(file) - 1;
    paths ??= Promise.resolve().then(async () => {
      const number = next++;
      batches.set(number, batch);
      batch = [];
      paths = undefined;
      try {
        return (await socket.ask(hostChannel.paths, [number])) as string[];
      } finally {
        batches.delete(number);
      }
    });
    return (await paths)[index] ?? '';
  };
}
