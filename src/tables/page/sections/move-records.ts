// Puts records into a section, or into a new one.

import { make } from '../../../page/elements.ts';
import { choicesOf, labelled, selectOf } from '../../../page/inputs.ts';
import { putSection } from '../../records/sections.ts';
import type { Row, Section } from '../../table.ts';
import { FieldFault, openForm } from '../chrome/form.ts';
import { selectRows } from '../state/selection.ts';
import { mutate, table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { groupChoices } from './section-dialogs.ts';
import { slide } from './slide.ts';

export function askForSection(rows: readonly Row[]): void {
  const { sections = [] } = table();
  // Drawn when the form opens, not when it is saved, so another try after a failed save uses the
  // same id.
  const id = crypto.randomUUID();
  const chosen = selectOf(choicesOf(sections, 'Create a new section'));
  const name = make('input', { maxLength: 80, autocomplete: 'off' });
  const description = make('textarea', { maxLength: 500 });
  const color = make('input', { type: 'color', value: '#8dbce9' });
  const group = groupChoices();
  const made = make(
    'div',
    { className: 'project-new-section' },
    labelled('New section name', name),
    labelled('Description', description),
    labelled('Section color', color),
    labelled('Link to board Group (optional)', group),
  );
  // An empty choice stands for a new section, here and in `save`; the fields for one are hidden
  // when an existing section is chosen.
  chosen.addEventListener('change', () => (made.hidden = !!chosen.value));
  const save = async (): Promise<boolean> => {
    const typed = name.value.trim().slice(0, 80);
    if (!chosen.value && !typed) throw new FieldFault('', name);
    const section: Section | undefined = chosen.value
      ? undefined
      : { id, name: typed, color: color.value, description: description.value.slice(0, 500) };
    const sectionId = section?.id ?? chosen.value;
    // The rows were handed over when the form opened. Going by their ids finds them in the copy as
    // it is now, and one deleted since is passed over.
    const ids = new Set(rows.map(({ id }) => id));
    const change = (): Promise<boolean> =>
      mutate((copy) => {
        // Section and records go into the same change, so neither is handed over without the
        // other.
        if (section) putSection(copy, section);
        for (const row of copy.rows) if (ids.has(row.id)) row.sectionId = sectionId;
      });
    if (!(await slide(change, sectionId))) return false;
    // The link belongs to the view and not to the table, so it waits until the section is stored.
    // The other links are copied along, as the map is handed over whole.
    const links = section && group.value ? { sectionLinks: { ...view.sectionLinks, [sectionId]: group.value } } : {};
    updateView({ sections: true, groupBy: '', ...links });
    selectRows([]);
    return true;
  };
  openForm({ title: 'Move selected rows to section', confirm: 'Apply', save }, labelled('Section', chosen), made);
}
