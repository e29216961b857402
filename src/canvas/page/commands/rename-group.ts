// Naming a group: on the board, where its name stands, or in a dialog.

import { type Group, limits } from '../../../model/scene.ts';
import { showDialog } from '../../../page/dialog.ts';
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

const dialog = (): HTMLDialogElement => document.getElementById('rename-group-dialog') as HTMLDialogElement;
const field = (): HTMLInputElement => document.getElementById('group-name') as HTMLInputElement;
let waiting: string | undefined;

export function askGroupName({ id, name }: Group): void {
  waiting = id;
  field().value = name;
  showDialog(dialog());
  field().select();
}

export function installGroupNames(): void {
  dialog().addEventListener(
    'close',
    run(() => {
      const id = waiting;
      waiting = undefined;
      if (id && dialog().returnValue === 'save') renameGroup(id, field().value);
    }),
  );
}
