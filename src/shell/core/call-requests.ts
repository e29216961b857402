// Calls, as all windows together know them: one at a time, of a board or with one other person.

import type { Canvas } from '../../boards/core/canvas.ts';
import { openBoard } from '../../boards/core/open-board.ts';
import { boardCalls } from '../../calls/core/board-calls.ts';
import { directCalls } from '../../calls/core/direct-calls.ts';
import type { PlayerFrames } from '../../chat/core/player-frames.ts';
import type { AccountEvents } from '../../cloud/core/account-events.ts';
import type { Session } from '../../cloud/core/session.ts';
import type { Host, HostWindow } from '../../platform/host.ts';

type Parts = {
  host: Host;
  session: Session;
  events: AccountEvents;
  canvas: Pick<Canvas, 'window'>;
  notifications: { settings(): { callSounds: boolean }; alsoTell(window: HostWindow): void };
  players: PlayerFrames;
};

export type Calls = ReturnType<typeof answerCallRequests>;

export function answerCallRequests({ host, session: { api }, events, canvas, notifications, players }: Parts) {
  const board = boardCalls({
    host,
    players,
    api,
    openBoard,
    canvas: canvas.window,
    opened: notifications.alsoTell,
    left: () => void direct.look(),
    isElsewhere: () => !!direct.window(),
  });
  const direct = directCalls({
    events,
    host,
    api,
    boardCalls: board,
    callSounds: () => notifications.settings().callSounds,
  });
  const isBusy = () => board.isBusy() || !!direct.window();
  return {
    boardOf: board.boardOf,
    /** Fails while the user is in a call. */
    refuse(sentence: string): void {
      if (isBusy()) throw new Error(sentence);
    },
    isBusy,
    /** Of the board's call that goes on, if any. */
    window: board.window,
    boardId: board.boardId,
    /** Resolves when the service knows of every call that was left. */
    left: (): Promise<unknown> => Promise.all([board.left(), direct.left()]),
  };
}
