// The rectangle that follows the pointer: of a marquee, or of a note, text or widget about to be made.

import type { Rect } from '../../../model/scene.ts';

const outline = (): HTMLElement => document.getElementById('marquee')!;

/** In the viewport's pixels. With a colour it is the draft of a note. */
export function showOutline({ x, y, w, h }: Rect, noteColor?: string): void {
  const { style, classList } = outline();
  style.translate = `${x}px ${y}px`;
  style.width = `${w}px`;
  style.height = `${h}px`;
  style.backgroundColor = noteColor ?? '';
  classList.toggle('note-draft', !!noteColor);
  outline().hidden = false;
}

export function hideOutline(): void {
  outline().hidden = true;
}
