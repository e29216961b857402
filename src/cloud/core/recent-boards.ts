// The team boards that the title bar offers as tabs.

import type { RecentBoard } from '../../boards/board-files.ts';
import { openBoard } from '../../boards/core/open-board.ts';
import { boardRoutes } from '../routes.ts';
import { isPassing } from './api.ts';
import { ask } from './ask.ts';
import { copiedBoards } from './live-copy.ts';
import type { Session } from './session.ts';

/**
 * At most three; none without an account. While the service can't be reached they are those of which there is a copy on
 * this computer, in `cache`: nothing else leads to them then.
 */
export async function recentBoards(
  { api, accountId }: Pick<Session, 'api' | 'accountId'>,
  cache: string,
): Promise<RecentBoard[]> {
  const boards: RecentBoard[] = await ask(api, boardRoutes.boards, { query: {} }, { longest: 15_000 })
    .then((answer) => answer.boards)
    .catch(async (error) => {
      const account = isPassing(error) && (await accountId());
      return account ? copiedBoards(cache, account) : [];
    });
  const open = openBoard().team?.id;
  return boards
    .filter(({ id }) => id !== open)
    .slice(0, 3)
    .map(({ id, name }) => ({ id, name }));
}
