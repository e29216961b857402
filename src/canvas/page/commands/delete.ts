// Deleting the selection. Features that keep something about the board's records are asked first, which may take
// a while: what is to go is hidden meanwhile, and comes back if they refuse.

import { deletionSelection } from '../../../model/group-delete.ts';
import { ancestors } from '../../../model/layout.ts';
import type { Annotation, Group, Item } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { openList } from '../../../page/announcement.ts';
import { say } from '../../../page/spoken.ts';
import { requireEdit } from '../board/access.ts';
import { edit } from '../board/edits.ts';
import { scene, thisBoard } from '../board/scene.ts';
import { groupSelection, selected, selectedAnnotations, setSelection } from '../board/selection.ts';
import { hiding, itemLocked, shownChanged } from '../board/shown.ts';
import { leaveAssetFocus } from '../view/focus.ts';
import { oneAtATime } from './one-at-a-time.ts';

type Ids = ReadonlySet<string>;

/**
 * Answers whether the items and groups may go, having asked the user if need be and forgotten them. A failure
 * keeps them too, and its sentence is shown.
 */
export const beforeDelete = openList<(items: Ids, groups: Ids) => Promise<boolean>>();

/** What `deleteSelected` would delete: a group goes as a whole or stays, and nothing that is locked goes. */
export const deletionOfSelection = () =>
  withSceneIndex(scene, () => deletionSelection(scene, selected, selectedAnnotations, groupSelection, isLocked));

export const deleteSelected = oneAtATime(async () => {
  const plan = deletionOfSelection();
  const count = plan.items.size + plan.annotations.size;
  if (!count && !plan.groups.size) {
    if (selected.size + selectedAnnotations.size) say('Nothing deleted: what is selected is locked');
    return;
  }
  requireEdit();
  if ((plan.items.size || plan.groups.size) && !(await mayGo(plan.items, plan.groups))) {
    say('Nothing deleted');
    return;
  }

  leaveAssetFocus();
  edit(() => {
    const { items, annotations, groups } = plan;
    scene.annotations = scene.annotations.filter(({ id, parent }) => !annotations.has(id) && !items.has(parent!));
    scene.items = scene.items.filter(({ id }) => !items.has(id));
    scene.groups = scene.groups.filter(({ id }) => !groups.has(id));
    // Others may have put something into a group while we were asking.
    for (const record of [...scene.items, ...scene.annotations]) if (groups.has(record.groupId!)) record.groupId = null;
    for (const group of scene.groups) if (groups.has(group.parentId!)) group.parentId = null;
  });
  setSelection([]);
  say(count === 1 ? '1 item deleted' : `${count} items deleted`);
});

async function mayGo(items: Ids, groups: Ids): Promise<boolean> {
  const asked = [...beforeDelete];
  if (!asked.length) return true;
  const isHere = thisBoard();
  const show = hiding.add((item) => items.has(item.id));
  shownChanged.tell();
  try {
    for (const ask of asked) if (!(await ask(items, groups)) || !isHere()) return false;
    return true;
  } finally {
    show();
    shownChanged.tell();
  }
}

const isLocked = (record: Item | Annotation | Group | undefined): boolean =>
  record && 'collapsed' in record ? ancestors(scene, record.id).some((group) => group.locked) : itemLocked(record);
