// What the windows of a team board ask of its people: who they are, and what happens among them at this moment.

import { setTimeout as wait } from 'node:timers/promises';
import type { OpenBoard } from '../../boards/core/open-board.ts';
import type { Api } from '../../cloud/core/api.ts';
import { ask } from '../../cloud/core/ask.ts';
import { hearBoard } from '../../cloud/core/board-events.ts';
import { peopleRoutes } from '../../cloud/routes.ts';
import type { HostWindow } from '../../platform/host.ts';
import { boardBridge } from '../../shell/board-bridge.ts';
import type { Report } from '../presence.ts';
import type { ChatActions, ChatRequest } from '../requests.ts';

export type BoardChatOptions = { api: Api; openBoard(): Pick<OpenBoard, 'team'> };

/** In milliseconds, after a stream that failed. */
const pause = 3000;

export function boardChat({ api, openBoard }: BoardChatOptions) {
  const streams = new Map<string, AbortController>();

  async function listen(window: HostWindow, board: string, { signal }: AbortController): Promise<void> {
    while (!signal.aborted && openBoard().team?.id === board) {
      try {
        const tell = (event: object) =>
          openBoard().team?.id === board && window.tell(boardBridge.onChatEvent.channel, { boardId: board, ...event });
        await hearBoard(api, board, tell, signal);
      } catch {
        await wait(pause, undefined, { signal }).catch(() => {});
      }
    }
  }

  function stop({ id }: HostWindow): void {
    streams.get(id)?.abort();
    streams.delete(id);
  }

  type Actions = { [Name in keyof ChatActions]?: (window: HostWindow, board: string, data: never) => unknown };
  const actions: Actions = {
    subscribe(window, board) {
      if (!streams.has(window.id)) window.on('closed', () => stop(window));
      stop(window);
      const listening = new AbortController();
      streams.set(window.id, listening);
      void listen(window, board, listening);
    },
    unsubscribe: (window) => stop(window),
    members: (_, board) => ask(api, peopleRoutes.members, { board }),
    presence: (_, board, { sessionId, cursor, view, selection }: Report) =>
      ask(api, peopleRoutes.presence, { board, body: { sessionId, cursor, view, selection } }),
  };

  return async (window: HostWindow, action: string, data: ChatRequest): Promise<unknown> => {
    const board = openBoard().team?.id;
    if (!board || board !== data?.boardId) throw new Error('Open this team board before using its chat.');
    if (!Object.hasOwn(actions, action)) throw new Error('Unknown chat action.');
    return actions[action as keyof ChatActions]!(window, board, data as never);
  };
}
