// Of one member the service reads one long request at a time, and makes one large answer, so that he leaves the others their
// share of it.

import type { IncomingMessage } from 'node:http';
import { setImmediate as turn, setTimeout as wait } from 'node:timers/promises';

/** In milliseconds. A line that has died may not say so for minutes, and its sender has long begun anew. */
const patience = 10_000;

type Turn = { readonly message: IncomingMessage; readonly done: Promise<'done'>; isReading: boolean };

const last = new Map<string, Turn>();

/** Resolves when all of this kind that the member has sent before is done. Call what it answers at the end of the request. */
export async function ownTurn(kind: string, message: IncomingMessage): Promise<() => void> {
  const before = last.get(kind);
  let end = () => {};
  const done = new Promise<'done'>((resolve) => (end = () => resolve('done')));
  const mine: Turn = { message, done, isReading: false };
  last.set(kind, mine);
  for (let read = -1; before; ) {
    if ((await Promise.race([before.done, wait(patience, undefined, { ref: false })])) === 'done') break;
    const { bytesRead } = before.message.socket;
    if (before.isReading && !before.message.complete && bytesRead === read) before.message.destroy();
    read = before.isReading ? bytesRead : -1;
  }
  // Whoever has asked meanwhile is heard in between.
  await turn();
  mine.isReading = true;
  return () => {
    if (last.get(kind) === mine) last.delete(kind);
    end();
  };
}
