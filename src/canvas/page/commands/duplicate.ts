// Copies of the selection, which are selected in its place.

import { announcement } from '../../../page/announcement.ts';
import { uid } from '../../../page/ids.ts';
import { type Copied, duplicate } from '../../copying.ts';
import { edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { groupSelection, selected, selectedAnnotations, setSelection } from '../board/selection.ts';
import { leaveAssetFocus } from '../view/focus.ts';

/** Told which copy was made of what, for those who keep something about the originals. */
export const copied = announcement<readonly Copied[]>();

export function duplicateSelected(): void {
  if (!selected.size && !groupSelection.size && !selectedAnnotations.size) return;
  let made!: ReturnType<typeof duplicate>;
  edit(() => {
    made = duplicate(scene, { items: selected, groups: groupSelection, annotations: selectedAnnotations }, uid);
  });
  leaveAssetFocus();
  setSelection(made.selected.items, made.selected.groups, made.selected.annotations);
  copied.tell(made.copied);
}
