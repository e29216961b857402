// Saves the board that the canvas shows: on the user's command, and by itself after each change. A save belongs to
// the board that was open when it was asked for, however long it has to wait for its turn.

import { basename, dirname, join } from 'node:path';
import type { ShowDialog } from '../../chrome/core/message-box.ts';
import { discard } from '../../core/drives.ts';
import { fileFailure } from '../../core/file-failure.ts';
import { documentsFolder } from '../../core/user-folders.ts';
import type { Scene } from '../../model/scene.ts';
import { succeeds } from '../../model/succeeds.ts';
import type { Dialogs } from '../../platform/host.ts';
import { archiveExtension, portableSceneName, withArchiveExtension } from '../archive.ts';
import type { Autosaved, LocalBoard, SaveChoice, Saved, SaveOptions, SentDrawings } from '../board-files.ts';
import { archiveWriter } from './archive-writer.ts';
import { notePlace, type Place } from './board-places.ts';
import type { BoardText } from './board-text.ts';
import type { Canvas } from './canvas.ts';
import { inBackground } from './in-background.ts';
import { putAside, requireKept } from './last-copy.ts';
import type { BoardLibrary } from './local-boards.ts';
import { behind, type OpenBoard, openBoard, openingOf, takeNews } from './open-board.ts';
import { recoveryFolder } from './recovery.ts';
import { autosaveFile, isReplaced } from './recovery-startup.ts';
import type { News } from './revisions.ts';
import type { SaveAnswer, SaveJob } from './save-jobs.ts';
import { queueWrite } from './write-queue.ts';

type Account = { readonly canCreateBoards: boolean; readonly user: { id: string }; readonly team: { name: string } };

export type SavingOptions = {
  profile: string;
  cacheDir: string;
  dialogs: Dialogs;
  library: BoardLibrary;
  /** Who is signed in, as far as the online service says so. */
  account(signal: AbortSignal): Promise<Account>;
  canvas: Pick<Canvas, 'window' | 'sendCommand'>;
  showDialog: ShowDialog;
  /** The first save to the online service, which puts a team board in the place of the one that is open. */
  saveToCloud: (scene: BoardText, choice: SaveChoice) => Promise<Saved>;
  /** Is the open board shared through a host? Then it can't become a team's as well. */
  isHosted(): boolean;
  /** Hears where a hosted board lies from now on. */
  movedTo(path: string): Promise<void>;
};

export type BoardSaver = ReturnType<typeof boardSaver>;

const sceneFilter = { name: 'Quillfen scene', extensions: ['pelliton'] };

export function boardSaver(options: SavingOptions) {
  const { profile, cacheDir, dialogs, library, account, canvas, showDialog, saveToCloud, isHosted, movedTo } = options;
  const archives = archiveWriter([autosaveFile(profile), library.directory], cacheDir, (name) =>
    canvas.sendCommand({ type: 'media-overwritten', value: name }),
  );
  const saveTo = archives.write;

  async function save(scene: Promise<BoardText>, as: unknown, choice?: unknown): Promise<Saved | null> {
    const board = shownBoard();
    const { place } = board;
    if (place && !as) return inPlace(board, scene, (text) => place.save(text));
    if (board.path && !as) return queueWrite(async () => write(board, board.path ?? '', await scene));
    // Nobody should choose a place for a board that can't be saved.
    const checked = await inBackground([], 'check', await scene);
    if (!as) return saveFirst(board, checked, choice);
    // Files of the library are named by their ids, in a folder that nobody looks into.
    const entry = board.path ? await library.identify(board.path) : board.team;
    const last = entry ? undefined : board.path;
    const folder = await documentsFolder(last ? dirname(last) : undefined);
    const path = join(folder, last ? basename(last) : portableSceneName(entry?.name));
    const chosen = await dialogs.save({ title: 'Save portable scene', path, filters: [sceneFilter] });
    if (!chosen) return null;
    const target = withArchiveExtension(chosen);
    if (await isReplaced(profile, target))
      throw new Error('Quillfen keeps its own copies in this file. Choose another name.');
    if (!(target === chosen || (await mayWrite(target)))) return null;
    // The page may have gone on beside the dialog, and only it can tell. A copy of a team board changes nothing for that.
    if (!place) board.dirty = 'work';
    return queueWrite(async () => {
      const { path: left, file: known, revisions } = board;
      // The file that the user leaves for another one gets what it still lacks.
      if (left && left !== target && behind(board) === 'work')
        await saveTo([left], checked.slice(), { own: { path: left, known }, revisions }).catch(() => putAside(profile));
      return write(board, target, checked);
    });
  }

  /** The file dialog asks before a file is replaced, but only for the name as it was typed. */
  async function mayWrite(path: string): Promise<boolean> {
    if (!(await inBackground([path], 'isThere', path))) return true;
    const { response } = await showDialog(canvas.window(), {
      title: 'Replace this scene?',
      message: `"${basename(path)}" is already there.`,
      detail: 'Replacing it overwrites what is in it.',
      buttons: ['Keep it', 'Replace'],
    });
    return response === 1;
  }

  async function saveFirst(board: OpenBoard, scene: BoardText, choice: unknown): Promise<Saved> {
    const place = readChoice(choice);
    if (place.destination === 'cloud') {
      return queueWrite(async () => {
        requireStillOpen(board);
        const saved = await saveToCloud(scene, place);
        await notePlace(profile, openingOf(board), { isOnline: true });
        return saved;
      });
    }
    return queueWrite(async () => {
      const id = library.allocate();
      return write(board, library.target(id), scene, () => library.remember(id, place.name));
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
    if (board.dirty) takeNews(board, board.dirty);
    const { revisions } = board;
    const own =
      board.path === path
        ? { path, known: board.file, keepIn: recoveryFolder(profile), name: await nameOf(path) }
        : undefined;
    const { file, took, kept } = await saveTo([path], scene, { own, revisions });
    // The page first tells that the board is saved.
    if (kept) setImmediate(() => canvas.sendCommand({ type: 'board-kept', value: kept }));
    const entry = enter ? await enter().catch((error) => dropNew(path, error)) : await library.refresh(path);
    const moved = !board.place && board.path !== null && board.path !== path;
    if (board.path !== path && isHosted()) await movedTo(path).catch(console.error);
    Object.assign(board, { path, file, copied: { at: performance.now(), took } });
    await note(board, { name: entry?.name ?? basename(path, archiveExtension), path });
    return { path, name: entry?.name ?? basename(path), homeSaved: Boolean(entry), ...(moved && { moved }) };
  }

  let noted = '';
  /** So that whoever finds the recovery copy knows which file may have the same. */
  async function note(board: OpenBoard, place: Place): Promise<void> {
    const opening = openingOf(board);
    if (noted !== `${opening} ${place.path}`) await notePlace(profile, opening, place);
    noted = `${opening} ${place.path}`;
  }

  /** Also once its file has gone. */
  let last = { path: '', name: '' };
  async function nameOf(path: string): Promise<string> {
    if (last.path === path) return last.name;
    const entry = await library.identify(path).catch(() => undefined);
    last = { path, name: entry?.name ?? basename(path, archiveExtension) };
    return last.name;
  }

  /** Writes a board with a file to the recovery copy and then, as soon as that may be, to its file. */
  async function saveOwn(
    board: OpenBoard,
    path: string,
    news: News | false,
    scene: BoardText,
    drawings?: SaveJob['drawings'],
  ): Promise<Autosaved> {
    const autosave = autosaveFile(profile);
    const { file } = board;
    const isKept = await succeeds(requireKept(profile));
    if (news) takeNews(board, news);
    const { revisions } = board;
    const isWork = behind(board) === 'work';
    await note(board, { name: await nameOf(path), path });
    // The first recovery copy is a copy, too: of a large board, nothing makes two at once.
    const isFirst = !archives.has(autosave);
    const most = isFirst && !board.isLeaving ? 100e6 : Number.POSITIVE_INFINITY;
    // Where the last autosave has to stay, this board is still safe in its own file.
    const mayCopy = isKept
      ? {
          [autosave]: news === 'work' ? Number.POSITIVE_INFINITY : 0,
          [path]: Math.min(most, mayCopyNow(board, isWork)),
        }
      : undefined;
    const places = isKept && news ? [autosave, path] : [path];
    const own = { path, known: file };
    const saved = await saveTo(places, scene, { own, revisions, drawings, mayCopy, copy: autosave });
    requireWhole(saved);
    const bytes = saved.left[path];
    if (bytes === undefined)
      Object.assign(board, { file: saved.file, copied: { at: performance.now(), took: saved.took } });
    else if (isFirst && isWork) board.copied = { took: 0, ...board.copied, at: performance.now() };
    return { path, ...(behind(board) === 'work' && { again: Math.max(2000, dueIn(board, bytes)) }) };
  }

  /** `sent` are the drawings if they stand apart from the scene. */
  async function autosave(scene: Promise<BoardText>, sent?: readonly SentDrawings[]): Promise<Autosaved> {
    const board = shownBoard();
    const { dirty, place } = board;
    if (place) return inPlace(board, scene, (text) => place.autosave(text));
    return queueWrite(async () => {
      const text = await scene;
      requireStillOpen(board);
      const { path } = board;
      // Nobody has changed it since it was read or written.
      if (path && !dirty && !behind(board)) return { path };
      const drawings = archives.drawingsOf(sent);
      if (path) return saveOwn(board, path, dirty, text, drawings);
      await requireKept(profile);
      if (dirty) takeNews(board, dirty);
      await note(board, { name: board.copyOf });
      const copy = autosaveFile(profile);
      requireWhole(await saveTo([copy], text, { drawings, copy, revisions: board.revisions }));
      return { path };
    });
  }

  async function saveBoardOptions(): Promise<SaveOptions> {
    if (openBoard().path || openBoard().place) return { needsName: false };
    const signal = AbortSignal.timeout(3000);
    const { canCreateBoards, user, team } = await account(signal).catch((): Partial<Account> => ({}));
    return {
      needsName: true,
      cloud: canCreateBoards === true && !isHosted(),
      workspace: team?.name || 'My workspace',
      ...(user?.id && { accountId: user.id }),
    };
  }

  return {
    saveInBackground: async (destination: string, scene: Scene | BoardText): Promise<void> =>
      void (await saveTo([destination], scene)),
    /** The same with all of its media that can be found: what is nowhere any more leaves a note on the board. */
    saveWhatIsThere: async (copy: string, scene: Scene): Promise<void> => void (await saveTo([copy], scene, { copy })),
    rescue: archives.rescue,
    takeNew: archives.takeNew,
    buildOn: archives.buildOn,
    save,
    autosave,
    saveBoardOptions,
  };
}

// A file whose disk shares no bytes is copied whole for every change. The recovery copy is written at once, so that may
// wait: a second for each ten megabytes, and twenty times as long as the last one took.

function mayCopyNow({ isLeaving, copied }: OpenBoard, isWork: boolean): number {
  if (isLeaving) return Number.POSITIVE_INFINITY;
  if (!isWork) return 0;
  const since = copied ? performance.now() - copied.at : Number.POSITIVE_INFINITY;
  return copied && since < 20 * copied.took ? 0 : since * 10_000;
}

const dueIn = ({ copied }: OpenBoard, bytes = 0): number =>
  copied ? copied.at + Math.max(20 * copied.took, bytes / 10_000) - performance.now() : 0;

/** Without its entry Home would never list it, and the next save would find it named. */
async function dropNew(path: string, error: unknown): Promise<never> {
  await discard(path);
  throw fileFailure(error, 'save this scene');
}

function inPlace<T>(board: OpenBoard, scene: Promise<BoardText>, save: (text: BoardText) => Promise<T>): Promise<T> {
  return queueWrite(async () => {
    const text = await scene;
    requireStillOpen(board);
    return save(text);
  });
}

function requireWhole({ problem }: SaveAnswer): void {
  if (problem) throw new Error(problem);
}

function shownBoard(): OpenBoard {
  const board = openBoard();
  if (!board.shown) throw new Error('Board changed before saving.');
  return board;
}

function requireStillOpen(board: OpenBoard): void {
  if (openBoard() !== board) throw new Error('Board changed before saving.');
}

function readChoice(value: unknown): SaveChoice {
  const { name, destination, accountId } = (value ?? {}) as Partial<SaveChoice>;
  const isNamed = typeof name === 'string' && name.trim() && name.length <= 150;
  if (!isNamed || (destination !== 'local' && destination !== 'cloud'))
    throw new Error('Use Save board to choose a name and destination.');
  return { name, destination, ...(typeof accountId === 'string' && { accountId }) };
}
