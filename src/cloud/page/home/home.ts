// The welcome page of the Home window.

import { byId } from '../../../page/elements.ts';
import { iconButton } from '../../../page/icons.ts';
import { call } from '../../../page/results.ts';
import type { HomeAction } from '../../home-bridge.ts';
import { addLocalBoards } from '../local-boards.ts';

const status = byId('status');

for (const id of ['signin', 'new', 'open', 'quit', 'dismiss'] as const satisfies HomeAction[]) {
  const button = byId<HTMLButtonElement>(id);
  button.onclick = async () => {
    // Signing in takes as long as the user needs in the browser.
    if (id === 'signin') button.disabled = true;
    try {
      await call(welcome.action(id));
    } catch (error) {
      status.textContent = (error as Error).message;
    }
    byId<HTMLButtonElement>('signin').disabled = false;
  };
}
iconButton(byId<HTMLButtonElement>('dismiss'), 'close', 'Back to canvas');
// Keys scroll what has the focus.
document.querySelector('main')?.focus();
addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') byId('dismiss').click();
});
welcome.status((sentence) => (status.textContent = sentence));
void addLocalBoards(welcome.localBoards, (section) => {
  const opening = document.querySelector('.opening')!;
  opening.querySelector('h1')!.textContent = 'My boards';
  opening.after(section);
  document.body.classList.add('has-local-boards');
});
