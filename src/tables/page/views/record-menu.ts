// The menu of a record, wherever it is seen.

import { openRecordMenu } from '../grid/record-line.ts';

/** Elements that stand for records name them as `data-row` or `data-record`. */
export function offerRecordMenu(view: HTMLElement): void {
  view.addEventListener('contextmenu', (event) => {
    const { row, record = row } =
      (event.target as Element).closest<HTMLElement>('[data-row], [data-record]')?.dataset ?? {};
    if (!record) return;
    event.preventDefault();
    openRecordMenu(record, event);
  });
}
