// Asks for the name of a new table.

import { make } from '../../../page/elements.ts';
import { labelled } from '../../../page/inputs.ts';
import { createTable } from '../state/tables.ts';
import { openForm } from './form.ts';

/**
 * Opens a form for the name of a new table. The last dialog is kept here, so a second call does
 * nothing while that one is still open.
 */
let dialog: HTMLDialogElement | undefined;

export function createTableDialog(): void {
  if (dialog?.open) return;
  // Made once per dialog, so that another try after a failure passes the same id.
  const id = crypto.randomUUID();
  const name = make('input', { maxLength: 100, placeholder: 'Name your table', autocomplete: 'off' });
  const form = openForm(
    {
      ...{ title: 'Create table', confirm: 'Create table', name },
      save: () => createTable(name.value.trim(), id, () => form.open),
    },
    labelled('Name your table', name),
  );
  form.classList.add('project-create-table');
  dialog = form;
}
