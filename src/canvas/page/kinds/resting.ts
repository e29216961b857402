// How an item looks until its medium is there: a plain box that says so, if there is room to read it.

import { make, setClass } from '../../../page/elements.ts';

/** On the screen, in CSS pixels. */
const readable = 120;

/** Given how large the item is seen; without a text, the medium is there. There are thousands: nothing is kept for each. */
export function sayResting(element: HTMLElement, text?: string, pixels = readable): void {
  setClass(element, 'rests', !!text);
  const label = element.querySelector(':scope > .media-resting');
  const shown = pixels < readable ? undefined : text;
  if (label?.textContent === shown) return;
  label?.remove();
  if (shown) element.append(make('div', { className: 'media-resting muted' }, shown));
}
