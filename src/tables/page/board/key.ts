// Which board is open, as far as its tables are concerned. Small, because the page needs it from the start.

import { scene } from '../../../canvas/page/board/scene.ts';
import { teamBoards } from '../../../canvas/page/commands/object-link.ts';

/** The id of the open board, if it is one of a team. */
export const teamBoard = (): string | undefined => [...teamBoards][0]?.open();

/** The key of the open board. It changes with the board, and when a local one moves to a team. */
export function boardKey(): string {
  const { localTables: store, colorLibraryId } = scene;
  return teamBoard() ?? ((store as { id?: string } | undefined)?.id || `local-${colorLibraryId}`);
}
