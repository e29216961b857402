// How new items get onto the board: on top of everything, selected, and as one step.

import { requireRoom } from '../../../model/room.ts';
import type { Item } from '../../../model/scene.ts';
import { edit } from './edits.ts';
import { scene } from './scene.ts';
import { setSelection } from './selection.ts';

export function addItems(...items: readonly Item[]): void {
  addUnselected(items);
  setSelection(items.map(({ id }) => id));
}

export function addUnselected(items: readonly Item[]): void {
  edit(() => {
    requireRoom(scene, { items: items.length });
    scene.items.push(...items);
  });
}
