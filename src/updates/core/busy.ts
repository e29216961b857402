// Why the application can't end for an update now.

import { readdir } from 'node:fs/promises';

type Work = {
  isCalling(): boolean;
  isHosting(): boolean;
  /** Edits that the online service doesn't have yet. */
  isSyncing(): boolean;
  isDirty(): boolean;
  writesDone(): Promise<unknown>;
  /** Holds files that end in ".pending" while a board is on its way to the team. */
  cache: string;
};

export const busyRule =
  ({ isCalling, isHosting, isSyncing, isDirty, writesDone, cache }: Work) =>
  async (): Promise<string | null> => {
    const unsaved = (): string | null => {
      if (isSyncing()) return 'Live board changes are still syncing.';
      return isDirty() ? 'Save your scene before installing the update.' : null;
    };
    const inCall = (): string | null => (isCalling() ? 'Leave your call before installing the update.' : null);
    const hosting = isHosting() ? 'Leave the hosted session before installing the update.' : null;
    const now = inCall() ?? hosting ?? unsaved();
    if (now) return now;
    await writesDone();
    const then = inCall() ?? unsaved();
    if (then) return then;
    const waiting = await readdir(cache).catch(() => []);
    return waiting.some((name) => name.endsWith('.pending'))
      ? 'A board upload is pending. Finish or recover it before updating.'
      : null;
  };
