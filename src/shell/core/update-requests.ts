// Updates of the application, as this copy of it can have them.

import { dirname, join, resolve } from 'node:path';
import { version as current } from '../../../package.json';
import type { Canvas } from '../../boards/core/canvas.ts';
import { openBoard } from '../../boards/core/open-board.ts';
import { writesDone } from '../../boards/core/write-queue.ts';
import type { ShowDialog } from '../../chrome/core/message-box.ts';
import type { CloudAccount } from '../../cloud/core/account.ts';
import { answerWindow } from '../../core/answers.ts';
import type { Host } from '../../platform/host.ts';
import { appUpdates } from '../../updates/core/app-updates.ts';
import { busyRule } from '../../updates/core/busy.ts';
import { updatesOf } from '../../updates/core/installed.ts';
import { releaseUpdater, suppliedUpdater, type Updater } from '../../updates/core/updater.ts';
import { boardBridge } from '../board-bridge.ts';

/**
 * What the updates need of the rest of the shell. The three questions are functions, because their
 * answers change while the application runs.
 */
type Parts = {
  host: Pick<Host, 'quit'>;
  app: string;
  profile: string;
  canvas: Canvas;
  account: Pick<CloudAccount, 'getWindow' | 'showsBoards'>;
  showDialog: ShowDialog;
  isHosting(): boolean;
  isCalling(): boolean;
  isSyncing(): boolean;
};

/**
 * Finds the updater for this copy, joins it to the canvas, the account and the dialogs, and lets
 * the windows ask for it. `start` comes last, when the answers are already in place.
 */
export function answerUpdateRequests(parts: Parts): void {
  const { host, app, profile, canvas, account, showDialog, isHosting, isCalling, isSyncing } = parts;
  const { updater, why } = updaterOf(app, profile);
  const updates = appUpdates({
    ...{ updater, why, current, showDialog },
    isBusy: busyRule({
      isCalling,
      isHosting,
      isSyncing,
      // Looks up the open board at each question, so the answer holds for the board of that
      // moment.
      isDirty: () => !!openBoard().dirty,
      writesDone,
      cache: join(profile, 'team-board-cache'),
    }),
    tell(state) {
      // Either window may be absent, and is then passed over.
      for (const window of [canvas.window(), account.getWindow()]) window?.tell(boardBridge.onUpdate.channel, state);
    },
    async prepareHomeInstall() {
      // An answer of false from `saveAll` becomes a rejection here, so that the caller can't take
      // it for success.
      if (!(await canvas.saveAll())) throw new Error('Board is not saved.');
    },
    allowEnd: canvas.allowClose,
    // Leaving is awaited first: if it fails, `quit` of the host is not reached.
    async quit() {
      // The board's file may be behind its recovery copy.
      await canvas.leave();
      await host.quit();
    },
  });
  answerWindow(boardBridge.updates, (window, action) => {
    const isHome = window === account.getWindow();
    // The Home window may ask only while the account shows no boards in it; of the others, only
    // the canvas window may.
    if (isHome ? !account.showsBoards() : window !== canvas.window()) throw new Error('Updates unavailable.');
    return updates.answer(action, window, isHome);
  });
  updates.start();
}

/**
 * A folder or address in the environment comes before everything else, and then `updatesOf` isn't
 * asked. Otherwise an inactive copy gets no updater, and `why` goes along to `appUpdates`.
 */
function updaterOf(app: string, profile: string): { updater: Updater | undefined; why: string } {
  const { env, platform, execPath: executable } = process;
  const supplied = env['QUILLFEN_UPDATES'];
  if (supplied) return { updater: suppliedUpdater(resolve(supplied), profile, current), why: '' };
  const isTest = !!env['PELLITON_TEST_PROFILE'];
  const { isActive, why } = updatesOf({ app, resources: dirname(app), executable, platform, isTest });
  return { updater: isActive ? releaseUpdater({ app, profile, executable, platform, current }) : undefined, why };
}
