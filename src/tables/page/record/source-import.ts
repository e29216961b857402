// Media that a record takes from a shared link, and the comments of a shared review.

import type { Provider } from '../../../imports/hosts.ts';
import type { SharedLink } from '../../../imports/shared-file.ts';
import { toast } from '../../../page/toast.ts';
import { heldItems } from '../../records/board-media.ts';
import type { Column, Row } from '../../table.ts';
import { fetchComments, importSource, type Resume, takeBack } from '../board/import-source.ts';
import { openProgress } from '../chrome/progress.ts';
import { isBusy, isLocked, notStored, table, thisTable } from '../state/tables.ts';
import { addMedium, isFull, latestOf } from './versions.ts';

export const providerNames = {
  dropbox: 'Dropbox',
  google: 'Google Drive',
  frameio: 'Frame.io',
} as const satisfies Record<Provider, string>;

/**
 * With the `resume` of an earlier attempt, what that has downloaded is used again. If the user gives up, nothing of it stays
 * on the board.
 */
export async function sourceImport(
  row: Row,
  source: SharedLink<Provider>,
  field?: Column,
  resume: Resume = {},
): Promise<void> {
  if (isBusy()) throw new Error('Please wait for the current change to finish.');
  if (isFull(row)) return;
  const isHere = thisTable();
  const progress = openProgress(`Importing from ${providerNames[source.provider]}`, 'Connecting to source…');
  try {
    const item = await importSource(source, progress.tell, resume);
    if (isHere()) {
      progress.tell({ stage: 'Linking to table' });
      if (!(await addMedium(row, item, field, source))) throw notStored('Could not link the asset to the row.');
    }
    progress.end();
  } catch (error) {
    if (!isHere()) return progress.end();
    const { item } = resume;
    // The record has it already, and only has to be sent again.
    const isHeld = !!item && heldItems(table()).has(item.id);
    if (await progress.fail(error, 'Import needs attention', true)) return sourceImport(row, source, field, resume);
    if (item && !isHeld) await takeBack(item);
  }
}

/** Reads what reviewers have written since the video was imported. */
export async function fetchFrameComments(row: Row, source: { readonly url: string }): Promise<void> {
  if (isLocked()) return;
  const latest = latestOf(row);
  if (!latest) throw new Error('Import the video first.');
  const isHere = thisTable();
  const progress = openProgress('Fetching Frame.io comments', 'Reading shared review comments...');
  try {
    const changed = await fetchComments(source, latest.itemId);
    progress.end();
    if (isHere()) toast(changed ? `${changed} comments imported or updated.` : 'No new comments.');
  } catch (error) {
    await progress.fail(error);
  }
}
