// Changes of one record or one section. Others may delete it at any time.

import type { Row, Section, Table } from '../../table.ts';
import { mutate } from './tables.ts';

/** As `mutate`, for one record of the open table. */
export const mutateRecord = (id: string, change: (row: Row, table: Table) => void): Promise<boolean> =>
  mutate((copy) => {
    const row = copy.rows.find((row) => row.id === id);
    if (!row) throw new Error('This record no longer exists.');
    change(row, copy);
  });

/** The same for a section. */
export const mutateSection = (
  id: string,
  change: (section: Section) => void,
  refusal = 'This section no longer exists.',
): Promise<boolean> =>
  mutate(({ sections }) => {
    const section = sections?.find((section) => section.id === id);
    if (!section) throw new Error(refusal);
    change(section);
  });
