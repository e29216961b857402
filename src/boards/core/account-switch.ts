// Empties the canvas for another account: what stands on it belongs to the one before, and stays on this computer.

import { rm } from 'node:fs/promises';
import { forgetAssets } from '../../media/core/assets.ts';
import type { Canvas } from './canvas.ts';
import { inBackground } from './in-background.ts';
import { putAside } from './last-copy.ts';
import { switchBoard } from './open-board.ts';
import { autosaveFile, lastAccount } from './recovery-startup.ts';
import { queueWrite } from './write-queue.ts';

type Canvases = Pick<Canvas, 'window' | 'saveAll'>;

/** Fails, and leaves everything as it is, when the board can't be saved, or for a reason of `refuse`. */
export async function emptyForSwitch(
  profile: string,
  { window, saveAll }: Canvases,
  hasPending: () => boolean,
  refuse: () => void,
): Promise<void> {
  if (!(await saveAll()) || hasPending()) throw new Error('Finish saving your board before switching accounts.');
  refuse();
  await emptyCanvas(profile, window);
}

/** What a team board hasn't sent yet waits for its account. */
export function emptyCanvas(profile: string, window: Canvases['window']): Promise<void> {
  return queueWrite(async () => {
    const autosave = autosaveFile(profile);
    await putAside(profile, () => inBackground([autosave], 'preserveStartup', profile, lastAccount));
    await rm(autosave, { force: true });
    switchBoard(null);
    forgetAssets();
    await window().reload();
  });
}
