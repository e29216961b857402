// Where a flyout stands: beside the whole menu, not merely beside the row that opened it.

import { clamp } from '../model/clamp.ts';

/** A box in window pixels. */
type Box = Readonly<Record<'left' | 'right' | 'top' | 'width' | 'height', number>>;

const margin = 8;

/** The lower bound wins, so that a flyout larger than the window shows its beginning. */
const within = (value: number, size: number, room: number): number => clamp(value, margin, room - size - margin);

export function flyoutPosition(
  menu: Box,
  trigger: Box,
  panel: Box,
  windowWidth: number,
  windowHeight: number,
  gap = 5,
): { side: 'left' | 'right'; x: number; y: number } {
  const right = menu.right + gap;
  const left = menu.left - panel.width - gap;
  const fitsRight = right + panel.width <= windowWidth - margin;
  const moreRoomRight = windowWidth - menu.right >= menu.left;
  const side = fitsRight || (left < margin && moreRoomRight) ? 'right' : 'left';
  return {
    side,
    x: within(side === 'right' ? right : left, panel.width, windowWidth),
    y: within(trigger.top, panel.height, windowHeight),
  };
}
