// The application from the moment its browser has been started. It ends with that.

import { setTimeout as wait } from 'node:timers/promises';
import { writesDone } from '../../boards/core/write-queue.ts';
import { lostDrives } from '../../core/drives.ts';
import { requireRecent } from '../../platform/browser-age.ts';
import type { Launched } from '../../platform/launch.ts';
import { hearStarts } from '../../platform/open-already.ts';
import { watchFirst } from '../../platform/surfaces.ts';
import { keepOwnBuild } from '../../service/own-build.ts';
import { printTruePlaces } from './true-places.ts';

printTruePlaces();
keepOwnBuild();
// What nobody waits for may fail as well. That is no reason to take the board down.
process.on('unhandledRejection', (error) => console.error(error));

/** `isSingle` tells that no other application works on this profile. */
export async function run(launched: Launched, isSingle: boolean): Promise<void> {
  try {
    await work(launched, isSingle);
  } catch (error) {
    console.error((error as Error).message);
    process.exitCode = 1;
  }
  await settled();
}

async function work(launched: Launched, isSingle: boolean): Promise<void> {
  const watched = await watchFirst(launched);
  const { startServices } = await import('./services.ts');
  // An old browser may leave the start waiting for ever.
  const [{ host, canvas, finish }] = await Promise.all([
    startServices(watched, isSingle),
    requireRecent(launched.browser),
  ]);
  if (isSingle) void hearStarts(launched.profile, canvas.show);
  canvas.window().on('closed', () => host.quit());
  const wanted = await host.ended;
  await writesDone();
  await Promise.race([finish(), wait(2000)]);
  if (!wanted)
    throw new Error(
      'The browser that shows the windows has stopped. Start Quillfen again; your last autosave is kept.',
    );
}

/** Whatever still waits for a drive that doesn't answer would keep this process; only a kill gets it out of there. */
async function settled(): Promise<void> {
  const isWaiting = () => lostDrives().length > 0 || process.getActiveResourcesInfo().includes('FSReqPromise');
  for (let time = 0; time < 1000 && isWaiting(); time += 50) await wait(50);
  if (isWaiting()) process.kill(process.pid, 'SIGKILL');
}
