// Setting a group's border by hand. What is in the group never moves, and always stays inside.

import type { Corner } from './corners.ts';
import { bounds, groupBounds, naturalBounds } from './layout.ts';
import type { Rect, Scene } from './scene.ts';
import { type Records, sceneIndex } from './scene-index.ts';
import { within } from './within.ts';

/** The frame as it was when its corner was pressed. */
type FrameStart = { readonly id: string; readonly rect: Readonly<Rect> };

export function groupFrameSnapshot(scene: Records, id: string): FrameStart | null {
  const group = sceneIndex(scene).groupById.get(id);
  return group ? { id, rect: { ...groupBounds(scene, group) } } : null;
}

/** The frame with its corner dragged by dx, dy since the press. */
export function resizeGroupFrame(scene: Scene, start: FrameStart, dx: number, dy: number, corner: Corner = 'se'): void {
  const index = sceneIndex(scene);
  const group = index.groupById.get(start.id);
  if (!group) return;
  const { rect } = start;
  const [north, west] = [corner.startsWith('n'), corner.endsWith('w')];
  const w = within.frame(rect.w + (west ? -dx : dx));
  const h = within.frame(rect.h + (north ? -dy : dy));
  let frame = { x: west ? rect.x + rect.w - w : rect.x, y: north ? rect.y + rect.h - h : rect.y, w, h };
  const holdsAnything = [index.directItems, index.groupChildren, index.directAnnotations].some((in_) =>
    in_.has(group.id),
  );
  if (holdsAnything) frame = bounds([frame, naturalBounds(scene, group)]);
  Object.assign(group, frame, { manualFrame: true });
}
