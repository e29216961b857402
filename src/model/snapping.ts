// Snapping to the grid of dots. Positions are in board units.

import type { Point } from './scene.ts';

/** The grid line nearest to the value, or the value itself when snapping is off. */
export const snapped = (value: number, enabled: boolean, spacing: number): number =>
  // Adding 0 makes a plain 0 of the -0 that rounding up from below gives.
  enabled ? Math.round(value / spacing) * spacing + 0 : value;

/** The move by (`dx`, `dy`), changed so that the anchor ends on the grid; what moves along keeps its place to it. */
export function snapDelta(anchor: Readonly<Point>, dx: number, dy: number, enabled: boolean, spacing: number): Point {
  return {
    x: snapped(anchor.x + dx, enabled, spacing) - anchor.x,
    y: snapped(anchor.y + dy, enabled, spacing) - anchor.y,
  };
}
