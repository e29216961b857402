// Puts a file onto the board for a record.

import { requireEdit } from '../../../canvas/page/board/access.ts';
import { scene, thisBoard } from '../../../canvas/page/board/scene.ts';
import { autosave } from '../../../canvas/page/commands/autosave.ts';
import { addImported } from '../../../canvas/page/commands/import.ts';
import type { ImportResult } from '../../../media/incoming.ts';
import type { Item } from '../../../model/scene.ts';
import { call } from '../../../page/results.ts';
import { openProgress } from '../chrome/progress.ts';
import { place } from '../state/tables.ts';
import { takeBack } from './import-source.ts';

/** Lets the user choose a file. Answers its item; nothing if he chose none. */
export async function importLocal(): Promise<Item | undefined> {
  // Asked before the file dialog, so nobody chooses a file that may not be added.
  requireEdit();
  const isHere = thisBoard();
  // A team's board has its own way to ask for a file; otherwise the desktop bridge opens the
  // chooser.
  const chosen = await (place?.askTeam ? place.askTeam('local-file') : call<ImportResult | null>(board.importFiles()));
  if (!chosen) return undefined;
  if (!isHere()) throw new Error('Board changed during import.');
  const progress = openProgress('Adding media', 'Adding media to board…');
  try {
    // addImported's answer isn't used here, so the new item is found as the one that was not on
    // the board before.
    const before = new Set(scene.items);
    // A record takes one file: of three chosen, only the first is added.
    await addImported({ ...chosen, assets: chosen.assets.slice(0, 1) }, undefined, isHere, true);
    const item = scene.items.find((item) => !before.has(item));
    if (!item) throw new Error('Choose an image, video, audio or PDF.');
    progress.tell({ stage: 'Uploading board media' });
    try {
      await autosave();
    } catch (error) {
      // An item that could not be saved leaves the board again, and the caller still gets the
      // error of the save.
      await takeBack(item);
      throw error;
    }
    return item;
  } finally {
    progress.end();
  }
}
