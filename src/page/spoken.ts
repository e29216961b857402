// One line that nobody sees: it tells those who listen to the page what others see at once.

import { make } from './elements.ts';

let line: HTMLElement | undefined;

export function say(text: string): void {
  line ??= document.body.appendChild(make('p', { className: 'spoken', role: 'status' }));
  // The same words are only said again if they differ.
  line.textContent = line.textContent === text ? `${text}\u00a0` : text;
}
