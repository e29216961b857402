// The page's one transient message, in the element `toast`. A new message replaces the one that shows.

import { openList } from './announcement.ts';
import { make } from './elements.ts';

let timer = 0;
let place: ResizeObserver | undefined;

const bars = openList<() => HTMLElement | null>();

/** Bars at the bottom of the window that messages and panels stand clear of, also of those that come later. */
export const bottomBars: typeof bars = {
  ...bars,
  add(bar) {
    const element = bar();
    if (element) place?.observe(element);
    return bars.add(bar);
  },
};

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
  place = new ResizeObserver(() => {
    element.style.bottom = `${clearance(element.getBoundingClientRect(), 24, 12)}px`;
  });
  for (const each of [element, ...[...bottomBars].map((bar) => bar())]) if (each) place.observe(each);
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
