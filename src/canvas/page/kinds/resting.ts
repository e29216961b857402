// What an item says while its medium isn't in memory.

import { make } from '../../../page/elements.ts';

/** Answers the way to say something; without a text, the label goes. */
export function restingLabel(element: HTMLElement): (text?: string) => void {
  let label: HTMLElement | undefined;
  return (text) => {
    if (label?.textContent === text) return;
    label?.remove();
    label = text ? make('div', { className: 'media-resting' }, text) : undefined;
    if (label) element.append(label);
  };
}
