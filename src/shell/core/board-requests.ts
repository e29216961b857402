// What the canvas asks of the core about boards and their media.

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { api } from '../../cloud/core/api.ts';
import type { Host } from '../../platform/host.ts';
import { boardBridge } from '../board-bridge.ts';
import { answer, answerWindow } from './answers.ts';
import { exportAsset } from './assets-export.ts';
import type { BoardText } from './board-text.ts';
import { importFiles } from './import-files.ts';
import { inBackground } from './in-background.ts';
import { boardLibrary } from './local-boards.ts';
import { pelmedia } from './media.ts';
import { heardDirty } from './open-board.ts';
import { copyAssetFile, copyImage, readPaste } from './paste.ts';
import { boardSaver } from './saving.ts';
import { setupSnipping } from './snip.ts';
import { queueWrite } from './write-queue.ts';

export function answerBoardRequests(host: Host, profile: string): void {
  const { dialogs, clipboard, serve } = host;
  const cacheDir = join(profile, 'media-cache');
  mkdirSync(cacheDir, { recursive: true });
  // Before any autosave, which has to wait for it; the window need not.
  void queueWrite(() => inBackground('preserveStartup', profile)).catch(() => undefined);
  serve('pelmedia', pelmedia);
  answer(boardBridge.importFiles, (paths) => importFiles(dialogs, paths));
  answer(boardBridge.paste, () => readPaste(clipboard, cacheDir));
  answerWindow(boardBridge.snip, setupSnipping(host, cacheDir));
  answer(boardBridge.copyImage, (id) => copyImage(clipboard, id));
  answer(boardBridge.copyAssetFile, (id) => copyAssetFile(clipboard, id));
  answer(boardBridge.exportAsset, (id, still) => exportAsset(dialogs, id, still));

  const library = boardLibrary(join(profile, 'My boards'));
  const saver = boardSaver({ profile, dialogs, library, api });
  answer(boardBridge.dirty, heardDirty);
  answer(boardBridge.save, (scene, as, choice) => saver.save(scene as Promise<BoardText>, as, choice));
  answer(boardBridge.autosave, (scene) => saver.autosave(scene as Promise<BoardText>));
  answer(boardBridge.saveBoardOptions, saver.saveBoardOptions);
}
