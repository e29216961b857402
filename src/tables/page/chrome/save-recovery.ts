// Says above the table what could not be saved, until it is: then it can be sent again, and where others changed the same
// values, the user decides.

import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { conflictTexts } from '../../changes/conflict-text.ts';
import { cellText } from '../../values/cell-values.ts';
import { retryTables, workspace } from '../state/tables.ts';
import type { Block } from './order.ts';

export function saveRecovery(): Block {
  const text = make('span');
  const retry = button('Retry save', () => retryTables());
  const review = button('Review conflicts', reviewConflicts);
  return {
    element: make('div', { className: 'project-recovery', role: 'alert', hidden: true }, text, retry, review),
    draw() {
      const { error = '', saving = false, conflicts = [] } = workspace?.status ?? {};
      this.element.hidden = !error;
      const sentence = `${error} Your unsaved changes are retained.`;
      // Written anew, it would be read aloud again.
      if (error && text.textContent !== sentence) text.textContent = sentence;
      retry.disabled = saving;
      review.hidden = !conflicts.length;
    },
  };
}

async function reviewConflicts(): Promise<void> {
  const { status, catalog } = workspace!;
  const ids = new Set(status.conflicts.flatMap(({ tableId = [] }) => tableId));
  const states = await Promise.all([...ids].map((id) => workspace!.load(id)));
  const tables = states.flatMap(({ table }) => table ?? []);
  const linked = states.flatMap(({ relatedTables }) => Object.values(relatedTables));
  const records = linked.flatMap((table) =>
    table.rows.map((row) => ({ id: row.id, name: cellText(table, row, table.columns[0]!) })),
  );
  const texts = conflictTexts(status.conflicts, tables, [...catalog.members, ...catalog.tables, ...records]);
  const conflicts = texts.map(({ place, server, mine }) =>
    make(
      'div',
      { className: 'project-conflict' },
      make('b', { dir: 'auto' }, place),
      ...[make('span', {}, 'Server: '), make('code', {}, server)],
      ...[make('span', {}, 'Your draft: '), make('code', {}, mine)],
    ),
  );
  const apply = button(
    'Apply my conflicting values',
    () => {
      dialog.close();
      return retryTables(true);
    },
    { className: 'primary' },
  );
  const dialog = openDialog(
    'Conflicting table changes',
    ...conflicts,
    make(
      'p',
      {},
      'Unrelated server changes will be kept. Choose whether to apply your values to the conflicting fields.',
    ),
    make('p', {}, 'To keep a value of the server, write it into its cell before you retry.'),
    make('footer', {}, cancelButton('Keep reviewing'), apply),
  );
}
