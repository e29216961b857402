// The team boards that the title bar offers as tabs.

import type { Api } from '../../cloud/core/api.ts';
import type { RecentBoard } from '../board-files.ts';
import { openBoard } from './open-board.ts';

/** At most three; none without an account, or when the service can't be asked. */
export async function recentBoards(api: Api): Promise<RecentBoard[]> {
  try {
    const { boards } = (await (await api('/api/boards')).json()) as { boards: RecentBoard[] };
    const open = openBoard().team?.id;
    return boards
      .filter(({ id }) => id !== open)
      .slice(0, 3)
      .map(({ id, name }) => ({ id, name }));
  } catch {
    return [];
  }
}
