// Asks for the name of a new table.

import { make } from '../../../page/elements.ts';
import { showBoardDialog } from '../board/host.ts';
import { createTable } from '../state/tables.ts';

let isShown = false;

export function createTableDialog(): void {
  if (isShown) return;
  isShown = true;
  const name = make('input', { maxLength: 100, placeholder: 'Name your table', autocomplete: 'off' });
  const error = make('p', { className: 'field-error project-create-error', role: 'status' });
  const cancel = make('button', { type: 'button', value: 'cancel' }, 'Cancel');
  const submit = make('button', { type: 'button', className: 'primary project-create-submit' }, 'Create table');
  const dialog = make(
    'dialog',
    { className: 'project-column-dialog project-create-table', ariaLabel: 'Create table' },
    make('h2', {}, 'Create table'),
    make('label', {}, make('span', {}, 'Name your table'), name),
    error,
    make('footer', {}, cancel, submit),
  );
  const create = async (): Promise<void> => {
    if (!name.value.trim()) return name.focus();
    submit.disabled = true;
    error.textContent = '';
    try {
      await createTable(name.value.trim());
      dialog.close();
    } catch (failure) {
      error.textContent = (failure as Error).message;
    } finally {
      submit.disabled = false;
    }
  };
  submit.addEventListener('click', () => void create());
  name.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return;
    event.preventDefault();
    submit.click();
  });
  dialog.addEventListener('close', () => (isShown = false));
  showBoardDialog(dialog);
  name.focus();
}
