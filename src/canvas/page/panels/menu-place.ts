// Both of the board's menus open at the pointer, held within the board's view.

import { clamp } from '../../../model/clamp.ts';
import { viewport } from '../board/camera.ts';

/** Shows a menu at a point of the viewport, ready for keys. */
export function showMenu(menu: HTMLElement, x: number, y: number): void {
  menu.hidden = false;
  // Before it is measured, or the page would be laid out twice.
  menu.focus({ preventScroll: true });
  placeMenu(menu, x, y);
  menu.scrollTop = 0;
}

export function placeMenu(menu: HTMLElement, x: number, y: number): void {
  const { offsetWidth: w, offsetHeight: h, style } = menu;
  style.left = `${clamp(x, 8, viewport.w - w - 8)}px`;
  style.top = `${clamp(y, 8, viewport.h - h - 8)}px`;
}
