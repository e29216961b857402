// A new record from a view that isn't the grid: its name is asked for, the place in the view gives the rest.

import { sectionRecord } from '../../records/row-order.ts';
import type { Value } from '../../table.ts';
import { isLocked, mutate } from '../state/tables.ts';
import { keepInView } from '../state/view.ts';
import { askName } from './ask-name.ts';

export function createRow(values: Readonly<Record<string, Value>> = {}): void {
  if (isLocked()) return;
  askName({
    title: 'New row',
    confirm: 'Create',
    limit: 10_000,
    save: (name) =>
      mutate((copy) => {
        const row = sectionRecord(copy);
        Object.assign(row.values, values, { [copy.columns[0]!.id]: name });
        // A formula would hide the name that was typed.
        if (copy.columns[0]!.type === 'formula') row.primaryCell = { mode: 'text' };
        keepInView(row.id);
        copy.rows.push(row);
      }),
  });
}
