// Changes of one record. Others may delete it at any time.

import type { Row, Table } from '../../table.ts';
import { mutate } from '../state/tables.ts';

/** As `mutate`, for one record of the open table. */
export const mutateRecord = (id: string, change: (row: Row, table: Table) => void): Promise<boolean> =>
  mutate((copy) => {
    const row = copy.rows.find((row) => row.id === id);
    if (!row) throw new Error('This record no longer exists.');
    change(row, copy);
  });
