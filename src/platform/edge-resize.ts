// A window without a frame is moved and resized by its own page, which reports the gesture; the core sets the bounds.

import type { Rect, Size } from '../model/scene.ts';

/** Compass letters, such as 'n' or 'se'; or 'move' for the window as a whole. */
export type Edge = string;

/** The window's bounds when an edge has been pulled by this much; the opposite edge stays where it is. */
export function pulled(start: Rect, edge: Edge, dx: number, dy: number, least: Size): Rect {
  const { x, y, w, h } = start;
  if (edge === 'move') return { x: x + dx, y: y + dy, w, h };
  const width = Math.max(least.w, edge.includes('e') ? w + dx : edge.includes('w') ? w - dx : w);
  const height = Math.max(least.h, edge.includes('s') ? h + dy : edge.includes('n') ? h - dy : h);
  return {
    x: edge.includes('w') ? x + w - width : x,
    y: edge.includes('n') ? y + h - height : y,
    w: width,
    h: height,
  };
}
