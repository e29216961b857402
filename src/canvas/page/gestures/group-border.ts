// Dragging a corner of a group's border, or moving it with the arrow keys. What is in the group stays where it is.

import type { Corner } from '../../../model/corners.ts';
import { groupFrameSnapshot, resizeGroupFrame } from '../../../model/group-frame.ts';
import type { Group } from '../../../model/scene.ts';
import { run } from '../../../page/results.ts';
import { beginEdit, edit } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { touched } from '../board/touched.ts';
import { isResizable } from '../view/group-handles.ts';
import type { Start } from './gesture.ts';

/**
 * Gives undefined for a press that is not on the corner of a group, and 'done' for a corner whose
 * group can't be resized.
 */
export const resizeGroup: Start = ({ on, id, corner, at: start, event }) => {
  if (on !== 'group' || !corner) return undefined;
  const group = resizable(id);
  if (!group) return 'done';
  event.preventDefault();
  // Taken once, at the press. Each move applies the whole distance from there to this frame, so a
  // pointer that is 10 and then 25 away leaves the frame 25 larger, not 35.
  const frame = groupFrameSnapshot(scene, group.id)!;
  return {
    edit: beginEdit(),
    move({ at }) {
      resizeGroupFrame(scene, frame, at.x - start.x, at.y - start.y, corner);
      touched.tell({ groups: [group] });
    },
  };
};

const step = 10;
/**
 * Any other key finds nothing here, and the handler then leaves the event as it was.
 */
const directions: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-step, 0],
  ArrowRight: [step, 0],
  ArrowUp: [0, -step],
  ArrowDown: [0, step],
};

export function installGroupBorders(): void {
  document.getElementById('group-handles')!.addEventListener(
    'keydown',
    run((event: KeyboardEvent) => {
      const by = directions[event.key];
      const { group: id, corner } = (event.target as HTMLElement).dataset;
      const group = by && resizable(id);
      if (!group) return;
      event.preventDefault();
      // Unlike a drag, each key press takes a new snapshot and is an edit of its own, so three
      // presses of the right arrow add up to 30.
      edit(() => resizeGroupFrame(scene, groupFrameSnapshot(scene, group.id)!, ...by, corner as Corner));
    }),
  );
}

/**
 * Looked up in the scene at each call, so a handle whose group is gone, or one without an id,
 * gives undefined.
 */
function resizable(id: string | undefined): Group | undefined {
  const group = scene.groups.find((each) => each.id === id);
  return group && isResizable(group) ? group : undefined;
}
