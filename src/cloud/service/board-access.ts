// What somebody may do on a board: as its owner, as a member with a role, or, on a team board, as everybody else.

import type { Store } from '../../service/store.ts';
import type { Access, Visibility } from '../routes.ts';

/** `assigned` edits only the records of project tables that are assigned to him. */
export type Role = 'owner' | 'editor' | 'assigned' | 'viewer';
export const memberRoles = ['editor', 'assigned', 'viewer'] as const;

export type BoardRow = {
  id: string;
  name: string;
  visibility: Visibility;
  owner: string;
  archive: string | null;
  archive_revision: number;
};

/** Undefined for whoever may not open the board, and for a deleted one. */
export function roleOn(store: Store, id: string, account: string): { board: BoardRow; role: Role } | undefined {
  const row = store.get<BoardRow & { role: Role | null }>(
    `SELECT id, name, visibility, owner, archive, archive_revision, role
     FROM boards LEFT JOIN board_members ON board = id AND account = ?
     WHERE id = ? AND deleted_at IS NULL`,
    account,
    id,
  );
  if (!row) return undefined;
  const { role: own, ...board } = row;
  const role = board.owner === account ? 'owner' : (own ?? (board.visibility === 'team' ? 'viewer' : undefined));
  return role && { board, role };
}

/** Whether the id is that of somebody who may open the board. */
export const mayOpen = (store: Store, board: string, account: string): boolean =>
  !!store.get('SELECT 1 FROM accounts WHERE id = ? AND left_at IS NULL', account) && !!roleOn(store, board, account);

/** Tables alone know assigned members; everywhere else they only look. */
export const accessOf = (role: Role): Access => (role === 'assigned' ? 'viewer' : role);
