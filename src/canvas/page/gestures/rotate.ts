// Turning one item by its rotation handle. With Shift it comes to rest on eighths of a turn.

import { rotationAngle, rotationStart } from '../../../model/rotation.ts';
import { beginEdit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { itemLocked } from '../board/shown.ts';
import { touched } from '../board/touched.ts';
import type { Start } from './gesture.ts';

export const rotateItem: Start = (press) => {
  if (press.on !== 'rotation') return undefined;
  const item = scene.items.find(({ id }) => id === press.id);
  if (!item || itemLocked(item)) return undefined;
  const start = rotationStart(item, press.at);
  return {
    edit: beginEdit(),
    dragged: () => [item.id],
    move({ at, event }) {
      item.rotation = rotationAngle(start, start.center, at, event.shiftKey);
      touched.tell({ items: [item] });
    },
  };
};
