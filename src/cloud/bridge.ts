// What the board's page and the core tell each other of a live board.

import { event, request } from '../bridge/bridge.ts';
import type { Change } from '../model/changes.ts';
import type { Asset } from '../model/scene.ts';
import type { LiveEvent } from './live.ts';

export const liveMembers = {
  /** Resolves when the online service has the list; until then the core keeps it. */
  canvasLive: request<[edit: { boardId: string; id: string; changes: readonly Change[] }], void>('canvas-live'),
  /**
   * Answers what there is of the media of the live board. "status" also tells the core that the page shows the board as
   * of that revision, and hears what is new. "look" names what is in view, which comes first.
   */
  canvasMedia: request<
    [
      { boardId: string } & (
        | { action: 'status'; revision: number }
        | { action: 'retry'; assetId: string }
        | { action: 'look'; assetIds: readonly string[] }
      ),
    ],
    Asset[]
  >('canvas-media'),
  onCanvasLive: event<LiveEvent & { boardId: string }>('canvas-live'),
};
