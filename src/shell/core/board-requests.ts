// What the canvas and Home ask of the core about boards and their media.

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { api } from '../../cloud/core/api.ts';
import { stillStore } from '../../media/core/stills.ts';
import type { Host } from '../../platform/host.ts';
import { boardBridge } from '../board-bridge.ts';
import { answer, answerWindow } from './answers.ts';
import { exportAsset } from './assets-export.ts';
import type { BoardText } from './board-text.ts';
import type { Canvas } from './canvas-window.ts';
import { setUpHome } from './home.ts';
import { importFiles } from './import-files.ts';
import { inBackground } from './in-background.ts';
import { linkToOpen } from './links.ts';
import { boardLibrary } from './local-boards.ts';
import { pelmedia } from './media.ts';
import type { ShowDialog } from './message-box.ts';
import { heardDirty } from './open-board.ts';
import { boardOpener } from './opening.ts';
import { copyAssetFile, copyImage, copyRichText, copyShownImage, readPaste } from './paste.ts';
import { recentBoards } from './recent-boards.ts';
import { listRecoveries } from './recovery-startup.ts';
import { type BoardSaver, boardSaver } from './saving.ts';
import { setupSnipping } from './snip.ts';

export function answerBoardRequests(host: Host, profile: string, canvas: Canvas, showDialog: ShowDialog): void {
  const cacheDir = join(profile, 'media-cache');
  mkdirSync(cacheDir, { recursive: true });
  const { dialogs } = host;
  const library = boardLibrary(join(profile, 'My boards'));
  answer(boardBridge.dirty, heardDirty);

  const saver = boardSaver({ profile, cacheDir, dialogs, library, api, canvas, showDialog });
  answerMediaRequests(host, cacheDir, saver.rescue);
  answer(boardBridge.save, (scene, as, choice) => saver.save(scene as Promise<BoardText>, as, choice));
  answer(boardBridge.autosave, (scene) => saver.autosave(scene as Promise<BoardText>));
  answer(boardBridge.saveBoardOptions, saver.saveBoardOptions);
  answer(boardBridge.validateScene, async (scene) => {
    await inBackground('check', (await scene) as BoardText);
    return true;
  });

  const opener = boardOpener({ profile, cacheDir, dialogs, library, canvas, showDialog, buildOn: saver.buildOn });
  answer(boardBridge.open, opener.open);
  answer(boardBridge.newScene, opener.newScene);
  answer(boardBridge.recover, opener.recover);
  answer(boardBridge.recoveries, () => listRecoveries(profile));
  answer(boardBridge.openRecovery, opener.openRecovery);
  answer(boardBridge.openLink, (text) => host.openLink(linkToOpen(text)));
  answer(boardBridge.recentBoards, () => recentBoards(api));
  answer(boardBridge.cloudHome, setUpHome({ host, canvas, library, openLocal: opener.openLocal }));
}

function answerMediaRequests(host: Host, cacheDir: string, rescue: BoardSaver['rescue']): void {
  const { dialogs, clipboard } = host;
  host.serve('pelmedia', pelmedia(stillStore(join(cacheDir, 'stills')), rescue));
  answer(boardBridge.importFiles, (paths) => importFiles(dialogs, paths));
  answer(boardBridge.paste, (files) => readPaste(clipboard, cacheDir, files));
  answerWindow(boardBridge.snip, setupSnipping(host, cacheDir));
  answer(boardBridge.copyImage, (id) => copyImage(clipboard, id));
  answer(boardBridge.copyChatImage, (address) => copyShownImage(clipboard, address));
  answer(boardBridge.copyRich, (data) => copyRichText(clipboard, data));
  answer(boardBridge.copyAssetFile, (id) => copyAssetFile(clipboard, id));
  answer(boardBridge.exportAsset, (id, still) => exportAsset(dialogs, id, still));
}
