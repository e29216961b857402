// The panel's last row: who is typing, what is being saved, and what has failed.

import { make } from '../../../page/elements.ts';
import { runInChat, status, statusChanged } from '../state.ts';

export function statusLine(): HTMLElement {
  const text = make('span', { className: 'one-line' });
  const element = make('footer', { className: 'bc-status', role: 'status' }, text);
  const draw = (): void => {
    const { button, isError = false } = status;
    text.textContent = text.title = status.text;
    element.classList.toggle('error', isError);
    element.querySelector('button')?.remove();
    if (!button) return;
    const again = make('button', { type: 'button', className: 'bare small' }, button.label);
    again.addEventListener('click', () => {
      again.remove();
      void runInChat(button.press)();
    });
    element.append(again);
  };
  statusChanged.hear(draw);
  draw();
  return element;
}
