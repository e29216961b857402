// A rectangle drawn over empty board selects what it meets. With Shift it adds to what is selected.

import { marqueeGroups, marqueeSelection } from '../../../model/marquee.ts';
import { sceneIndex, withSceneIndex } from '../../../model/scene-index.ts';
import { drawnRect } from '../../placing.ts';
import { drawingsIn } from '../../strokes.ts';
import { toWorld } from '../board/camera.ts';
import { scene } from '../board/scene.ts';
import { groupSelection, selected, selectedAnnotations, setSelection } from '../board/selection.ts';
import { assetFocus, isGroupHidden, isHidden, itemLocked, layerSuppressed } from '../board/shown.ts';
import { leaveAssetFocus } from '../view/focus.ts';
import { hideOutline, showOutline } from '../view/outline.ts';
import type { Start } from './gesture.ts';

/**
 * The selection is set at the press, so a click on empty board without Shift clears it. Shift
 * counts as it was at that moment; letting go of it later changes nothing.
 */
export const marquee: Start = (press) => {
  if (press.on !== 'board') return undefined;
  if (assetFocus) leaveAssetFocus();
  const more = press.event.shiftKey;
  const seed = {
    items: more ? [...selected] : [],
    groups: more ? [...groupSelection] : [],
    drawings: more ? [...selectedAnnotations] : [],
  };
  setSelection(seed.items, seed.groups, seed.drawings);

  // There is no edit here, since this changes the selection and not the scene.
  return {
    move({ at, screen }) {
      const box = drawnRect(press.screen, screen);
      // A hand that wavers by 2 in both directions makes 4 and draws nothing. The selection then
      // stays as it was.
      if (box.w + box.h < 5) return;
      showOutline(box);
      // The board may have moved under it since the press: back from an asset, or by the wheel.
      const area = drawnRect(toWorld(press.screen), at);
      withSceneIndex(scene, () => {
        const { itemById } = sceneIndex(scene);
        // Worked out from the seed at each move, not from the last result, so what the rectangle
        // no longer meets is dropped again while what Shift kept stays.
        const items = [...marqueeSelection(scene, area, seed.items)].filter(
          (id) => !layerSuppressed(itemById.get(id)!),
        );
        const groups = marqueeGroups(scene, area).filter((group) => !isGroupHidden(group));
        // Locked drawings are left out, as are those on a hidden item. A drawing without a parent
        // has no item to ask.
        const drawings = drawingsIn(scene.annotations, area, (drawing) => itemById.get(drawing.parent ?? ''))
          .filter((drawing) => !itemLocked(drawing) && !(drawing.parent && isHidden(itemById.get(drawing.parent))))
          .map(({ id }) => id);
        setSelection(items, [...seed.groups, ...groups.map(({ id }) => id)], [...seed.drawings, ...drawings]);
      });
    },
    end: hideOutline,
    drop: hideOutline,
  };
};
