// What the board's page offers to whoever has an account: the boards opened lately, and links to objects of a team board.

import { boardLoaded } from '../../canvas/page/board/scene.ts';
import { teamBoards } from '../../canvas/page/commands/object-link.ts';
import { installRecentBoards } from '../../chrome/page/board-tabs.ts';
import { call } from '../../page/results.ts';
import { liveBoard } from './live-entry.ts';

export function installTeamControls(): void {
  const visit = (id: string): Promise<boolean> => call(board.openLinkedBoard(id));
  const refresh = installRecentBoards({ list: board.recentBoards, open: visit });
  boardLoaded.hear(() => void refresh());
  board.onTestUserIdentity(() => void refresh());
  // Home would cover what the user has just opened here.
  document.addEventListener(
    'toggle',
    (event) => {
      const { id, localName } = event.target as Element;
      if (event.newState === 'open' && (localName === 'dialog' || id !== 'toast') && document.hasFocus())
        void board.uncover();
    },
    true,
  );
  teamBoards.add({ open: liveBoard, address: () => call(board.boardLink()), visit });
}
