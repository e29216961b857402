// The part of the board that the user sees: panels stand before the rest.

import { toWorld, viewport } from '../../../canvas/page/board/camera.ts';
import type { Rect } from '../../../model/scene.ts';
import { uncovered } from '../../plan/free-place.ts';

const panels = ['#toolbox', '#ai-panel.is-open > .assistant-conversation', '#ai-panel:not(.is-open) > *'];

export function boardInSight(): Rect {
  const { x, y, w, h, top } = viewport;
  const chat =
    Number.parseFloat(getComputedStyle(document.documentElement).getPropertyValue('--chat-visible-width')) || 0;
  const covered = [...document.querySelectorAll(panels.join())].map((panel) => {
    const { left, top, width, height } = panel.getBoundingClientRect();
    return { x: left - x, y: top - y, w: width, h: height };
  });
  const seen = uncovered({ x: 0, y: top, w: w - chat, h: h - top }, covered);
  const [from, to] = [toWorld(seen), toWorld({ x: seen.x + seen.w, y: seen.y + seen.h })];
  return { ...from, w: to.x - from.x, h: to.y - from.y };
}
