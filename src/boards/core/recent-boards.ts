// The team boards that the title bar offers as tabs.

import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isPassing } from '../../cloud/core/api.ts';
import { within } from '../../cloud/core/cloud-fetch.ts';
import type { Session } from '../../cloud/core/session.ts';
import { accountFolder } from '../../cloud/core/team-files.ts';
import { metadata, writeMetadata } from '../../shell/core/json-file.ts';
import type { RecentBoard } from '../board-files.ts';
import { openBoard } from './open-board.ts';

/**
 * At most three; none without an account. While the service can't be reached they are those of the last time: this is the
 * way to their copies on this computer. `cache` is the profile's folder of team boards.
 */
export async function recentBoards(
  { api, accountId }: Pick<Session, 'api' | 'accountId'>,
  cache: string,
): Promise<RecentBoard[]> {
  const account = await accountId();
  if (!account) return [];
  const file = join(accountFolder(cache, account), 'recent-boards.json');
  const { team } = openBoard();
  const others = (boards: readonly RecentBoard[]): RecentBoard[] =>
    boards.flatMap(({ id, name }) => (id === team?.id ? [] : { id, name })).slice(0, 3);
  try {
    const { boards } = (await (await api('/api/boards', { signal: within(15_000) })).json()) as {
      boards: RecentBoard[];
    };
    const recent = others(boards);
    void keep(file, team ? [{ id: team.id, name: team.name }, ...recent] : recent).catch(console.error);
    return recent;
  } catch (error) {
    return isPassing(error) ? others(((await metadata(file)) as RecentBoard[] | null) ?? []) : [];
  }
}

async function keep(file: string, boards: readonly RecentBoard[]): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await writeMetadata(file, boards);
}
