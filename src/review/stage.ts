// Where things go on the stage of a review: the item fitted into it, and the guide of another aspect ratio.

import { cameraOver } from '../canvas/zooming.ts';
import { centerOf } from '../model/rotation.ts';
import type { Camera, Rect, Size } from '../model/scene.ts';

/** The camera that shows a box of the board in the middle of the stage, as large as fits or at the given zoom. */
export function stageCamera(box: Readonly<Rect>, stage: Readonly<Rect>, zoom?: number): Camera {
  const fits = Math.max(0.01, Math.min((stage.w - 12) / box.w, (stage.h - 12) / box.h));
  return cameraOver(centerOf(box), centerOf(stage), zoom ?? fits);
}

/** The largest box of that aspect ratio in the middle of an item. */
export function guideBox({ w, h }: Readonly<Size>, ratio: number): Rect {
  const size = { w: Math.min(w, h * ratio), h: Math.min(h, w / ratio) };
  return { x: (w - size.w) / 2, y: (h - size.h) / 2, ...size };
}
