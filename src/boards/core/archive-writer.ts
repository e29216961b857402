// Writes boards to archives, one at a time. Each builds on the last ones, which still have the media whose files have gone
// since.

import { stat } from 'node:fs/promises';
import pLimit from 'p-limit';
import { isNotAnswering, isOn, lostDrives, notAnswering, onDrivesOf } from '../../core/drives.ts';
import { fileFailure } from '../../core/file-failure.ts';
import { type FileVersion, keyOf, versionOf } from '../../core/file-version.ts';
import { type AssetRecord, adoptAsset, assetRecords, findAsset } from '../../media/core/assets.ts';
import { heldFiles, holdFile, releaseFiles } from '../../media/core/held-files.ts';
import type { Scene } from '../../model/scene.ts';
import type { SentDrawings } from '../board-files.ts';
import { type EarlierSaves, type SavedArchive, withMoved } from './archive-versions.ts';
import type { BoardText } from './board-text.ts';
import { inBackground } from './in-background.ts';
import type { PackedDrawings, SaveAnswer, SaveJob, SaveNews } from './save-jobs.ts';

/** `ours` is where this application keeps archives; `tellOverwritten` hears of media whose only file has been written over. */
export function archiveWriter(ours: string[], cacheDir: string, tellOverwritten: (name: string) => void) {
  let earlier: EarlierSaves = { ours, archives: [] };
  /** As the last autosave had them. */
  let lastDrawings: readonly PackedDrawings[] = [];

  /** A save replaces the archives that others read. */
  const inTurn = pLimit(1);

  const found = (lost = lostDrives()): EarlierSaves => ({ ...earlier, held: heldFiles(), lost });
  /** An undo may want back what has been taken off the board. */
  let holding: Promise<unknown> = Promise.resolve();
  function keepFound({ archives }: EarlierSaves): void {
    const before = earlier.archives.at(-1)?.media ?? [];
    earlier = { ours, archives };
    const kept = new Set(archives.at(-1)?.media.map(keyOf));
    releaseFiles(kept);
    const removed = before.filter((medium) => !kept.has(keyOf(medium)));
    holding = Promise.allSettled(removed.map((medium) => onDrivesOf([medium.path], () => holdFile(medium))));
  }

  /** Writes the board to each file in turn. */
  async function write(
    paths: string[],
    scene: Scene | BoardText,
    more: Pick<SaveJob, 'own' | 'drawings' | 'mayCopy' | 'revisions' | 'copy'> = {},
  ): Promise<SaveAnswer> {
    const assets = [...assetRecords()];
    const files = [...paths, ...assets.map(({ path }) => path)];
    let text = scene;
    // The thread gives it back before it goes to any drive.
    const hear = (news: SaveNews): void => {
      if ('scene' in news) text = news.scene;
      else if ('drawings' in news) lastDrawings = news.drawings;
      else keepFound(news.earlier);
    };
    for (;;) {
      const lost = lostDrives();
      const reached = paths.filter((path) => !isOn(lost, path));
      const needed = files.filter((file) => !isOn(lost, file));
      const save = (): Promise<SaveAnswer> => {
        const known = { scene: text, assets, earlier: found(lost) };
        return inBackground(needed, 'save', { destinations: reached, cacheDir, ...known, ...more }, hear);
      };
      try {
        if (reached.length) {
          const answer = await inTurn(save);
          for (const [key, now] of answer.moved) move(key, now);
          await holding;
          if (reached.length === paths.length) return answer;
        }
        throw notAnswering();
      } catch (error) {
        // Whatever doesn't need the drive that has just stopped answering is saved without it.
        if (!isNotAnswering(error) || lostDrives().length <= lost.length) throw fileFailure(error, 'save this scene');
      }
    }
  }

  /** Gives a medium another file, or the version that its own has now: then somebody has written over the only one. */
  function move(key: string, now: FileVersion): void {
    let overwritten = '';
    for (const asset of [...assetRecords()].filter((each) => keyOf(each) === key)) {
      if (asset.path === now.path) overwritten = asset.name;
      adoptAsset({ ...asset, ...now });
    }
    if (overwritten) tellOverwritten(overwritten);
  }

  /** Finds a medium in the last saves whose file has gone. Answers whether there is one again. */
  function rescue({ id, path, version }: AssetRecord): Promise<boolean> {
    return inTurn(async () => {
      const asset = findAsset(id);
      const key = keyOf({ path, version });
      if (!asset || keyOf(asset) !== key) return !!asset;
      const saves = found();
      const files = saves.archives.map((archive) => archive.path).filter((file) => !isOn(saves.lost, file));
      const copy = await inBackground(files, 'rescue', { path, version }, saves, cacheDir);
      if (!copy) return false;
      move(key, copy);
      // So that the next save still has it in the last one.
      earlier = { ours, archives: withMoved(earlier.archives, key, copy) };
      return true;
    });
  }

  /** Takes what lies there now for a medium that can be found nowhere. */
  async function takeNew(asset: AssetRecord): Promise<void> {
    const status = await onDrivesOf([asset.path], () => stat(asset.path)).catch(() => undefined);
    if (status?.isFile()) move(keyOf(asset), { path: asset.path, version: versionOf(status) });
  }

  /** Forgets the last board's saves. Those of the next can build on the archive that it was opened from. */
  function buildOn(archive?: SavedArchive): void {
    earlier = { ours, archives: archive ? [archive] : [] };
    releaseFiles(heldFiles().keys());
  }

  return {
    write,
    rescue,
    takeNew,
    buildOn,
    /** Has the last board's save gone there? */
    has: (path: string): boolean => earlier.archives.some((archive) => archive.path === path),
    /** What the page has sent of them, and what it knows that the last autosave had. */
    drawingsOf: (sent?: readonly SentDrawings[]): SaveJob['drawings'] =>
      sent?.map((part) => ('bytes' in part ? part.bytes : lastDrawings[part.last]!)),
  };
}
