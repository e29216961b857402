// Says above the table what could not be saved, until it is: then it can be sent again, and where others changed the same
// values, the user decides.

import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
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

function reviewConflicts(): void {
  const shown = (value: unknown): string => (value === undefined ? 'deleted' : JSON.stringify(value));
  const conflicts = workspace!.status.conflicts.map(({ path, server, mine }) =>
    make(
      'div',
      { className: 'project-conflict' },
      make('b', {}, path),
      ...[make('span', {}, 'Server: '), make('code', {}, shown(server))],
      ...[make('span', {}, 'Your draft: '), make('code', {}, shown(mine))],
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
    make('footer', {}, cancelButton('Keep reviewing'), apply),
  );
}
