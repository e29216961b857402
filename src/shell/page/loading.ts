// The page that the Home window shows while a sign-in or a board is on its way, and when Home could not load.

import { addLocalBoards } from '../../cloud/page/local-boards.ts';
import { byId } from '../../page/elements.ts';
import { iconButton } from '../../page/icons.ts';
import { call, pressedOnce } from '../../page/results.ts';

const retry = byId<HTMLButtonElement>('retry');
const say = (sentence: string): void => {
  byId('status').textContent = sentence;
};

iconButton(byId('quit'), 'close', 'Close Quillfen');
byId('quit').onclick = () => void call(welcome.action('quit'));
byId('dismiss').onclick = () => void call(welcome.action('dismiss'));
retry.onclick = () =>
  pressedOnce(retry, () => call(welcome.action('retry')).catch((error: Error) => say(error.message)));
// The browser would stop what is on its way, and this page stay for ever.
addEventListener('keydown', (event) => {
  if (event.key === 'Escape') event.preventDefault();
});

welcome.status((sentence) => {
  document.querySelector('h1')!.textContent = 'Could not load Home';
  say(sentence);
  document.querySelector('footer')!.hidden = false;
  byId('spinner').hidden = true;
  retry.focus();
  // These need no service. What has failed once may fail again.
  if (!byId('local-home-boards'))
    void addLocalBoards(welcome.localBoards, (section) => document.querySelector('main')!.after(section));
});
