// The room that boards take on the disk, and how it is given back.

import { stat } from 'node:fs/promises';
import { Refusal } from '../../service/refusal.ts';
import type { Service } from '../../service/subject.ts';

export type BoardRoom = {
  readonly id: string;
  /** Nothing for whom the board is none of his business. */
  readonly name: string | null;
  readonly owner: string;
  readonly deleted_at: number | null;
  readonly bytes: number;
};

/** What each board takes, as the owner of the workspace may know it, the largest first. */
export async function roomOfBoards({ store, files }: Service, account: string): Promise<BoardRoom[]> {
  const rows = store.all<BoardRoom & { archive: string | null }>(
    `SELECT b.id, a.name AS owner, deleted_at, archive,
            CASE WHEN visibility = 'team' OR owner = @account
                   OR EXISTS (SELECT 1 FROM board_members WHERE board = b.id AND account = @account) THEN b.name END AS name,
            (SELECT total(size) FROM board_media WHERE board = b.id AND file IS NOT NULL) +
              (SELECT total(octet_length(scene)) FROM live_scenes WHERE board = b.id) +
              (SELECT total(octet_length(changes)) FROM live_lists WHERE board = b.id) AS bytes
     FROM boards b JOIN accounts a ON a.id = owner WHERE erased_at IS NULL`,
    { account },
  );
  const all = rows.map(async ({ archive, ...board }) => {
    const saved = archive && (await stat(files.path('archives', archive)).catch(() => undefined));
    return { ...board, bytes: board.bytes + (saved ? saved.size : 0) };
  });
  return (await Promise.all(all)).filter(({ bytes }) => bytes > 0).sort((a, b) => b.bytes - a.bytes);
}

/** Deletes a deleted board for good; with `owner`, only one of his. */
export async function eraseBoard(service: Service, board: string, owner?: string): Promise<void> {
  const { store, files, now } = service;
  const { changes } = files.withSpareRoom(() =>
    store.run(
      `UPDATE boards SET erased_at = ?
       WHERE id = ? AND owner = coalesce(?, owner) AND deleted_at IS NOT NULL AND erased_at IS NULL`,
      ...[now(), board, owner ?? null],
    ),
  );
  if (!changes) throw new Refusal(404, 'This board is not among the deleted ones.');
  await dropErased(service);
}

/** Also goes on with what was interrupted: only files that have gone lose their names. */
export async function dropErased({ store, files }: Service): Promise<void> {
  const erased = '(SELECT id FROM boards WHERE erased_at IS NOT NULL)';
  const media = store.all<{ file: string }>(
    `SELECT DISTINCT file FROM board_media m WHERE board IN ${erased} AND file IS NOT NULL
       AND NOT EXISTS (SELECT 1 FROM board_media WHERE id = m.id AND file = m.file AND board NOT IN ${erased})`,
  );
  const archives = store.all<{ file: string }>(
    'SELECT archive AS file FROM boards WHERE erased_at IS NOT NULL AND archive IS NOT NULL',
  );
  for (const { file } of media) await files.drop('media', file);
  for (const { file } of archives) await files.drop('archives', file);
  store.write(() => {
    for (const table of ['board_media', 'live_lists', 'live_scenes'])
      store.run(`DELETE FROM ${table} WHERE board IN ${erased}`);
    store.run('UPDATE boards SET archive = NULL WHERE erased_at IS NOT NULL AND archive IS NOT NULL');
  });
}
