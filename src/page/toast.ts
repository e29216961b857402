// The page's one transient message, in the element `toast`. A new message replaces the one that shows.

import { openList } from './announcement.ts';
import { make } from './elements.ts';

/** Bars at the bottom of the window that messages and panels stand clear of. */
export const bottomBars = openList<() => HTMLElement | null>();

let timer = 0;
let place: ResizeObserver | undefined;

/** A way on from what the message says. */
type Lead = { label: string; go(): void };

export function toast(message: string, error = false, lead?: Lead): void {
  const element = document.getElementById('toast');
  if (!element) return;
  const end = (): void => {
    element.hidden = true;
    place?.disconnect();
  };
  element.textContent = message;
  if (lead) {
    const go = (): void => {
      end();
      lead.go();
    };
    element.append(' ', make('button', { type: 'button', className: 'inline', onclick: go }, lead.label));
  }
  element.classList.toggle('error', error);
  element.role = error ? 'alert' : 'status';
  element.hidden = false;
  if (element.popover) {
    // Shown anew, it stands above a dialog that has opened since.
    element.hidePopover();
    element.showPopover();
  }
  clearTimeout(timer);
  timer = window.setTimeout(end, error || lead ? 7500 : 3500);
  place?.disconnect();
  // Called at once, and when a bar comes while the message shows.
  place = new ResizeObserver(clearBars);
  for (const each of [element, ...[...bottomBars].map((bar) => bar())]) if (each) place.observe(each);
}

/** Puts the message above the bars; for whoever has moved one. */
export function clearBars(): void {
  const element = document.getElementById('toast');
  if (element && !element.hidden) element.style.bottom = `${clearance(element.getBoundingClientRect(), 24, 12)}px`;
}

/** How far above the window's edge something ends that keeps this gap to the bars below it. */
export function clearance(box: { left: number; right: number }, least: number, gap: number): number {
  let bottom = least;
  for (const bar of bottomBars) {
    const other = bar()?.getBoundingClientRect();
    if (other?.width && other.left < box.right && other.right > box.left)
      bottom = Math.max(bottom, innerHeight - other.top + gap);
  }
  return bottom;
}
