// Which live team board is on this page. What keeps it in step with the others comes with the first one.

import { boardLeaves } from '../../canvas/page/board/scene.ts';
import { type LiveArrival, liveLoaded } from '../../canvas/page/commands/load.ts';
import { later } from '../../page/later.ts';
import { run } from '../../page/results.ts';

let arrival: LiveArrival | undefined;

/** The id of the live team board on this page. */
export const liveBoard = (): string | undefined => arrival?.id;

export function installLiveEntry(): void {
  const live = later(
    () => import('./live-board.ts'),
    ({ installLiveBoard }) => installLiveBoard(arrival),
  );
  liveLoaded.hear((board) => {
    arrival = board;
    void run(live)();
  });
  boardLeaves.hear(() => (arrival = undefined));
}
