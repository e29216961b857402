// The contents of the selected groups in order, and frames that follow them again.

import { organizeGroup } from '../../../model/group-organize.ts';
import { edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { selectionGroups } from '../board/selection.ts';

export const organizeSelected = (byType = false): void =>
  edit(() => {
    for (const { id } of selectionGroups()) organizeGroup(scene, id, 24, byType);
  });

/** Forgets the sizes that the frames were given by hand. */
export const fitFrames = (): void =>
  edit(() => {
    for (const group of selectionGroups()) {
      delete group.manualFrame;
      delete group.w;
      delete group.h;
    }
  });
