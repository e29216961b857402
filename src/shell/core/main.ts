// The core process. It starts every service in a fixed order, and then the one window of the board; whoever needs
// something that starts later is given the way to ask for it.

import { totalmem } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setup as setUpTheme, windowBackground } from '../../chrome/core/app-theme.ts';
import { mayLoadWidget, setup as setUpWidgets } from '../../media/core/widgets.ts';
import { startChromium } from '../../platform/chromium.ts';
import { hearStarts, takeLock, tellRunning } from '../../platform/instance.ts';
import { boardBridge } from '../board-bridge.ts';
import { answer, answerPage } from './answers.ts';
import { answerBoardRequests } from './board-requests.ts';
import { canvasWindow } from './canvas-window.ts';
import { inBackground } from './in-background.ts';
import { messageBoxes } from './message-box.ts';
import { makeProfile, profileFolder, removeUploadedImports } from './profile.ts';
import { queueWrite, writesDone } from './write-queue.ts';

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

  const showDialog = messageBoxes(host);
  const keepAutosave = () => queueWrite(() => inBackground('preserveStartup', profile)).catch(() => null);
  const canvas = canvasWindow(host, board, showDialog, keepAutosave);

  const widgets = setUpWidgets(host, profile);
  answer(boardBridge.widgets, widgets.answer);
  await removeUploadedImports(join(profile, 'media-cache'));
  answerBoardRequests(host, profile, canvas, showDialog);
  answer(boardBridge.memory, async () => ({ bytes: await host.memory(), total: totalmem() }));
  await setUpTheme(host, profile);
  // No autosave comes before these; the window need not wait for them.
  if (isSingle) void queueWrite(() => inBackground('clearLeftovers', profile, Date.now())).catch(() => {});
  void keepAutosave();

  const window = await canvas.create();
  widgets.attach(window);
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
