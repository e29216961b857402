// The dialog in which a field gets its name, its type and what the type needs.

import { isolated } from '../../../model/isolated.ts';
import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { labelled } from '../../../page/inputs.ts';
import { run } from '../../../page/results.ts';
import { isAmbiguous, losesOptions, withField, withNewField } from '../../changes/field-change.ts';
import type { Column, Table } from '../../table.ts';
import { FieldFault, openForm } from '../chrome/form.ts';
import { shown } from '../state/records.ts';
import { range, selectCell } from '../state/selection.ts';
import { check, isBusy, save as saveTable, table } from '../state/tables.ts';
import { entryOf, type FieldKind, fieldKinds, kindOf, type Preset, presets } from './field-types.ts';
import { optionSettings } from './options.ts';
import { relationSettings } from './relation-settings.ts';
import { formulaSettings, numberSettings, timecodeSettings } from './settings.ts';
import { openTypeList } from './type-list.ts';

/** "+" at the end of the header: first the type, then its settings. */
export const addField = (beside: HTMLElement): void =>
  openTypeList(beside, fieldKinds, (kind) => openFieldEditor(undefined, { kind }));

export const editField = (column: Column): void => openFieldEditor(column);

/** A new field comes last, or to the place `at`. */
export function openFieldEditor(
  field?: Column,
  { at, kind: first = 'text' }: { at?: number; kind?: FieldKind } = {},
): void {
  // No dialog while the tables are busy; the call then simply has no effect.
  if (isBusy()) return;
  const isPrimary = !!field && table().columns[0]?.id === field.id;
  // The type chosen so far. Both draw and read go by it, and choose changes it.
  let kind = field ? kindOf(field) : first;

  const name = make('input', { maxLength: 80, value: field?.name ?? '', autocomplete: 'off' });
  const description = make('input', { maxLength: 500, value: field?.description ?? '', autocomplete: 'off' });
  // All parts are made at once, whatever the type, and draw shows those that fit. Their order
  // matters: the form below puts the first three above the description and the other two under it.
  const settings = [formulaSettings, numberSettings, timecodeSettings, optionSettings, relationSettings].map((make) =>
    make(field ?? {}),
  );
  // The first column can only be text or a formula, and presets aren't offered for it.
  const types: readonly { id: FieldKind | Preset }[] = isPrimary
    ? fieldKinds.filter(({ id }) => id === 'text' || id === 'formula')
    : [...fieldKinds, ...presets];
  // Only a new field or the first column can change its type here; for other fields the button
  // just shows it.
  const type = button('', (from) => openTypeList(from, types as typeof fieldKinds, choose), {
    ...{ className: 'field-type-button', ariaLabel: 'Column type', disabled: !!field && !isPrimary },
  });

  const choose = (id: FieldKind | Preset): void => {
    // A preset is no type of its own but a type with a start for its settings: the priority preset
    // becomes a choice, the progress preset a number. Its name goes on to draw once, so that the
    // parts can fill themselves in; kind keeps only the plain type.
    const preset = id === 'priority-preset' || id === 'progress-preset' ? id : undefined;
    kind = preset === 'priority-preset' ? 'choice' : preset ? 'number' : (id as FieldKind);
    draw(preset);
    // As from any other field.
    type.dispatchEvent(new Event('input', { bubbles: true }));
  };
  const draw = (preset?: Preset): void => {
    const { label, icon: picture } = entryOf(kind);
    type.replaceChildren(icon(picture), make('span', {}, `Field type: ${label}`), icon('chevron'));
    for (const part of settings) {
      part.element.hidden = !part.fits(kind);
      part.draw?.(kind, preset);
    }
  };

  // Builds the column from the inputs, or throws a FieldFault when it can't be taken. A new field
  // gets a new id with each call, so one save must go on with the column from a single call.
  const read = (): Column => {
    // Only parts that fit the type are read, so what was entered for a type chosen earlier doesn't
    // get into the column. They are spread first below, so id, name, type and description can't be
    // overridden by them. The kind "images" is stored as type "photos" with a mark, not as a type
    // of its own.
    const own = Object.assign({}, ...settings.filter((part) => part.fits(kind)).map((part) => part.read(kind)));
    const made: Column = {
      ...own,
      id: field?.id ?? crypto.randomUUID(),
      name: name.value.trim(),
      type: kind === 'images' ? 'photos' : kind,
      ...(kind === 'images' && { imageAttachments: true }),
      description: description.value,
    };
    // Asked for new fields only; the fault names the input it is about.
    if (!field && isAmbiguous(table(), made.name))
      throw new FieldFault(
        `Another field is called ${isolated(made.name)}, and formulas read it. Use a name of its own.`,
        name,
      );
    // An option that rows still use must not vanish with the edit, so this refuses before anything
    // is saved.
    if (field && made.options && losesOptions(table(), made))
      throw new FieldFault(
        'Keep options currently used by rows. Change those cells before removing or renaming an option.',
      );
    return made;
  };
  const save = async (): Promise<void> => {
    const made = read();
    // A function, as it is needed twice: once for the check, then again on the table as it is
    // after the wait. Storing the first result would undo whatever changed in between.
    const change = () => (field ? withField(table(), made) : withNewField(table(), made, at));
    await check(change());
    // The table may have changed meanwhile. Or the user gave up.
    if (dialog.open) void run(store)(change(), made);
  };
  const store = async (changed: Table, { id }: Column): Promise<void> => {
    // An edited field ends here, as does a failed save; what follows leads the user to a new
    // column.
    if (!(await saveTable(changed)) || field) return;
    // It may lie beyond the edge. Without a record there is no cell to go to, but the next column may be wanted.
    const { places, unfolded } = shown();
    // The active cell may be one of another table.
    const row = range && places.has(range.end.row) ? range.end.row : unfolded[0]?.id;
    if (row) selectCell({ row, column: id });
    else document.querySelector('.project-new-column')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  };

  const dialog = openForm(
    field
      ? { title: 'Edit column', confirm: 'Apply', name, save }
      : { title: 'Add column', confirm: 'Add column', name, save },
    labelled('Column name', name),
    make('div', { className: 'field-row' }, type, button('Formula help', openFormulaHelp)),
    ...settings.slice(0, 3).map(({ element }) => element),
    labelled('Description (optional)', description),
    ...settings.slice(3).map(({ element }) => element),
  );
  dialog.classList.add('field-editor');
  // The type button is still empty and no part is hidden yet, so the first draw has to come from
  // here. It has no preset, which leaves an existing field's settings as they were read.
  draw();
}

const help =
  'Use {Field name}, + − * / %, & to join text, comparisons, SUM / MIN / MAX / AVERAGE / COUNT, ROUND / ABS, IF / IFERROR / COALESCE / BLANK / ISBLANK, AND / OR / NOT, DATE / DATEADD / DATEDIFF / DURATION. Example: DURATION({When}, "hours"). Date arithmetic uses elapsed UTC units; Schedule moves use the table timezone. Formula limits: 1,000 characters, 256 steps, 32 nesting levels. Circular dependencies show the fields to change.';

function openFormulaHelp(): void {
  openDialog('Formula help', make('p', {}, help), make('footer', {}, cancelButton('Close')));
}
