// The core process: one for each profile. It starts the browser first of all, loads everything else meanwhile, and
// ends with it.

import { setTimeout as wait } from 'node:timers/promises';
import { lostDrives } from '../../boards/core/drives.ts';
import { writesDone } from '../../boards/core/write-queue.ts';
import { wasDark } from '../../chrome/core/stored-appearance.ts';
import { hearStarts, takeProfile } from '../../platform/instance.ts';
import { launch } from '../../platform/launch.ts';
import { makeProfile, profileFolder } from './profile.ts';

const env = process.env;
const profile = profileFolder();

/** Test profiles may run side by side, but for those of test users. */
const isSingle = env['QUILLFEN_TEST_USER_VIEW'] === '1' || !env['PELLITON_TEST_PROFILE'];

async function start(): Promise<void> {
  makeProfile(profile);
  if (isSingle && !(await takeProfile(profile)))
    return console.log('Quillfen is already running; its window comes to the front.');

  const launched = await launch({
    profile,
    first: { page: 'board', frame: false },
    isDark: wasDark(profile),
    headless: env['QUILLFEN_HEADLESS'] === '1',
    rehearsal: env['QUILLFEN_REHEARSAL'] === '1',
  });
  const { startServices } = await import('./services.ts');
  const { host, canvas, finish } = await startServices(launched, isSingle);
  if (isSingle) void hearStarts(profile, canvas.show);
  canvas.window().on('closed', () => host.quit());
  const wanted = await host.ended;
  await writesDone();
  await Promise.race([finish(), wait(2000)]);
  if (!wanted)
    throw new Error(
      'The browser that shows the windows has stopped. Start Quillfen again; your last autosave is kept.',
    );
}

// What nobody waits for may fail as well. That is no reason to take the board down.
process.on('unhandledRejection', (error) => console.error(error));

try {
  await start();
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}
await end();

/** Whatever still waits for a drive that doesn't answer would keep this process; only a kill gets it out of there. */
async function end(): Promise<never> {
  const isWaiting = () => lostDrives().length > 0 || process.getActiveResourcesInfo().includes('FSReqPromise');
  for (let time = 0; time < 1000 && isWaiting(); time += 50) await wait(50);
  if (isWaiting()) process.kill(process.pid, 'SIGKILL');
  process.exit();
}
