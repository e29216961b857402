// The panel's last row: who is typing, what is being saved, and what has failed.

import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { runInChat, status, statusChanged } from '../state.ts';

/**
 * Draws the shared `status` once at the start, as one may have been set before the row was made,
 * and again at each `statusChanged`.
 */
export function statusLine(): HTMLElement {
  const text = make('span', { className: 'one-line' });
  const element = make('footer', { className: 'bc-status', role: 'status' }, text);
  const draw = (): void => {
    const { button: offered, isError = false } = status;
    text.textContent = text.title = status.text;
    element.classList.toggle('error', isError);
    element.querySelector('button')?.remove();
    if (!offered) return;
    const press = (from: HTMLElement): void => {
      // Removed before the action runs, so it can't be pressed twice. A failure comes back to this
      // row through `runInChat`.
      from.remove();
      void runInChat(offered.press)();
    };
    element.append(button(offered.label, press, { className: 'bare small' }));
  };
  statusChanged.hear(draw);
  draw();
  return element;
}
