// What the assistant is connected to: the open board, the user's accounts, and the workspace's model.

import { ask } from './ask.ts';
import { notify } from './notices.ts';
import { change } from './state.ts';

let newest = 0;

/** A failure stands in the banner. */
export async function refreshConnections(): Promise<void> {
  const mine = ++newest;
  try {
    const connection = await ask('connection');
    // The board may have changed since an earlier one was asked for.
    if (mine === newest) change({ connection, preferences: connection.preferences });
  } catch (error) {
    notify(error);
  }
}
