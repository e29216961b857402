// A section's settings, and the making of a new one.

import { sentence } from '../../../bridge/bridge.ts';
import { isolated } from '../../../model/isolated.ts';
import { button, cancelButton, confirmByEnter, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { icon, iconButton } from '../../../page/icons.ts';
import { choicesOf, labelled, selectOf } from '../../../page/inputs.ts';
import { attempt, pressedOnce } from '../../../page/results.ts';
import { moveSection, putSection, removeSection } from '../../records/sections.ts';
import type { Section } from '../../table.ts';
import { boardGroups } from '../board/objects.ts';
import { showGroup } from '../board/show.ts';
import { mutateSection } from '../state/mutate-part.ts';
import { isLocked, mutate, table } from '../state/tables.ts';
import { updateView, view } from '../state/view.ts';
import { slide } from './slide.ts';

const nameLimit = 80;

export const groupChoices = (id = ''): HTMLSelectElement => selectOf(choicesOf(boardGroups(), 'None'), id);

const hint = (): HTMLElement =>
  make('p', { className: 'project-hint muted' }, 'A shortcut to that group on the board. Contents stay separate.');

/**
 * Both dialogs use this cross, which has no handler of its own: the dialog for a new section gives
 * it the value `cancel`, the settings attach a click that saves the name first.
 */
const closeSettings = (): HTMLButtonElement => {
  const leave = iconButton(make('button', { type: 'button' }), 'close', 'Close section settings')!;
  leave.classList.add('dialog-close');
  return leave;
};

export function askNewSection(parentId = ''): void {
  // One id for the life of the dialog, so a retry after a failed save hands over the same section.
  const id = crypto.randomUUID();
  const name = make('input', { maxLength: nameLimit, autocomplete: 'off' });
  const group = groupChoices();
  const status = make('p', { className: 'project-dialog-status muted', role: 'status' });
  const create = button(
    'Create section',
    () => {
      const typed = name.value.trim().slice(0, nameLimit);
      if (!typed) return name.focus();
      // An empty `parentId` spreads to nothing, so a section at the top level lacks the key
      // instead of holding an empty string.
      const section: Section = { id, name: typed, ...(parentId && { parentId }) };
      const save = async (): Promise<void> => {
        // Throwing skips the closing below, so what was typed stays; `attempt` is given the status
        // line for the message.
        if (!(await mutate((copy) => putSection(copy, section))))
          throw new Error('Could not save. Your entries are still here; try again.');
        dialog.close();
        const links = group.value ? { sectionLinks: { ...view.sectionLinks, [id]: group.value } } : {};
        updateView({ sections: true, groupBy: '', ...links });
      };
      return pressedOnce(create, () => attempt((text) => (status.textContent = text), save));
    },
    { className: 'primary' },
  );
  confirmByEnter(name, create);
  const leave = closeSettings();
  leave.value = 'cancel';
  const dialog = openDialog(
    'New section',
    leave,
    labelled('Section name', name),
    ...[labelled('Link to a board group', group), hint()],
    make('footer', {}, status, cancelButton(), create),
  );
}

/**
 * Name and link are stored as they are changed, without a button for it. Done and the cross wait
 * for `commit` and leave the dialog open while the name is empty or could not be stored. In a
 * locked table they close it at once.
 */
export function openSection(id: string): void {
  const found = table().sections?.find((section) => section.id === id);
  if (!found) return;
  // The name last handed over for saving, not the one known to be stored. A failed rename empties
  // it, so that the same text counts as changed again.
  let stored = found.name;
  let isRight = true;
  // Renames are chained to this, so they run in the order typed and the last one wins. `rename`
  // catches its errors, which keeps the chain from breaking.
  let saving: Promise<unknown> = Promise.resolve();
  const isStill = isLocked();
  const name = make('input', { value: found.name, maxLength: nameLimit, autocomplete: 'off', disabled: isStill });
  const group = groupChoices(view.sectionLinks?.[id]);
  group.disabled = isStill;
  const status = make('p', { className: 'project-dialog-status muted', role: 'status' }, 'All changes saved');

  const rename = async (typed: string): Promise<void> => {
    try {
      const isStored = await mutateSection(id, (section) => void (section.name = typed));
      isRight = isStored;
      status.textContent = isStored ? 'All changes saved' : 'Could not save. Keep this open and try again.';
    } catch (error) {
      isRight = false;
      status.textContent = sentence(error);
    }
    // It may be tried again.
    if (!isRight) stored = '';
  };
  /** Answers whether the name is stored as it stands there. */
  const commit = async (): Promise<boolean> => {
    const typed = name.value.trim().slice(0, nameLimit);
    if (!typed) {
      status.textContent = 'Enter a section name.';
      return false;
    }
    // After typing `Takes` and clicking Done, the change event and the click both come here. The
    // first starts the rename; the second finds `stored` equal and just waits for it.
    if (typed !== stored && !isStill) {
      stored = typed;
      status.textContent = 'Saving…';
      saving = saving.then(() => rename(typed));
    }
    await saving;
    return isRight;
  };
  name.addEventListener('change', () => void commit());
  name.addEventListener('keydown', (event) => {
    // An Enter that ends the composing of a character belongs to the input method.
    if (event.key !== 'Enter' || event.isComposing) return;
    event.preventDefault();
    // Leaving the field raises the change event if the text differs, and that calls `commit`.
    name.blur();
  });

  const show = button([icon('external'), 'Show on board'], async () => {
    if (!(await commit())) return;
    dialog.close();
    showGroup(group.value);
  });
  const drawLink = (): void => void (show.disabled = !group.value);
  drawLink();
  group.addEventListener('change', () => {
    try {
      updateView({ sectionLinks: { ...view.sectionLinks, [id]: group.value } });
      status.textContent = 'All changes saved';
    } catch (error) {
      status.textContent = `Could not save board link: ${sentence(error)}`;
    }
    // Drawn after a failure, too, as the button goes by the choice shown and not by the one
    // stored.
    drawLink();
  });
  const subsection = button([icon('plus'), 'Add subsection'], async () => {
    await commit();
    dialog.close();
    askNewSection(id);
  });
  const close = async (change: () => Promise<boolean>): Promise<void> => {
    if (await slide(change, id)) dialog.close();
    else status.textContent = 'Could not save. Keep this open and try again.';
  };
  const raise = button([icon('plus'), 'Move to top level'], () => close(() => mutate((copy) => moveSection(copy, id))));
  raise.hidden = !found.parentId;
  const remove = button([icon('trash'), 'Delete section'], async () => {
    // Makes the typed name count as stored, or the close listener would try to rename a section
    // that has just been deleted.
    stored = name.value.trim();
    await close(() => mutate((copy) => removeSection(copy, id)));
  });
  remove.classList.add('danger');
  for (const each of [subsection, raise, remove]) each.disabled = isStill;
  const finish = async (): Promise<void> => {
    if (isStill || (await commit())) dialog.close();
  };
  const done = button('Done', finish, { className: 'primary' });
  const leave = closeSettings();
  leave.addEventListener('click', () => void finish());
  const dialog = openDialog(
    `Section: ${isolated(found.name)}`,
    leave,
    labelled('Section name', name),
    ...[labelled('Link to a board group', group), hint()],
    make('div', { className: 'project-action-row' }, show, subsection, raise, remove),
    make('footer', {}, status, done),
  );
  // For a close that did not pass through `finish`: a name still waiting is handed over then. An
  // empty one is dropped, and the old name stays.
  dialog.addEventListener('close', () => {
    if (!isStill && name.value.trim() && name.value.trim() !== stored) void commit();
  });
}
