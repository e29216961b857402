// Templates in the sidebar: to start an empty table with, and to keep how this one is built.

import { isolated } from '../../../model/isolated.ts';
import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { choicesOf, labelled, selectOf } from '../../../page/inputs.ts';
import { toast } from '../../../page/toast.ts';
import { type TableTemplate, withPrimary } from '../../changes/templates.ts';
import type { Column } from '../../table.ts';
import type { TableEntry } from '../chrome/block.ts';
import { openForm } from '../chrome/form.ts';
import { getWorkspace, isLocked, mutate, saveStatus, state, table } from '../state/tables.ts';
import { applyView } from '../state/view.ts';
import { readTemplates, saveTemplate } from './library.ts';
import { resolveTemplate } from './resolve.ts';

/**
 * Offers two entries: one builds an empty table from a saved template, the other keeps the open
 * table's columns as a new template. Using a template goes from a preview through the resolving of
 * its links to a single `mutate` that replaces the columns, and then to a fresh view. The entries
 * are functions, so the lock is looked up whenever they are called.
 */
export const templateEntries: readonly TableEntry[] = [
  () => ({ label: 'Use template…', icon: 'file', run: useTemplate, isDisabled: isLocked() }),
  () => ({ label: 'Save as template…', icon: 'save', run: askForName, isDisabled: isLocked() }),
];

export function useTemplate(): void {
  // Read once, on opening: a library that can't be read fails before there is a dialog, and
  // templates saved later don't appear in this one.
  const library = readTemplates(state!.me);
  const chosen = selectOf(choicesOf(library));
  const preview = make('div', { className: 'template-preview' });
  // Undefined if the library is empty. The preview then shows its other text, and the button below
  // is disabled, which is why its handler can count on a template.
  const current = (): TableTemplate | undefined => library.find(({ id }) => id === chosen.value);
  const draw = (): void => {
    const columns = current()?.columns;
    preview.replaceChildren(
      make('p', {}, columns ? `${columns.length} columns · Starts with an empty table` : 'No saved templates yet.'),
      ...(columns ?? []).map(tileOf),
    );
  };
  chosen.addEventListener('change', draw);
  draw();
  const use = button(
    'Use template',
    async () => {
      const columns = await resolveTemplate(current()!);
      // The user cancelled the choice of targets. This dialog stays open, so another template can
      // be tried.
      if (!columns) return;
      const isStored = await mutate((copy) => {
        // The button's own check dates from the opening of the dialog. Rows may have come in while
        // the user chose targets, so the copy is checked again before its columns are replaced.
        if (copy.rows.length) throw new Error('Use templates in an empty table.');
        // The saved views go with the old columns, to which their settings may refer.
        Object.assign(copy, { columns: withPrimary(columns, copy), savedViews: [] });
      });
      // `mutate` reports a change that wasn't stored by its result. Throwing here keeps the lines
      // below from closing the dialog and resetting the view.
      if (!isStored) throw new Error(saveStatus);
      dialog.close();
      // The view in use may still name columns that have just been replaced, in its filters for
      // example.
      applyView({});
    },
    { className: 'primary', disabled: !library.length || isLocked() || table().rows.length > 0 },
  );
  const dialog = openDialog(
    'Use a table template',
    ...(library.length ? [labelled('Table template', chosen)] : []),
    preview,
    ...(table().rows.length ? [make('p', {}, 'Use templates in an empty table.')] : []),
    make('footer', {}, cancelButton('Close'), use),
  );
}

function tileOf({ name, type, options = [] }: Column): HTMLElement {
  const kind = type === 'choice' ? 'Choice' : type === 'text' ? 'Text' : type;
  const names = (options as readonly unknown[]).map((option) => {
    // Options are plain strings or objects with a name or a label. `Object` turns null and
    // undefined into an empty object, so that taking them apart doesn't fail; such an option
    // becomes an empty text.
    const { name, label } = Object(option) as { name?: string; label?: string };
    return typeof option === 'string' ? option : (name ?? label ?? '');
  });
  const tile = make(
    'div',
    {},
    make('b', { className: 'one-line', dir: 'auto' }, name),
    make('span', { className: 'one-line' }, kind),
  );
  if (names.length) tile.append(make('small', { className: 'one-line', dir: 'auto' }, names.map(isolated).join(' · ')));
  return tile;
}

function askForName(): void {
  const name = make('input', { maxLength: 80, autocomplete: 'off' });
  openForm(
    {
      ...{ title: 'Save as template', confirm: 'Save', busy: 'Saving…', toasts: true, name },
      async save() {
        // Waits until the library is stored, so a failure skips the message of success.
        await saveTemplate(getWorkspace(), table(), name.value.trim());
        toast('Table template saved.');
      },
    },
    labelled('Template name', name),
    make('p', {}, 'Column setup only. Saved on this computer for your account.'),
  );
}
