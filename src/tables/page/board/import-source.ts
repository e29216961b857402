// Puts what a shared link leads to onto the board for a record, and reads the comments of a shared review again.

import type { OnProgress } from '../../../bridge/progress.ts';
import { canEdit, requireEdit } from '../../../canvas/page/board/access.ts';
import { amend, edit } from '../../../canvas/page/board/edits.ts';
import { scene, thisBoard } from '../../../canvas/page/board/scene.ts';
import { autosave, saveAll } from '../../../canvas/page/commands/autosave.ts';
import { addImported, dimensions } from '../../../canvas/page/commands/import.ts';
import type { Provider } from '../../../imports/hosts.ts';
import { mergeFrameComments } from '../../../imports/review-comments.ts';
import type { SharedLink } from '../../../imports/shared-file.ts';
import type { Item } from '../../../model/scene.ts';
import type { AskTeam } from '../../changes/requests.ts';
import { place } from '../state/tables.ts';
import { teamTables } from '../state/team-store.ts';
import { boardItem } from './objects.ts';

/** What an earlier attempt has reached already. */
export type Resume = { item?: Item };

/** Imports come onto boards of this computer as well as onto those of a team. */
const ask: AskTeam = (action, ...data) => (place?.askTeam ?? teamTables().ask)(action, ...data);

/** Answers the new item once the board is saved with it. With the same `resume`, nothing is downloaded twice. */
export async function importSource(
  source: SharedLink<Provider>,
  onProgress: OnProgress,
  resume: Resume = {},
): Promise<Item> {
  requireEdit();
  const isHere = thisBoard();
  const progressId = crypto.randomUUID();
  const stop = board.onProjectProgress(({ id, ...progress }) => {
    if (id === progressId) onProgress(progress);
  });
  try {
    if (!resume.item) {
      onProgress({ stage: 'Connecting to source' });
      resume.item = await download(source, progressId, onProgress, isHere);
    }
    if (!isHere()) throw new Error('Board changed during import.');
    onProgress({ stage: 'Preparing board upload' });
    // Unless the board is saved with it, nothing else may have the file.
    if ((await saveAll()) || place?.askTeam)
      await ask('source-complete', { assetId: resume.item.assetId!, progressId });
    return resume.item;
  } finally {
    stop();
  }
}

async function download(
  source: SharedLink<Provider>,
  progressId: string,
  onProgress: OnProgress,
  isHere: () => boolean,
): Promise<Item> {
  const { assets, frameio } = await ask('source', { source, progressId });
  const asset = assets[0]!;
  try {
    if (!isHere()) throw new Error('Board changed during import.');
    const review = frameio && mergeFrameComments({}, frameio, Date.now()).fields;
    onProgress({ stage: 'Adding media to board' });
    const before = new Set(scene.items);
    const size = await dimensions(asset);
    await addImported({ assets: [{ ...asset, size }], errors: [] }, undefined, isHere, true);
    const item = scene.items.find((item) => !before.has(item));
    if (!item) throw new Error('Could not open the downloaded media.');
    if (review) amend(item, review);
    return item;
  } catch (error) {
    await ask('source-drop', { assetId: asset.id }).catch(console.error);
    throw error;
  }
}

/** Takes an import off the board again that no record holds. An undo brings it back. */
export async function takeBack({ id, assetId }: Item): Promise<void> {
  if (!boardItem(id) || !canEdit()) return;
  edit(() => {
    scene.annotations = scene.annotations.filter(({ parent }) => parent !== id);
    scene.items = scene.items.filter((item) => item.id !== id);
  });
  await ask('source-drop', { assetId: assetId!, mayReturn: true });
}

/** Reads the comments of an imported review again. Answers how many notes are new or different. */
export async function fetchComments({ url }: { url: string }, itemId: string): Promise<number> {
  requireEdit();
  const isHere = thisBoard();
  const { assetId, frameio } = boardItem(itemId) ?? {};
  if (!assetId || !frameio) throw new Error('Import this Frame.io video first to link its version.');
  const review = await ask('frame-comments', { source: { url }, assetId, fileId: frameio.fileId });
  const item = isHere() && boardItem(itemId);
  if (!item) throw new Error('Board changed during fetch.');
  const { changed, fields } = mergeFrameComments(item, review, Date.now());
  edit(() => Object.assign(item, fields));
  await autosave();
  return changed;
}
