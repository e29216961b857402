// Selects all that is seen. What is hidden stays out, since the next key may delete the selection; so does a group with
// something hidden in it, but not what is seen of it.

import { descendantGroups, groupAnnotations, members } from '../../../model/layout.ts';
import type { Group, Item } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { scene } from '../board/scene.ts';
import { setSelection } from '../board/selection.ts';
import {
  assetFocus,
  drawingHidden,
  hiding,
  isGroupHidden,
  isHidden,
  layerSuppressed,
  parentOf,
  soloLayer,
} from '../board/shown.ts';
import { strengthNow } from '../view/timed-drawings.ts';

export function selectAll(): void {
  const ids = (records: readonly { id: string }[]): string[] => records.map(({ id }) => id);
  withSceneIndex(scene, () => {
    const items = scene.items.filter((item) => !isHidden(item) && (!assetFocus || assetFocus.id === item.id));
    const drawings = scene.annotations.filter(
      (drawing) => !drawingHidden(drawing) && strengthNow(drawing, parentOf(drawing)) === 1,
    );
    setSelection(
      ids(items),
      ids(scene.groups.filter((group) => !isGroupHidden(group) && isWhole(group))),
      ids(drawings),
    );
  });
}

/** Is nothing in the group hidden, but for its being folded? */
const isWhole = ({ id }: Group): boolean =>
  members(scene, id).every((item) => !isOff(item)) &&
  descendantGroups(scene, id).every(({ visible }) => visible !== false) &&
  !(soloLayer && groupAnnotations(scene, id).length);

const isOff = (item: Item): boolean => layerSuppressed(item) || [...hiding].some((hides) => hides(item));
