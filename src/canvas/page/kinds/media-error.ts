// An item whose medium can't be shown says so itself, in one sentence; the rest of the board goes on.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';

/** Replaces what the item said before. `retry` adds a button that takes the sentence away and tries again. */
export function showMediaError(element: HTMLElement, message: string, retry?: () => void): void {
  clearMediaError(element);
  const error = make('div', { className: 'media-error muted', role: 'status' }, make('p', {}, message));
  if (retry) {
    const again = (): void => {
      error.remove();
      retry();
    };
    error.append(button('Retry', again, { className: 'small' }));
  }
  element.append(error);
}

export const clearMediaError = (element: HTMLElement): void => mediaError(element)?.remove();

export const mediaError = (element: HTMLElement): Element | null => element.querySelector(':scope > .media-error');
