// Of one member the service reads one long request at a time, so that he leaves the others their share of it.

import type { IncomingMessage } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';

/** In milliseconds. A line that has died may not say so for minutes, and its sender has long begun anew. */
const patience = 10_000;

type Turn = { readonly message: IncomingMessage; readonly done: Promise<'done'>; isReading: boolean };

const last = new Map<string, Turn>();

/** Resolves when all that this member has sent before is done. Call what it answers at the end of the request. */
export async function ownTurn(account: string, message: IncomingMessage): Promise<() => void> {
  const before = last.get(account);
  let end = () => {};
  const done = new Promise<'done'>((resolve) => (end = () => resolve('done')));
  const mine: Turn = { message, done, isReading: false };
  last.set(account, mine);
  for (let read = -1; before; ) {
    if ((await Promise.race([before.done, wait(patience, undefined, { ref: false })])) === 'done') break;
    const { bytesRead } = before.message.socket;
    if (before.isReading && !before.message.complete && bytesRead === read) before.message.destroy();
    read = before.isReading ? bytesRead : -1;
  }
  mine.isReading = true;
  return () => {
    if (last.get(account) === mine) last.delete(account);
    end();
  };
}
