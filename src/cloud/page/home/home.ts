// The welcome page of the Home window.

import { byId, make } from '../../../page/elements.ts';
import { iconButton } from '../../../page/icons.ts';
import { call } from '../../../page/results.ts';
import type { HomeAction } from '../../home-bridge.ts';
import { addLocalBoards } from '../local-boards.ts';
import { followInvitation, installTeam } from './team.ts';

/**
 * Connects the buttons of the welcome page with `welcome.action`, and shows refusals and reported
 * progress in one status line. Each new sentence also clears the help below it, so help for a code
 * doesn't outlast the sentence it belongs to.
 */
const status = byId('status');
const say = (sentence: string): void => {
  status.textContent = sentence;
  byId('no-page').replaceChildren();
};

for (const id of ['signin', 'new', 'open', 'quit', 'dismiss'] as const satisfies HomeAction[]) {
  byId<HTMLButtonElement>(id).onclick = async () => {
    // A link that leads nowhere ends the sign-in here; `followInvitation` has then already said
    // why.
    if (id === 'signin' && !(await followInvitation())) return;
    await call(welcome.action(id)).catch((error: Error) => say(error.message));
  };
}
iconButton(byId<HTMLButtonElement>('dismiss'), 'close', 'Back to canvas');
// Keys scroll what has the focus.
document.querySelector('main')?.focus();
// While text is being composed, Escape belongs to the input method and mustn't leave the page.
addEventListener('keydown', ({ key, isComposing }) => {
  if (key === 'Escape' && !isComposing) byId('dismiss').click();
});
welcome.status(say);
welcome.code((code) => {
  // Works on the sentence already shown: "Enter AB-1 there" with the code "AB-1" becomes "Enter "
  // and the highlighted code, and the rest is dropped.
  const [words = ''] = status.textContent.split(code);
  status.replaceChildren(words, make('span', { className: 'figure' }, code));
  const line = byId('no-page');
  const copy = make('button', { type: 'button', className: 'inline' }, 'copy its address');
  copy.onclick = async () => {
    await call(welcome.team('copyPage'));
    line.textContent = 'Copied. Paste the address into a browser.';
  };
  line.replaceChildren('No page there? Press the button again, or ', copy, '.');
});
installTeam(() => say(''));
void addLocalBoards(welcome.localBoards, (section) => {
  const opening = document.querySelector('.opening')!;
  opening.querySelector('h1')!.textContent = 'My boards';
  opening.after(section);
  document.body.classList.add('has-local-boards');
});
