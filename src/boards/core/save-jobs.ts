// The work on large files: boards are read, checked, packed and written in a thread of their own, so that the
// core's stays free for the pages.

import { basename, dirname } from 'node:path';
import { type FileVersion, fileStatus, keyOf } from '../../core/file-version.ts';
import { type AssetRecord, assetRecords, registerAsset } from '../../media/core/assets.ts';
import { type Annotation, limits, type Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import { archiveExtension } from '../archive.ts';
import { cutOffRest } from './archive-file.ts';
import { attempt, type EarlierSaves, type SavedArchive } from './archive-versions.ts';
import { newerCopy } from './board-places.ts';
import { type BoardText, readBoard, writeBoard } from './board-text.ts';
import { fateOf, type KnownFile, knownFile } from './known-file.ts';
import { clearLeftovers, clearUnfinished, clearUnpacked } from './leftovers.ts';
import { openToSave } from './open-archive.ts';
import { type PackedText, packText } from './packed-text.ts';
import { type DrawingsText, drawingsText, readWithoutPoints, sizeOf } from './points-text.ts';
import { keepAs, preserveRecovery, recoveryFolder } from './recovery.ts';
import { copyFrom, preserveStartup, untitled } from './recovery-startup.ts';
import { rescue, rescueRemoved } from './rescue.ts';
import { commentOf, type Revisions } from './revisions.ts';
import { saveArchives, withoutLost } from './save-archive.ts';

export type PackedDrawings = PackedText & { count: number };

export type SaveJob = {
  destinations: string[];
  scene: Scene | BoardText;
  assets: AssetRecord[];
  earlier: EarlierSaves;
  cacheDir: string;
  own?: OwnFile | undefined;
  /** What the files say that they have of the board. */
  revisions?: Revisions | undefined;
  /** A recovery copy among them, which is written with what there is if not all of it can be saved. */
  copy?: string;
  /** How many bytes of media may be copied again for a destination, where that isn't any number. */
  mayCopy?: Readonly<Record<string, number>> | undefined;
  /** The drawings if they stand apart: packed ones, and of those that follow the scene's own text how many bytes each. */
  drawings?: readonly (PackedDrawings | number)[];
};

/** The text once it has been read, and after each destination what later saves can build on. */
export type SaveNews = { scene: BoardText } | { earlier: EarlierSaves } | { drawings: readonly PackedDrawings[] };

export type SaveAnswer = {
  /** What the last destination is now, and how long it took to write, in milliseconds. */
  file: KnownFile | undefined;
  took: number;
  /** Destinations that stay as they were, and how many bytes would have to be copied for them. */
  left: Readonly<Record<string, number>>;
  /** Media that have another file now, or another version of it, by the key of what they had. */
  moved: Map<string, FileVersion>;
  /** Why only the recovery copy was written, without what can't be saved. */
  problem?: string;
  /** The name of the copy that has what another program had written into the board's own file. */
  kept?: string | undefined;
};

/** The board's own file among the destinations. */
export type OwnFile = {
  path: string;
  known: KnownFile | undefined;
  /** Where another program's version of it goes. Without this, that stays, and the save fails. */
  keepIn?: string;
  name?: string;
};

export type OpenedBoard = {
  scene: BoardText;
  assets: AssetRecord[];
  archive: SavedArchive | undefined;
  file: KnownFile | undefined;
};

/** A board. Its drawings follow if it isn't whole. */
export type FirstPart = OpenedBoard & { isWhole: boolean };
export type BoardPart = FirstPart | DrawingsText;

export const jobs = {
  async save(
    { destinations, scene, assets, earlier, cacheDir, own, revisions, copy, mayCopy = {}, drawings = [] }: SaveJob,
    tell?: (news: SaveNews) => void,
  ): Promise<SaveAnswer> {
    const records = new Map(assets.map((asset) => [asset.id, asset]));
    const { board, packed } = scene instanceof Uint8Array ? readParts(scene, drawings) : { board: scene, packed: [] };
    if (packed.length) tell?.({ drawings: packed });
    if (scene instanceof Uint8Array) tell?.({ scene });
    const needed = new Set(board.items.map(({ assetId = '' }) => keyOf(records.get(assetId) ?? { path: '' })));
    const moved = await rescueRemoved(needed, assets, earlier, cacheDir);
    const left: Record<string, number> = {};
    let began = 0;
    let kept: string | undefined;
    const steps = {
      ...(revisions && { comment: commentOf(revisions) }),
      before: async (path: string) => {
        began = performance.now();
        if (path === own?.path) kept = await giveWay(own);
      },
      mayCopy: (path: string) => mayCopy[path] ?? Number.POSITIVE_INFINITY,
      left: (path: string, bytes: number) => void (left[path] = bytes),
      lost: (medium: FileVersion, now: FileVersion) => moved.set(keyOf(medium), now),
      after: () => tell?.({ earlier }),
    };
    const find = (id: string) => records.get(id);
    const problem = await saveArchives(destinations, board, find, earlier, steps, packed).then(
      () => undefined,
      async (error: Error) => {
        const { scene: rest, names } = copy ? withoutLost(board, find, earlier) : { scene: board, names: [] };
        if (!copy || !names.length) throw error;
        const comment = commentOf({ ...revisions, lacks: names.length });
        await saveArchives([copy], rest, find, earlier, { ...steps, comment }, packed);
        return error.message;
      },
    );
    const file = knownFile(destinations.at(-1)!);
    return { file, took: performance.now() - began, left, moved, kept, ...(problem && { problem }) };
  },
  isThere: async (path: string): Promise<boolean> => !!fileStatus(path),
  /** Answers the text again, which its sender no longer has. */
  async check(scene: BoardText): Promise<BoardText> {
    validateScene(readWithoutPoints(scene));
    return scene;
  },
  async open(source: string, cacheDir: string): Promise<OpenedBoard> {
    const { scene, ...rest } = await open(source, cacheDir);
    return { scene: writeBoard(scene), ...rest };
  },
  /** Tells the board first, and then its drawings if there are many. By then all of it has been checked. */
  async openInParts(source: string, cacheDir: string, isOurs: boolean, tell: (news: BoardPart) => void): Promise<void> {
    if (isOurs) attempt(() => cutOffRest(source));
    const { scene, ...rest } = await open(source, cacheDir);
    const lists = listsOf(scene.annotations);
    const isWhole = lists.length < 2;
    tell({ scene: writeBoard(isWhole ? scene : { ...scene, annotations: [] }), isWhole, ...rest });
    if (!isWhole) tell(drawingsText(lists));
  },
  /** Soon after the start; that is given only by the run that has the profile to itself. */
  async begin(profile: string, start?: number): Promise<string | null> {
    if (start) await clearLeftovers(profile, start).catch(() => {});
    return preserveStartup(profile, untitled);
  },
  clearUnpacked,
  rescue,
  preserveStartup,
  copyFrom,
  newerCopy: (profile: string, path: string) => newerCopy(profile, path, recoveryFolder(profile)),
  fateOf: async (path: string, known: KnownFile | undefined) => fateOf(path, known),
  knownFile: async (path: string): Promise<KnownFile | undefined> => knownFile(path),
  preserveRecovery,
  keepAs,
};
export type Jobs = typeof jobs;

async function open(source: string, cacheDir: string): Promise<Omit<OpenedBoard, 'scene'> & { scene: Scene }> {
  const register = (path: string, name: string, start?: Buffer) => registerAsset(path, name, undefined, start);
  const { scene, archive, file } = await openToSave(source, cacheDir, register);
  await clearUnfinished(source);
  return { scene, assets: [...assetRecords()], archive, file };
}

/** A page reads so many bytes of text within a frame. */
const longestList = 900_000;

function listsOf(drawings: readonly Annotation[]): Annotation[][] {
  const lists: Annotation[][] = [];
  let room = 0;
  for (const drawing of drawings) {
    if (room <= 0) {
      lists.push([]);
      room = longestList;
    }
    lists.at(-1)!.push(drawing);
    room -= sizeOf(drawing.points) + 200;
  }
  return lists;
}

/** Checks and packs the drawings that are new. */
function readParts(
  text: BoardText,
  drawings: readonly (PackedDrawings | number)[],
): { board: Scene; packed: PackedDrawings[] } {
  let end = text.length - drawings.reduce<number>((sum, part) => sum + (typeof part === 'number' ? part : 0), 0);
  const board = readBoard(text.subarray(0, end)) as Scene;
  const packed = drawings.map((part) => {
    if (typeof part !== 'number') return part;
    const own = Buffer.from(text.buffer, text.byteOffset + end, part);
    end += part;
    const annotations = readWithoutPoints(Buffer.concat([Buffer.from('['), own, Buffer.from(']')])) as Annotation[];
    validateScene({ version: 1, items: [], annotations });
    return { ...packText(own), count: annotations.length };
  });
  if (packed.reduce((sum, { count }) => sum + count, 0) > limits.annotations)
    throw new Error('This scene is too large to open.');
  return { board, packed };
}

/** Another program's version may matter to somebody. It may give way, but isn't lost. */
async function giveWay({
  path,
  known,
  keepIn,
  name = basename(path, archiveExtension),
}: OwnFile): Promise<string | undefined> {
  const fate = fateOf(path, known);
  if (fate && !keepIn)
    throw new Error(
      fileStatus(dirname(path))
        ? `This board's file was ${fate} by another program. Save the board to write it again.`
        : // A stick that was pulled out takes the folder along. Once it is back, all goes on by itself.
          "The folder of this board's file is gone. Connect its drive again, or save a copy in another place.",
    );
  if (fate !== 'changed' || !keepIn) return undefined;
  await preserveRecovery(path, keepIn, name);
  return name;
}
