// A press with the select tool on a group's frame, card or label: the group is selected and ready to be dragged with
// all that is in it. A click on its name renames it.

import { isFolded, members } from '../../../model/layout.ts';
import { beginEdit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { groupSelection, selectAnnotations, selected, selectedAnnotations, setSelection } from '../board/selection.ts';
import { renameOnBoard } from '../commands/rename-group.ts';
import { nearbyText } from '../text/canvas-text.ts';
import type { Start } from './gesture.ts';
import { moveSelection } from './move-items.ts';

export const selectGroup: Start = ({ on, id, label, event, ...press }) => {
  const group = on === 'group' ? scene.groups.find((each) => each.id === id) : undefined;
  // Texts in a frame are taken from close by; a card covers them.
  if (!group || (!isFolded(scene, group) && nearbyText(event))) return undefined;
  if (event.shiftKey) {
    toggle(group.id);
    return 'done';
  }
  if (groupSelection.has(group.id)) selectAnnotations(selectedAnnotations);
  else setSelection([], [group.id]);
  event.preventDefault();
  return moveSelection({ on, id, event, ...press }, beginEdit(), {
    click() {
      if (label) renameOnBoard(group);
    },
  });
};

function toggle(id: string): void {
  const [items, groups] = [new Set(selected), new Set(groupSelection)];
  const isSelected = !groups.delete(id);
  if (isSelected) groups.add(id);
  else for (const item of members(scene, id)) items.delete(item.id);
  setSelection(items, groups);
}
