// The work on large files: boards are read, checked, packed and written in a thread of their own, so that the
// core's stays free for the pages.

import { type AssetRecord, assetRecords, registerAsset } from '../../media/core/assets.ts';
import type { Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import type { EarlierSaves, SavedArchive } from './archive-versions.ts';
import { type BoardText, readBoard, writeBoard } from './board-text.ts';
import { clearLeftovers, clearUnfinished } from './leftovers.ts';
import { openToSave } from './open-archive.ts';
import { preserveRecovery } from './recovery.ts';
import { preserveStartup } from './recovery-startup.ts';
import { copyFromSave } from './rescue.ts';
import { saveArchives } from './save-archive.ts';

export type SaveJob = {
  destinations: string[];
  scene: Scene | BoardText;
  assets: AssetRecord[];
  earlier: EarlierSaves;
};

export type OpenedBoard = { scene: BoardText; assets: AssetRecord[]; archive: SavedArchive | undefined };

export const jobs = {
  async save({ destinations, scene, assets, earlier }: SaveJob): Promise<EarlierSaves> {
    const records = new Map(assets.map((asset) => [asset.id, asset]));
    const board = scene instanceof Uint8Array ? (readBoard(scene) as Scene) : scene;
    await saveArchives(destinations, board, (id) => records.get(id), earlier);
    return earlier;
  },
  /** Answers the text again, which its sender no longer has. */
  async check(scene: BoardText): Promise<BoardText> {
    validateScene(readBoard(scene));
    return scene;
  },
  async open(source: string, cacheDir: string): Promise<OpenedBoard> {
    const { scene, archive } = await openToSave(source, cacheDir, registerAsset);
    await clearUnfinished(source);
    return { scene: writeBoard(scene), assets: [...assetRecords()], archive };
  },
  clearLeftovers,
  copyFromSave,
  preserveStartup,
  preserveRecovery,
};
export type Jobs = typeof jobs;
