// The boards on this device, as the welcome page and the service's list show them.

import type { LocalBoard } from '../../boards/board-files.ts';
import { isolated } from '../../model/isolated.ts';
import { make } from '../../page/elements.ts';
import { call, pressedOnce, telling } from '../../page/results.ts';

type LocalBoards = typeof welcome.localBoards;

/** Has the section placed if there are any boards. */
export async function addLocalBoards(localBoards: LocalBoards, place: (section: HTMLElement) => void): Promise<void> {
  // A list that can't be read counts as empty, but its message still brings up the section. Only
  // an empty list without trouble places nothing.
  let trouble = '';
  const boards = (await call(localBoards('list')).catch((error) => {
    trouble = error.message;
    return [];
  })) as LocalBoard[];
  if (!boards.length && !trouble) return;
  const hint = make('p', { className: 'hint' }, trouble || 'Local boards · saved on this computer');
  const heading = make('h2', { id: 'on-this-device' }, 'On this device');
  const cards = make('div', { id: 'local-board-cards' }, ...boards.map((board) => card(localBoards, board, hint)));
  const section = make('section', { id: 'local-home-boards' }, heading, hint, cards);
  // Without a name of its own a section is no landmark for screen readers; the heading lends it
  // one.
  section.setAttribute('aria-labelledby', heading.id);
  place(section);
}

/**
 * All cards share the one `hint` of the section.
 */
function card(localBoards: LocalBoards, { id, name, updatedAt }: LocalBoard, hint: HTMLElement): HTMLButtonElement {
  const saved = `Local · ${isolated(new Date(updatedAt).toLocaleDateString())}`;
  const button = make(
    'button',
    { type: 'button' },
    make('strong', { className: 'one-line', title: name, dir: 'auto' }, name),
    make('small', {}, saved),
  );
  // What goes wrong while opening replaces the text of the hint, and the role has it read aloud.
  // The hint stays that way, as nothing here sets it back.
  const complain = telling((textContent) => Object.assign(hint, { textContent, role: 'alert' }));
  // The id goes along, not the name, so boards of the same name stay apart.
  button.onclick = complain(() => pressedOnce(button, () => call(localBoards('open', id))));
  return button;
}
