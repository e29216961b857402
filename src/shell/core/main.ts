// The core process: one for each profile. It starts the browser first of all, since that takes longest, and ends with
// it.

import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { windowBackground } from '../../chrome/core/app-theme.ts';
import { mayLoadWidget } from '../../media/core/widgets.ts';
import { startChromium } from '../../platform/chromium.ts';
import { hearStarts, takeLock, tellRunning } from '../../platform/instance.ts';
import { boardBridge } from '../board-bridge.ts';
import { answerPage } from './answers.ts';
import { makeProfile, profileFolder } from './profile.ts';
import { writesDone } from './write-queue.ts';

const env = process.env;
const profile = profileFolder();

/** Test profiles may run side by side, but for those of test users. */
const isSingle = env['QUILLFEN_TEST_USER_VIEW'] === '1' || !env['PELLITON_TEST_PROFILE'];

async function start(): Promise<void> {
  makeProfile(profile);
  if (isSingle && !takeLock(join(profile, 'instance.lock'))) {
    console.log('Quillfen is already running; its window comes to the front.');
    return tellRunning(profile);
  }

  const board = {
    page: 'board',
    title: 'Quillfen',
    size: { w: 1360, h: 900 },
    least: { w: 720, h: 560 },
    background: windowBackground(),
    frame: false,
    mayShow: mayLoadWidget,
    bridge: { name: 'board', members: boardBridge },
  };
  const host = await startChromium({
    app: resolve(dirname(fileURLToPath(import.meta.url)), '..'),
    profile,
    first: board,
    answer: answerPage,
    headless: env['QUILLFEN_HEADLESS'] === '1',
    rehearsal: env['QUILLFEN_REHEARSAL'] === '1',
  });
  for (const signal of ['SIGTERM', 'SIGINT'] as const) process.once(signal, () => host.quit());

  // They take a while to load, and so does the browser.
  const { startServices } = await import('./services.ts');
  const window = await startServices(host, board, profile, isSingle);
  if (isSingle) await hearStarts(profile, () => window.show());
  window.on('closed', () => host.quit());
  const wanted = await host.ended;
  await writesDone();
  if (!wanted)
    throw new Error(
      'The browser that shows the windows has stopped. Start Quillfen again; your last autosave is kept.',
    );
}

try {
  await start();
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}
process.exit();
