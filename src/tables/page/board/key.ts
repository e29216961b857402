// Which board is open, as far as its tables are concerned. Small, because the page needs it from the start.

import { scene } from '../../../canvas/page/board/scene.ts';
import { liveBoard } from '../../../cloud/page/live-entry.ts';

/** The key of the open board: its id if it is one of a team. It changes with the board, and when a local one moves to a team. */
export function placeKey(): string {
  const { localTables: store, colorLibraryId } = scene;
  return liveBoard() ?? ((store as { id?: string } | undefined)?.id || `local-${colorLibraryId}`);
}
