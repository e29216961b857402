// Making groups, folding them, and taking things out of them.

import { createGroup, pruneGroups, ungroup } from '../../../model/grouping.ts';
import { children, groupBounds, isFolded, members, topGroups } from '../../../model/layout.ts';
import { requireRoom } from '../../../model/room.ts';
import type { Group } from '../../../model/scene.ts';
import { sceneIndex, withSceneIndex } from '../../../model/scene-index.ts';
import { uid } from '../../../page/ids.ts';
import { toast } from '../../../page/toast.ts';
import { centerPoint } from '../board/camera.ts';
import { edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import {
  groupSelection,
  selected,
  selectedAnnotations,
  selectedItems,
  selectionGroups,
  setSelection,
} from '../board/selection.ts';
import { keepPoster } from '../kinds/poster.ts';
import { leaveAssetFocus } from '../view/focus.ts';
import { capturePosters } from '../view/group-cards.ts';
import { redraw } from '../view/items.ts';
import { askGroupName } from './rename-group.ts';

/** Groups what is selected; with nothing selected, an empty group to drop things into. */
export function groupSelected(): void {
  if (!selected.size && !groupSelection.size && !selectedAnnotations.size) {
    addEmptyGroup();
    return;
  }
  let group: Group | null = null;
  edit(() => {
    const name = `Group ${scene.groups.length + 1}`;
    group = createGroup(scene, selected, groupSelection, uid(), name, selectedAnnotations);
  });
  if (!group) return;
  const { id }: Group = group;
  setSelection([], [id]);
  toast(
    children(scene, id).length
      ? 'Master group created. Subgroups kept intact.'
      : 'Group created. Assets can still move individually.',
  );
}

function addEmptyGroup(): void {
  const { x, y } = centerPoint();
  const group: Group = { id: uid(), name: 'New group', x: x - 110, y: y - 80, collapsed: false, keepEmpty: true };
  edit(() => {
    requireRoom(scene, { groups: 1 });
    scene.groups.push(group);
  });
  setSelection([], [group.id]);
  askGroupName(group);
}

/** Takes the selected groups apart. What was in them stays selected. */
export function ungroupSelected(): void {
  if (!groupSelection.size) return;
  const ids = topGroups(scene, groupSelection).map(({ id }) => id);
  const inside = ids.flatMap((id) => children(scene, id)).map(({ id }) => id);
  const [items, drawings] = [selected, selectedAnnotations];
  edit(() => ungroup(scene, ids));
  setSelection(items, inside, drawings);
  toast('Group removed. Its subgroups and assets are preserved.');
}

/** Folds or unfolds one group, which is selected by it. */
export function toggleGroup(id: string): void {
  const group = scene.groups.find((each) => each.id === id);
  if (!group) return;
  leaveAssetFocus();
  fold([group], !isFolded(scene, group));
  setSelection([], [id]);
}

/** Folds the selected groups; unfolds them if all are folded. */
export function foldSelected(): void {
  const groups = selectionGroups();
  if (!groups.length) return;
  leaveAssetFocus();
  fold(groups, !groups.every((group) => isFolded(scene, group)));
}

function fold(chosen: readonly Group[], collapsed: boolean): void {
  // One without items would fold as soon as something is put into it.
  const groups = collapsed ? chosen.filter(({ id }) => members(scene, id).length) : chosen;
  edit(() => {
    const frames = withSceneIndex(scene, () => groups.map((group) => groupBounds(scene, group)));
    // The card lies where the frame began.
    for (const [i, { x, y }] of frames.entries()) Object.assign(groups[i]!, { x, y, collapsed });
  });
  if (!collapsed) return;
  const inside = withSceneIndex(scene, () => groups.flatMap(({ id }) => members(scene, id)));
  void capturePosters(inside, (item, thumbnail) => {
    keepPoster(item, thumbnail);
    redraw(item);
  });
}

/** Selects the group around the first selected item that is in one. */
export function selectContainingGroup(): void {
  const id = selectedItems().find(({ groupId }) => groupId)?.groupId;
  if (id) setSelection([], [id]);
}

/** The selected items move to the group around theirs, or out of all groups. */
export function removeFromGroup(): void {
  if (groupSelection.size) return;
  edit(() => {
    const { groupById } = sceneIndex(scene);
    for (const item of selectedItems()) if (item.groupId) item.groupId = groupById.get(item.groupId)?.parentId ?? null;
    pruneGroups(scene);
  });
}
