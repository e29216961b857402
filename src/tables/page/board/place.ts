// Where the tables of the open board are kept: in the online service if it belongs to a team, else in the board itself.

import { markChanged } from '../../../canvas/page/board/edits.ts';
import { scene, thisBoard } from '../../../canvas/page/board/scene.ts';
import { autosave } from '../../../canvas/page/commands/autosave.ts';
import { liveBoard } from '../../../cloud/page/live-entry.ts';
import { live as hosted } from '../../../hosting/page/hosted-board.ts';
import type { AskTables, AskTeam } from '../../changes/requests.ts';
import { draftStorage } from '../state/draft-storage.ts';
import type { DraftStorage } from '../state/journal.ts';
import { type LocalBoard, localTables } from '../state/local-store.ts';
import { teamTables } from '../state/team-store.ts';
import { placeKey } from './key.ts';

export type TablePlace = {
  /** The board's key, as far as its tables are concerned. */
  readonly key: string;
  readonly ask: AskTables;
  drafts(accountId: string): DraftStorage;
  /** Only for team boards: others change the tables too, and much more can be asked. */
  readonly askTeam?: AskTeam;
};

export function openPlace(): TablePlace {
  const team = liveBoard();
  if (team) {
    const { ask, drafts } = teamTables(team);
    return { key: team, ask: ask as AskTables, drafts, askTeam: ask };
  }
  const key = placeKey();
  return {
    key,
    ask: (action, ...data) => local.request(key, action, ...data),
    drafts: (accountId) => draftStorage(accountId, key),
  };
}

const persist: LocalBoard['persist'] = async (board, store) => {
  // Whoever shares a board through a host would be alone with what he writes into its tables.
  if (hosted || liveBoard() || board !== scene) throw new Error('Board changed before saving local tables.');
  const isHere = thisBoard();
  scene.localTables = store;
  markChanged();
  await autosave();
  if (!isHere()) throw new Error('Board changed while saving local tables.');
};

const local = localTables({ scene: () => scene, persist });
