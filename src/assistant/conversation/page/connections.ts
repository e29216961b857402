// What the assistant is connected to: the open board, the user's accounts, and the workspace's model.

import { ask } from './ask.ts';
import { notify } from './notices.ts';
import { change } from './state.ts';

/** In milliseconds. When the page starts or a request ends, several ask for this one after the other. */
const together = 60;
let soon: Promise<void> | undefined;

/** A failure stands in the banner. */
export function refreshConnections(): Promise<void> {
  soon ??= new Promise((done) => setTimeout(done, together)).then(() => {
    soon = undefined;
    return refresh();
  });
  return soon;
}

let newest = 0;

async function refresh(): Promise<void> {
  const mine = ++newest;
  try {
    const connection = await ask('connection');
    // The board may have changed since an earlier one was asked for.
    if (mine === newest) change({ connection, preferences: connection.preferences });
  } catch (error) {
    notify(error);
  }
}
