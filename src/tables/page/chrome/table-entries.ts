// What "⋯" offers for the table as a whole.

import { confirmDialog } from '../../../chrome/page/dialogs.ts';
import { make } from '../../../page/elements.ts';
import { labelled } from '../../../page/inputs.ts';
import type { MenuEntry } from '../../../page/menu.ts';
import { isLocked, load, mutate, table, workspace } from '../state/tables.ts';
import { openForm } from './form.ts';

/**
 * A function, so the lock is looked up anew whenever the entry is asked for.
 */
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
  // An input's list property is read-only, so the attribute has to name the datalist. It does so
  // by id, which is why the datalist goes into the form too.
  field.setAttribute('list', zones.id);
  openForm(
    {
      ...{ title: 'Table timezone', confirm: 'Apply' },
      save: () => mutate((copy) => (copy.timeZone = field.value.trim())),
    },
    ...[labelled('Table timezone', field), zones],
  );
}

export const reload = (): MenuEntry => ({
  label: 'Reload',
  icon: 'refresh',
  async run() {
    // Without a pending draft there is neither a question nor anything to discard. With one, a no
    // leaves all as it is, and a yes discards the draft before load is called.
    const { pending } = workspace!.status;
    if (pending && !(await confirmDialog('Discard the retained unsaved table draft and reload?'))) return;
    if (pending) await workspace!.discard();
    await load();
  },
});
