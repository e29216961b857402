// How much of the window the board gets beside a table.

import { clamp } from '../model/clamp.ts';

export const narrowestBoard = 220;
const narrowestTable = 420;

/**
 * The width of the board's pane, beside a chat that is `chat` wide. The table keeps what it needs, beside its `sidebar`; the
 * board gets less than its least width only when no more is left.
 */
export function splitWidth(width: number, chat: number, desired: number, sidebar = 0): number {
  const room = width - chat - Math.max(narrowestTable + sidebar, 0.48 * width);
  return clamp(Math.max(narrowestBoard, desired), 0, room);
}
