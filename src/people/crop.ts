// How a picture lies behind the square that is cut out of it.

import { clamp } from '../model/clamp.ts';
import type { Point, Rect, Size } from '../model/scene.ts';

/** Of the square, in pixels. */
export const cropSize = 240;

/**
 * The picture fills the square and can be moved as far as it reaches beyond it. `offset` is that of the picture's middle
 * from the square's.
 */
export function cropped({ w, h }: Size, zoom: number, offset: Point): Rect & { offset: Point } {
  const scale = Math.max(cropSize / w, cropSize / h) * zoom;
  const within = (moved: number, length: number): number => {
    const room = Math.max(0, (length - cropSize) / 2);
    return clamp(moved, -room, room);
  };
  const size = { w: w * scale, h: h * scale };
  const moved = { x: within(offset.x, size.w), y: within(offset.y, size.h) };
  return { x: (cropSize - size.w) / 2 + moved.x, y: (cropSize - size.h) / 2 + moved.y, ...size, offset: moved };
}
