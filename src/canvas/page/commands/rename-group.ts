// Naming a group: on the board, where its name stands, or in a dialog.

import { type Group, limits } from '../../../model/scene.ts';
import { closedWith, showDialog } from '../../../page/dialog.ts';
import { byId } from '../../../page/elements.ts';
import { run } from '../../../page/results.ts';
import { canEdit } from '../board/access.ts';
import { edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { groupLabel } from '../view/groups.ts';
import { renameField } from '../view/rename-field.ts';

/** One undo step. A group that has gone meanwhile, or a blank name, changes nothing. */
export function renameGroup(id: string, name: string): void {
  const group = scene.groups.find((each) => each.id === id);
  const next = name.trim().slice(0, limits.name);
  if (group && next) edit(() => (group.name = next));
}

/** Turns the group's name on the board into a field. */
export function renameOnBoard({ id, name, locked }: Group): void {
  const label = groupLabel(id);
  if (!label || locked || !canEdit()) return;
  renameField(label, name, {
    label: 'Group name',
    limit: limits.name,
    confirm: run((typed: string) => renameGroup(id, typed)),
  });
}

export const askGroupName = run(async ({ id, name }: Group) => {
  const dialog = byId<HTMLDialogElement>('rename-group-dialog');
  const field = byId<HTMLInputElement>('group-name');
  field.value = name;
  showDialog(dialog);
  field.select();
  if (await closedWith(dialog, 'save')) renameGroup(id, field.value);
});
