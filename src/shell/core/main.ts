// The core process: starts everything in its order and owns the one canvas window.

import { totalmem } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setup as setUpTheme, windowBackground } from '../../chrome/core/app-theme.ts';
import { setup as setUpWidgets } from '../../media/core/widgets.ts';
import { startChromium } from '../../platform/chromium.ts';
import { boardBridge } from '../board-bridge.ts';
import { answer, answerPage } from './answers.ts';
import { answerBoardRequests } from './board-requests.ts';
import { profileFolder } from './profile.ts';

const profile = profileFolder();
const canvas = {
  page: 'board',
  title: 'Quillfen',
  size: { w: 1360, h: 900 },
  least: { w: 720, h: 560 },
  background: windowBackground(),
  frame: false,
  bridge: { name: 'board', members: boardBridge },
};
const host = await startChromium({
  app: resolve(dirname(fileURLToPath(import.meta.url)), '..'),
  folder: join(profile, 'browser'),
  first: canvas,
  answer: answerPage,
  headless: process.env['QUILLFEN_HEADLESS'] === '1',
  rehearsal: process.env['QUILLFEN_REHEARSAL'] === '1',
});
await setUpTheme(host, profile);
answerBoardRequests(host, profile);
const widgets = setUpWidgets(host, profile);
answer(boardBridge.widgets, widgets.answer);

const win = await host.open(canvas);
widgets.attach(win);
answer(boardBridge.pin, async () => {
  await win.setOnTop(!win.isOnTop());
  return win.isOnTop();
});
answer(boardBridge.window, async (command) => {
  if (command === 'minimize') await win.minimize();
  if (command === 'maximize') await win.maximize();
  if (command === 'close') win.close();
});
answer(boardBridge.memory, async () => ({ bytes: await host.memory(), total: totalmem() }));

win.on('closed', () => host.quit());
for (const signal of ['SIGTERM', 'SIGINT'] as const) process.once(signal, () => host.quit());
await host.ended;
process.exit();
