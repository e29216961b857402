// Asks for the name of a new table.

import { button, cancelButton, confirmByEnter, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { toast } from '../../../page/toast.ts';
import { createTable } from '../state/tables.ts';

let open: HTMLDialogElement | undefined;

export function createTableDialog(): void {
  if (open?.open) return;
  const id = crypto.randomUUID();
  const name = make('input', { maxLength: 100, placeholder: 'Name your table', autocomplete: 'off' });
  const error = make('p', { className: 'field-error', role: 'status' });
  const submit = button(
    'Create table',
    async () => {
      if (!name.value.trim()) {
        name.focus();
        return;
      }
      submit.disabled = true;
      error.textContent = '';
      try {
        await createTable(name.value.trim(), id, () => dialog.open);
        dialog.close();
      } catch (failure) {
        error.textContent = (failure as Error).message;
        if (!dialog.open) toast(error.textContent, true);
      } finally {
        submit.disabled = false;
      }
    },
    { className: 'primary' },
  );
  confirmByEnter(name, submit);
  const field = make('label', {}, make('span', {}, 'Name your table'), name);
  const dialog = openDialog('Create table', field, error, make('footer', {}, cancelButton(), submit));
  dialog.classList.add('project-create-table');
  open = dialog;
}
