// The record whose details are open beside the view.

import { announcement } from '../../../page/announcement.ts';
import { flush, getWorkspace, isOpen, selectTable, state, table, tablesChanged } from './tables.ts';

/** Its id, or ''. */
export let openRecordId = '';
export const recordOpened = announcement();

// Its board has gone.
tablesChanged.hear(() => {
  if (state || !openRecordId) return;
  openRecordId = '';
  recordOpened.tell();
});

/** Opens a record's details, from any view; '' closes them. What can't be stored yet stays open, and says why. */
export async function openRecord(id: string): Promise<void> {
  if (openRecordId) {
    try {
      await flush();
    } catch {
      return;
    }
  }
  openRecordId = id;
  recordOpened.tell();
}

/** Opens the panel with the record, from wherever somebody names it. */
export async function openTableRecord(tableId: string, recordId: string): Promise<void> {
  const { tables } = await getWorkspace().refresh();
  if (!tables.some(({ id }) => id === tableId)) throw new Error('This table is no longer available.');
  await selectTable(tableId);
  // He has gone on meanwhile.
  if (!isOpen || state?.tableId !== tableId) return;
  if (!table().rows.some(({ id }) => id === recordId))
    throw new Error('This record is no longer available. Refresh notifications.');
  await openRecord(recordId);
}
