// How an item looks until its medium is there: a plain box that says so, if there is room to read it.

import { make } from '../../../page/elements.ts';

/** On the screen, in CSS pixels. */
const readable = 120;

/** Answers the way to say something, given how large the item is seen; without a text, the medium is there. */
export function restingLabel(element: HTMLElement): (text?: string, pixels?: number) => void {
  let said: string | undefined;
  let label: HTMLElement | undefined;
  return (text, pixels = readable) => {
    if (!text !== !said) element.classList.toggle('rests', !!text);
    said = text;
    const shown = pixels < readable ? undefined : text;
    if (label?.textContent === shown) return;
    label?.remove();
    label = shown ? make('div', { className: 'media-resting' }, shown) : undefined;
    if (label) element.append(label);
  };
}
