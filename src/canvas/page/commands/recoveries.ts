// The list of recovery copies: boards that gave way to another one, or that were open when the application stopped.

import { recoveryLabel } from '../../../boards/archive.ts';
import type { Recovery } from '../../../boards/board-files.ts';
import { addMenuEntry } from '../../../chrome/page/menus.ts';
import { isolated } from '../../../model/isolated.ts';
import { button, cancelButton, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { call, run } from '../../../page/results.ts';
import { boardLoaded, thisBoard } from '../board/scene.ts';
import { scheduleAutosave } from './autosave.ts';
import { arrived } from './boards.ts';
import { loadScene } from './load.ts';
import { oneAtATime } from './one-at-a-time.ts';
import { prepareCanvasUpdate } from './settle.ts';

export function installRecoveries(): void {
  const show = (): void => void run(showRecoveries)();
  addMenuEntry('recover-board', 'Recover an unsaved board…', show);
  const way = document.getElementById('welcome-recover')!;
  way.addEventListener('click', show);
  // Who closed a board without a name would find an empty one, as if nothing had been kept.
  const offer = async (): Promise<void> => {
    const isHere = thisBoard();
    const isKept = await call(board.hasUnnamed()).catch(() => false);
    if (isHere()) way.hidden = !isKept;
  };
  boardLoaded.hear(() => void offer());
  void offer();
}

async function showRecoveries(): Promise<void> {
  const list = make('div', { className: 'recoveries' });
  const close = cancelButton('Close');
  const dialog = openDialog({ title: 'Recovered boards', className: 'large' }, list, make('footer', {}, close));
  try {
    const entries = (await call(board.recoveries())).map(entry);
    board.toldKept();
    list.replaceChildren(...(entries.length ? entries : [make('p', {}, 'No local recoveries are available.')]));
    // Whoever has gone on already stays where he is.
    if (document.activeElement === close) entries[0]?.focus();
  } catch (error) {
    dialog.close();
    throw error;
  }
}

function entry({ id, name, modified }: Recovery): HTMLButtonElement {
  const time = isolated(new Date(modified).toLocaleString());
  const words = [
    make('span', { className: 'name', dir: 'auto' }, recoveryLabel(name)),
    make('span', { className: 'time' }, ` · ${time}`),
  ];
  return button(words, () => recover(id), { className: 'list-row', title: name });
}

const recover = oneAtATime(async (id: string) => {
  await prepareCanvasUpdate();
  const opened = await call(board.openRecovery(id));
  if (!opened) return;
  loadScene(opened);
  arrived();
  scheduleAutosave();
});
