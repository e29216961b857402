// The tables of a team board, kept by the online service. The core passes on what is asked.

import type { Result } from '../../../bridge/bridge.ts';
import { call } from '../../../page/results.ts';
import type { AskTeam, DraftTexts } from '../../changes/requests.ts';
import type { DraftStorage } from './journal.ts';

type Request = (action: string, data: object) => Promise<Result<unknown>>;

export type TeamTables = {
  readonly ask: AskTeam;
  /** What this computer keeps for an account until the service has it. */
  drafts(accountId: string): DraftStorage;
};

/** Without `boardId`, for what a board of this computer may ask. `request` is the bridge, unless a test says otherwise. */
export function teamTables(boardId?: string, request = board.projectTable as Request): TeamTables {
  const ask = ((action, data) => call(request(action, { boardId, ...data }))) as AskTeam;
  return {
    ask,
    drafts: (accountId) => ({
      read: async () => new Map((await ask('tables-draft', { kind: 'read', accountId })) as [string, string][]),
      async write(changes) {
        const value: DraftTexts = [...changes];
        await ask('tables-draft', { kind: 'write', accountId, value });
      },
    }),
  };
}
