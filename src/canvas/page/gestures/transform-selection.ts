// Scaling and turning several objects by the handles of their frame. What a cancelled drag has done stays.

import {
  handleTransform,
  selectionSnapshot,
  transformSelection as transform,
} from '../../../model/selection-transform.ts';
import { beginEdit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { touched } from '../board/touched.ts';
import { framedSelection, selectionHandle } from '../view/selection-frame.ts';
import type { Start } from './gesture.ts';

export const transformSelection: Start = ({ event, at: start }) => {
  const handle = selectionHandle(event);
  // No handle under the pointer, or no frame, leaves the press to the gestures that come after
  // this one.
  const framed = handle && framedSelection();
  if (!framed) return undefined;
  event.preventDefault();
  // Each move starts again from this snapshot and the press point, not from the move before, so
  // steps don't add up. It must be taken before the first move changes the scene.
  const selection = selectionSnapshot(scene, framed.items, framed.annotations, framed.groups);
  // Picks the scene's own records, not copies. They are looked up once for the whole drag, and no
  // ids means no walk through the list.
  const among = <R extends { id: string }>(records: readonly R[], ids: readonly string[]): R[] => {
    const chosen = new Set(ids);
    return chosen.size ? records.filter((record) => chosen.has(record.id)) : [];
  };
  const records = {
    items: among(scene.items, framed.items),
    drawings: among(scene.annotations, framed.annotations),
    groups: among(scene.groups, framed.groups),
  };
  const edit = beginEdit();
  return {
    edit,
    dragged: () => [...framed.items, ...framed.annotations],
    move({ event: { shiftKey }, at }) {
      transform(scene, selection, handleTransform(handle, selection.box, start, at, shiftKey));
      touched.tell(records);
    },
  };
};
