// The welcome page of the Home window.

import type { LocalBoard } from '../../boards/board-files.ts';
import { byId, make } from '../../page/elements.ts';
import { iconButton } from '../../page/icons.ts';
import { call } from '../../page/results.ts';
import type { HomeAction } from '../home-bridge.ts';

const status = byId('status');

// `satisfies` checks the words against `HomeAction` and keeps them literal; each is both the id of
// a button and the action it sends.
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
    // Reached after a failure too, since the error was caught above: a sign-in that failed can be
    // tried again.
    byId<HTMLButtonElement>('signin').disabled = false;
  };
}
iconButton(byId<HTMLButtonElement>('dismiss'), 'close', 'Back to canvas');
// Keys scroll what has the focus.
document.querySelector('main')?.focus();
// Goes through the button's click, so that the key and the button share one way, errors included.
addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') byId('dismiss').click();
});
welcome.status((sentence) => (status.textContent = sentence));
showLocalBoards();

/**
 * A list that can't be had counts as an empty one, and the page stays the plain welcome. Otherwise
 * the cards are added before their section is shown.
 */
async function showLocalBoards(): Promise<void> {
  const boards = (await call(welcome.localBoards('list')).catch(() => [])) as LocalBoard[];
  if (!boards.length) return;
  const heading = document.querySelector('h1');
  if (heading) heading.textContent = 'My boards';
  byId('local-board-cards').append(...boards.map(card));
  byId('local-home-boards').hidden = false;
  document.body.classList.add('has-local-boards');
}

function card({ id, name, updatedAt }: LocalBoard): HTMLButtonElement {
  const saved = `Local · ${new Date(updatedAt).toLocaleDateString()}`;
  const button = make('button', { type: 'button' }, make('strong', { title: name }, name), make('small', {}, saved));
  button.onclick = async () => {
    // No second click can ask for the same board while the first is on its way; success and
    // failure both free the button.
    button.disabled = true;
    try {
      await call(welcome.localBoards('open', id));
    } catch (error) {
      // The role lets screen readers speak the message.
      Object.assign(byId('local-boards-hint'), { textContent: (error as Error).message, role: 'alert' });
    }
    button.disabled = false;
  };
  return button;
}
