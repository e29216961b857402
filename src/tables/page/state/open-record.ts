// The record whose details are open beside the view.

import { announcement } from '../../../page/announcement.ts';
import { flush } from './tables.ts';

/** Its id, or ''. */
export let openRecordId = '';
export const recordOpened = announcement();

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
