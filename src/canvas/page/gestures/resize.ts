// Dragging a corner of one item. The opposite corner stays where it is.

import { resizedItem } from '../../sizing.ts';
import { camera } from '../board/camera.ts';
import { beginEdit } from '../board/edits.ts';
import { prefs } from '../board/preferences.ts';
import { scene } from '../board/scene.ts';
import { itemLocked } from '../board/shown.ts';
import { touched } from '../board/touched.ts';
import { handleNear } from '../view/handles.ts';
import type { Start } from './gesture.ts';

export const resizeItem: Start = (press) => {
  // A handle can be taken even where something else covers it.
  const handle = press.on === 'handle' ? press : handleNear(press.at, camera().z);
  const item = handle && scene.items.find(({ id }) => id === handle.id);
  const corner = handle?.corner;
  if (!item || !corner || itemLocked(item)) return undefined;
  const from = { ...item };
  return {
    edit: beginEdit(),
    dragged: () => [item.id],
    move({ at, event }) {
      const by = { x: at.x - press.at.x, y: at.y - press.at.y };
      Object.assign(item, resizedItem(from, corner, by, prefs, event.shiftKey));
      touched.tell({ items: [item] });
    },
  };
};
