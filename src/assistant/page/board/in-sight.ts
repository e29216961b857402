// The part of the board that the user sees: panels stand before the rest.

import { camera, moveCamera, toWorld, viewport } from '../../../canvas/page/board/camera.ts';
import { saveSoon } from '../../../canvas/page/board/edits.ts';
import { leaveAssetFocus } from '../../../canvas/page/view/focus.ts';
import { cameraOver, fitted } from '../../../canvas/zooming.ts';
import { bounds } from '../../../model/layout.ts';
import { contains } from '../../../model/marquee.ts';
import { centerOf } from '../../../model/rotation.ts';
import type { Rect } from '../../../model/scene.ts';
import { uncovered } from '../../plan/free-place.ts';

/**
 * An open panel covers the board only with its conversation; a closed one counts with each of its
 * direct children.
 */
const panels = ['#toolbox', '#ai-panel.is-open > .assistant-conversation', '#ai-panel:not(.is-open) > *'];

/** In the viewport's pixels. */
function seenPart(): Rect {
  const { x, y, w, h, top } = viewport;
  const chat =
    Number.parseFloat(getComputedStyle(document.documentElement).getPropertyValue('--chat-visible-width')) || 0;
  const covered = [...document.querySelectorAll(panels.join())].map((panel) => {
    // This top is the panel's and hides the viewport's for the next line. Taking off x and y turns
    // page coordinates into the viewport's own.
    const { left, top, width, height } = panel.getBoundingClientRect();
    return { x: left - x, y: top - y, w: width, h: height };
  });
  // With w 1200, h 800, top 50 and a chat of 300, the search starts from 900 by 750 at (0, 50).
  return uncovered({ x: 0, y: top, w: w - chat, h: h - top }, covered);
}

export function boardInSight(): Rect {
  const seen = seenPart();
  const [from, to] = [toWorld(seen), toWorld({ x: seen.x + seen.w, y: seen.y + seen.h })];
  return { ...from, w: to.x - from.x, h: to.y - from.y };
}

/** A table stands before the whole board. */
export const isBehindTable = (): boolean => document.body.matches('.project-table-open:not(.project-board-split)');

/** Whether all of it can be seen, or a way to where it can. */
export function wayTo(boxes: readonly Rect[]): (() => void) | undefined {
  // Behind a table nothing counts as seen, so even boxes within the visible part get a way.
  if (!boxes.length || (!isBehindTable() && contains(boardInSight(), bounds(boxes)))) return undefined;
  return () => {
    if (isBehindTable()) document.getElementById('board-tab')!.click();
    leaveAssetFocus(false);
    // Measured only when the way is taken, after the table and the focus are left, so it fits the
    // panels of that moment.
    const part = seenPart();
    const { z } = fitted(boxes, { ...part, top: 0 });
    // This never zooms in: at zoom 0.5 a fit of 2 leaves 0.5, while a fit of 0.3 takes it down to
    // 0.3.
    moveCamera(cameraOver(centerOf(bounds(boxes)), centerOf(part), Math.min(camera().z, z)));
    saveSoon.tell();
  };
}
