// What "⋯" offers for the table as a whole.

import { confirmDialog } from '../../../chrome/page/dialogs.ts';
import { button, cancelButton, confirmByEnter, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import type { MenuEntry } from '../../../page/menu.ts';
import { isLocked, load, mutate, notStored, table, workspace } from '../state/tables.ts';

export const timeZone = (): MenuEntry => ({
  label: 'Table timezone…',
  icon: 'calendar',
  isDisabled: isLocked(),
  run: askForZone,
});

function askForZone(): void {
  const zones = make(
    'datalist',
    { id: 'time-zones' },
    ...Intl.supportedValuesOf('timeZone').map((value) => make('option', { value })),
  );
  const field = make('input', { value: table().timeZone ?? 'UTC', autocomplete: 'off' });
  field.setAttribute('list', zones.id);
  const error = make('p', { className: 'field-error', role: 'status' });
  const apply = button(
    'Apply',
    async () => {
      try {
        if (await mutate((copy) => (copy.timeZone = field.value.trim()))) dialog.close();
        else error.textContent = notStored('Not saved.').message;
      } catch (failure) {
        error.textContent = (failure as Error).message;
      }
    },
    { className: 'primary' },
  );
  confirmByEnter(field, apply);
  const label = make('label', {}, make('span', {}, 'Table timezone'), field);
  const dialog = openDialog('Table timezone', label, zones, error, make('footer', {}, cancelButton(), apply));
}

export const reload = (): MenuEntry => ({
  label: 'Reload',
  icon: 'refresh',
  async run() {
    const { pending } = workspace!.status;
    if (pending && !(await confirmDialog('Discard the retained unsaved table draft and reload?'))) return;
    if (pending) await workspace!.discard();
    await load();
  },
});
