// Saves the board that the canvas shows: on the user's command, and by itself after each change. A save belongs to
// the board that was open when it was asked for, however long it has to wait for its turn.

import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Api } from '../../cloud/core/api.ts';
import { type AssetRecord, adoptAsset, assetRecords, findAsset } from '../../media/core/assets.ts';
import type { Scene } from '../../model/scene.ts';
import type { Dialogs } from '../../platform/host.ts';
import type { Canvas } from '../../shell/core/canvas-window.ts';
import { fileFailure } from '../../shell/core/file-failure.ts';
import type { ShowDialog } from '../../shell/core/message-box.ts';
import { documentsFolder } from '../../shell/core/user-folders.ts';
import { archiveExtension, portableSceneName, withArchiveExtension } from '../archive.ts';
import type { Autosaved, LocalBoard, SaveChoice, Saved, SaveOptions } from '../board-files.ts';
import { type EarlierSaves, forgetChanged, type SavedArchive, stillSaved } from './archive-versions.ts';
import type { BoardText } from './board-text.ts';
import { fileVersion } from './file-version.ts';
import { inBackground } from './in-background.ts';
import type { BoardLibrary } from './local-boards.ts';
import { type OpenBoard, openBoard } from './open-board.ts';
import { autosaveFile, isReplaced, recoveryFolder } from './recovery-startup.ts';
import { queueWrite } from './write-queue.ts';

export type SavingOptions = {
  profile: string;
  cacheDir: string;
  dialogs: Dialogs;
  library: BoardLibrary;
  api: Api;
  canvas: Pick<Canvas, 'window'>;
  showDialog: ShowDialog;
};

export type BoardSaver = ReturnType<typeof boardSaver>;

/** What the service tells of the signed-in account. */
type Account = { canCreateBoards?: boolean; user?: { id: string }; team?: { name: string } };

const sceneFilter = { name: 'Quillfen scene', extensions: ['pelliton'] };

export function boardSaver({ profile, cacheDir, dialogs, library, api, canvas, showDialog }: SavingOptions) {
  let earlier: EarlierSaves = { profile, archives: [] };

  /** Writes the board to each file in turn. A text is gone from the caller afterwards. */
  async function saveInBackground(destinations: string | string[], scene: Scene | BoardText): Promise<void> {
    const assets = [...assetRecords()];
    earlier = await inBackground('save', { destinations: [destinations].flat(), scene, assets, earlier });
  }

  /** Finds a medium whose file has gone in the last saves. Answers whether there is a file again. */
  function rescue({ id, path }: AssetRecord): Promise<boolean> {
    // In its turn, because a save replaces the archives.
    return queueWrite(async () => {
      const asset = findAsset(id);
      if (asset?.path !== path) return !!asset;
      forgetChanged(earlier);
      const saved = stillSaved(path, earlier);
      if (saved) adoptAsset({ ...asset, path: await inBackground('copyFromSave', saved, path, cacheDir) });
      return !!saved;
    });
  }

  async function save(scene: Promise<BoardText>, as: unknown, choice?: unknown): Promise<Saved | null> {
    const board = shownBoard();
    if (board.path && !as) return queueWrite(async () => write(board, board.path ?? '', await scene));
    // Nobody should choose a place for a board that can't be saved.
    const checked = await inBackground('check', await scene);
    if (!as) return saveFirst(board, checked, choice);
    const path = board.path ?? join(documentsFolder(), portableSceneName());
    const chosen = await dialogs.save({ title: 'Save portable scene', path, filters: [sceneFilter] });
    if (!chosen) return null;
    const target = withArchiveExtension(chosen);
    if (await isReplaced(profile, target))
      throw new Error('Quillfen keeps its own copies in this file. Choose another name.');
    if (!(target === chosen || (await mayWrite(target)))) return null;
    // The page may have gone on beside the dialog, and only it can tell.
    board.dirty = true;
    return queueWrite(() => write(board, target, checked));
  }

  /** The file dialog asks before a file is replaced, but only for the name as it was typed. */
  async function mayWrite(path: string): Promise<boolean> {
    if (!(await fileVersion(path))) return true;
    const { response } = await showDialog(canvas.window(), {
      title: 'Replace this scene?',
      message: `"${basename(path)}" is already there.`,
      detail: 'Replacing it overwrites what is in it.',
      buttons: ['Keep it', 'Replace'],
    });
    return response === 1;
  }

  async function saveFirst(board: OpenBoard, scene: BoardText, choice: unknown): Promise<Saved> {
    const { name, destination } = readChoice(choice);
    if (destination === 'cloud') {
      await api('/api/me');
      throw new Error('Your account changed or cannot create cloud boards. Save locally or sign in again.');
    }
    return queueWrite(async () => {
      const id = library.allocate();
      return write(board, library.target(id), scene, () => library.remember(id, name));
    });
  }

  /** `enter` gives a new board its entry in the library. */
  async function write(
    board: OpenBoard,
    path: string,
    scene: BoardText,
    enter?: () => Promise<LocalBoard>,
  ): Promise<Saved> {
    requireStillOpen(board);
    // Another program's version may matter to somebody. It gives way, but isn't lost.
    if ((await fateOf(board)) === 'changed' && board.path === path)
      await inBackground('preserveRecovery', path, recoveryFolder(profile), basename(path, archiveExtension));
    await saveInBackground(path, scene);
    const entry = enter ? await enter().catch((error) => dropNew(path, error)) : await library.refresh(path);
    board.path = path;
    board.version = await fileVersion(path);
    return { path, name: entry?.name ?? basename(path), homeSaved: Boolean(entry) };
  }

  async function autosave(scene: Promise<BoardText>): Promise<Autosaved> {
    const board = shownBoard();
    return queueWrite(async () => {
      const text = await scene;
      requireStillOpen(board);
      const { path } = board;
      const fate = await fateOf(board);
      await saveInBackground(path && !fate ? [autosaveFile(profile), path] : autosaveFile(profile), text);
      if (fate) throw new Error(`This board's file was ${fate} by another program. Save the board to write it again.`);
      if (path) board.version = await fileVersion(path);
      return { path };
    });
  }

  async function saveBoardOptions(): Promise<SaveOptions> {
    if (openBoard().path) return { needsName: false };
    const { canCreateBoards, user, team }: Account = await api('/api/me', { signal: AbortSignal.timeout(3000) })
      .then((answer) => answer.json() as Account)
      .catch(() => ({}));
    return {
      needsName: true,
      cloud: canCreateBoards === true,
      workspace: team?.name || 'My workspace',
      ...(user?.id && { accountId: user.id }),
    };
  }

  return {
    saveInBackground,
    rescue,
    save,
    autosave,
    saveBoardOptions,
    /** Spares the next saves from packing the media of a board that was opened. */
    buildOn: (archive: SavedArchive) => void earlier.archives.push(archive),
  };
}

/** Without its entry Home would never list it, and the next save would find it named. */
async function dropNew(path: string, error: unknown): Promise<never> {
  await rm(path, { force: true });
  throw fileFailure(error, 'save this scene');
}

function shownBoard(): OpenBoard {
  const board = openBoard();
  if (!board.shown) throw new Error('Board changed before saving.');
  return board;
}

function requireStillOpen(board: OpenBoard): void {
  if (openBoard() !== board) throw new Error('Board changed before saving.');
}

/** What others have done to the board's file since it was read or written here. */
async function fateOf({ path, version }: OpenBoard): Promise<'moved or deleted' | 'changed' | undefined> {
  const now = path ? await fileVersion(path) : version;
  if (now === version) return undefined;
  return now ? 'changed' : 'moved or deleted';
}

function readChoice(value: unknown): SaveChoice {
  const { name, destination } = (value ?? {}) as Partial<SaveChoice>;
  const isNamed = typeof name === 'string' && name.trim() && name.length <= 150;
  if (!isNamed || (destination !== 'local' && destination !== 'cloud'))
    throw new Error('Use Save board to choose a name and destination.');
  return { name, destination };
}
