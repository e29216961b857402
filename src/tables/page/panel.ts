// The panel of the board's project tables, as far as the page needs it from the start: the tab that opens it. All the rest
// is loaded later.

import { accessChanged } from '../../canvas/page/board/access.ts';
import { boardLoaded } from '../../canvas/page/board/scene.ts';
import { clearCollectionChrome, showOrganize } from '../../chrome/page/board-tabs.ts';
import { hearAll } from '../../page/announcement.ts';
import { byId } from '../../page/elements.ts';
import { later, laterStyle } from '../../page/later.ts';
import { call, run } from '../../page/results.ts';
import { boardKey, teamBoard } from './board/key.ts';

const rest = later(
  async () => {
    const [shell] = await Promise.all([import('./chrome/shell.ts'), laterStyle('tables')]);
    return shell;
  },
  ({ installShell }) => installShell(),
);

export function installTables(): void {
  byId('organize-tab').addEventListener(
    'click',
    run(async () => (await rest()).openPanel()),
  );
  byId('board-tab').addEventListener(
    'click',
    run(async () => (await rest()).closePanel()),
  );
  let key = '';
  const check = async (): Promise<void> => {
    if (boardKey() === key) return;
    key = boardKey();
    const here = key;
    clearCollectionChrome();
    const team = teamBoard();
    const available =
      !team || (await call(board.projectTable('enabled', { boardId: team })).catch(() => false)) === true;
    if (here === key) showOrganize({ available, open: false });
  };
  hearAll([boardLoaded, accessChanged], () => void check());
  void check();
}
