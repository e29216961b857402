// The record whose details are open beside the view.

import { announcement } from '../../../page/announcement.ts';

/** Its id, or ''. */
export let openRecordId = '';
export const recordOpened = announcement();

/** Opens a record's details, from any view; '' closes them. */
export function openRecord(id: string): void {
  openRecordId = id;
  recordOpened.tell();
}
