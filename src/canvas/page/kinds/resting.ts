// How an item looks while its medium isn't in memory: a plain box that says so, if there is room to read it.

import { make } from '../../../page/elements.ts';

/** In device pixels. */
const readable = 120;

/** Answers the way to say something, given how large the item is seen; without a text, the medium is there again. */
export function restingLabel(element: HTMLElement): (text?: string, detail?: number) => void {
  let said: string | undefined;
  let label: HTMLElement | undefined;
  return (text, detail = readable) => {
    if (!text !== !said) element.classList.toggle('rests', !!text);
    said = text;
    const shown = detail < readable ? undefined : text;
    if (label?.textContent === shown) return;
    label?.remove();
    label = shown ? make('div', { className: 'media-resting' }, shown) : undefined;
    if (label) element.append(label);
  };
}
