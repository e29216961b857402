// Boards of the workspace: who has which, and the archives of those that aren't live.

import { isOneOf, isText } from '../../model/reading.ts';
import { paceOf } from '../../service/pace.ts';
import { isDiskFull, Refusal } from '../../service/refusal.ts';
import { file, Reply } from '../../service/reply.ts';
import { risen, type Store } from '../../service/store.ts';
import { dropStrays } from '../../service/strays.ts';
import { boardPlace } from '../../service/streams.ts';
import { on, type Service, type Subject, type UploadKind } from '../../service/subject.ts';
import { folded } from '../../text/folded.ts';
import { type BoardView, boardRoutes, type Visibility } from '../routes.ts';
import { accessOf, type Role, roleOn } from './board-access.ts';
import { dropErased } from './board-room.ts';
import { member, viewer } from './guards.ts';

/**
 * Later entries alter what earlier ones create, so the order must stay. In the index on `owner`
 * and `operation`, SQLite treats each NULL as different, so an owner may have many boards without
 * an operation. Deleting only fills `deleted_at`; `erased_at` follows when the board is gone for
 * good.
 */
const tables = [
  `CREATE TABLE boards (
     id TEXT PRIMARY KEY, name TEXT NOT NULL, visibility TEXT NOT NULL, owner TEXT NOT NULL REFERENCES accounts,
     created_at INTEGER NOT NULL, edited_at INTEGER NOT NULL, edited_by TEXT NOT NULL,
     deleted_at INTEGER, deleted_by TEXT, archive TEXT, archive_revision INTEGER NOT NULL DEFAULT 0
   ) WITHOUT ROWID;
   CREATE INDEX boards_of ON boards (owner);
   CREATE TABLE board_members (
     board TEXT NOT NULL REFERENCES boards, account TEXT NOT NULL REFERENCES accounts, role TEXT NOT NULL,
     PRIMARY KEY (board, account)
   ) WITHOUT ROWID;
   CREATE INDEX boards_shared_with ON board_members (account);
   CREATE TABLE board_visits (
     account TEXT NOT NULL, board TEXT NOT NULL, visited_at INTEGER NOT NULL, PRIMARY KEY (account, board)
   ) WITHOUT ROWID;`,
  `ALTER TABLE boards ADD COLUMN operation TEXT;
   CREATE UNIQUE INDEX boards_asked_for ON boards (owner, operation);`,
  // Deleted for good: all that is large has gone.
  'ALTER TABLE boards ADD COLUMN erased_at INTEGER',
  // What somebody who is invited to the workspace may do on a board once there is an account.
  `CREATE TABLE board_invitations (
     board TEXT NOT NULL REFERENCES boards, email TEXT NOT NULL COLLATE NOCASE, role TEXT NOT NULL,
     PRIMARY KEY (board, email)
   ) WITHOUT ROWID;`,
];

/**
 * Whatever isn't text counts as empty. Spaces at the ends are cut before the length is measured,
 * but those inside stay, unlike in the names of people.
 */
export function readBoardName(value: unknown): string {
  const name = isText(value) ? value.trim() : '';
  if (!name) throw new Refusal(400, 'Give the board a name.');
  if (name.length > 150) throw new Refusal(400, 'A board’s name has at most 150 characters.');
  return name;
}

/** Call it in the transaction of every edit: Home tells who has edited a board last, and when. */
export const noteEdit = (store: Store, board: string, account: string, now: number): void => {
  // Checks neither the role nor whether the board exists; an unknown id changes no row.
  store.run('UPDATE boards SET edited_at = ?, edited_by = ? WHERE id = ?', now, account, board);
};

export type BoardEntry = {
  id: string;
  name: string;
  visibility: Visibility;
  /**
   * Worked out for the member who asks, not stored with the board.
   */
  role: Role;
  edited_at: number;
  /**
   * 0 for a board that the member has never visited.
   */
  visited_at: number;
  /** The id and the name of who has edited it last. */
  edited_by: string;
  editor: string;
  owner_name: string | null;
};

/** The boards that a member may open, the one visited last first. `q` is searched in their names. */
export function boardsOf(store: Store, account: string, view?: BoardView, q = ''): BoardEntry[] {
  // The role follows the same order as `roleOn`: owner first, then the member's own role, then
  // viewer. That last step is right only because the WHERE clause lets in boards without owner or
  // membership solely when they are team boards, so change the two together. Boards never visited
  // have 0 and come last, the most recently edited of them first. An empty `view` reaches ELSE 1
  // and keeps everything.
  const found = store.all<BoardEntry>(
    `SELECT b.id, b.name, b.visibility, b.edited_at, b.edited_by, e.name AS editor, o.name AS owner_name, coalesce(v.visited_at, 0) AS visited_at,
            CASE WHEN owner = @account THEN 'owner' ELSE coalesce(m.role, 'viewer') END AS role
     FROM boards b
     LEFT JOIN board_members m ON m.board = b.id AND m.account = @account
     LEFT JOIN board_visits v ON v.board = b.id AND v.account = @account
     LEFT JOIN accounts e ON e.id = b.edited_by
     LEFT JOIN accounts o ON o.id = b.owner
     WHERE deleted_at IS NULL AND (owner = @account OR m.role IS NOT NULL OR visibility = 'team')
       AND CASE @view WHEN 'mine' THEN owner = @account WHEN 'team' THEN visibility = 'team'
                   WHEN 'invited' THEN owner <> @account AND m.role IS NOT NULL ELSE 1 END
     ORDER BY visited_at DESC, edited_at DESC, b.id`,
    { account, view: view ?? '' },
  );
  // Both sides are folded in the same way, so the comparison doesn't depend on how the query was
  // typed. A query of spaces alone finds all boards.
  const words = folded(q.trim());
  return words ? found.filter(({ name }) => folded(name).includes(words)) : found;
}

/**
 * Counts boards by owner, apart from the pace of profile changes.
 */
const pace = paceOf({ atOnce: 50, every: 3000, aDay: 500 });

/**
 * Stores the name as given, so pass it through `readBoardName` first.
 */
export function createBoard(
  { store, now, newId }: { store: Store; now: () => number; newId: () => string },
  owner: string,
  name: string,
  visibility: Visibility,
  operation: string | null = null,
): string {
  // Comes before the insert, so a refusal leaves no board behind.
  pace(store).take(owner, now());
  const id = newId();
  // The creator counts as the first editor. The archive stays NULL and its revision 0, which is
  // what the first upload of a scene has to name.
  store.run(
    `INSERT INTO boards (id, name, visibility, owner, created_at, edited_at, edited_by, operation)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    ...[id, name, visibility, owner, now(), now(), owner, operation],
  );
  return id;
}

/** Answers the same board for the same `operation`, unless its owner has deleted it meanwhile. */
function createBoardOnce(
  service: Service,
  owner: string,
  name: string,
  visibility: Visibility,
  operation: string,
): string {
  const { store } = service;
  // Search and insert share one transaction, so a repeated request finds the board of the first
  // instead of running into the unique index.
  return store.write(() => {
    const asked = [owner, operation];
    // A deleted board lets go of its operation, because the unique index would otherwise forbid a
    // new board with the same one. The deleted board can still be restored.
    store.run(
      'UPDATE boards SET operation = NULL WHERE owner = ? AND operation = ? AND deleted_at IS NOT NULL',
      ...asked,
    );
    // After the update above, only a board that isn't deleted can match.
    const known = store.get<{ id: string }>('SELECT id FROM boards WHERE owner = ? AND operation = ?', ...asked);
    if (!known) return createBoard(service, owner, name, visibility, operation);
    // A repeated request may bring a newer name. The visibility stays as it was at creation, and
    // the pace isn't charged again.
    store.run('UPDATE boards SET name = ? WHERE id = ?', name, known.id);
    return known.id;
  });
}

export type DeletedBoard = { id: string; name: string; deleted_at: number; deleter: string };

/** What a member has deleted, or somebody else of his. */
export const deletedBoardsOf = (store: Store, account: string): DeletedBoard[] =>
  store.all<DeletedBoard>(
    `SELECT b.id, b.name, deleted_at, a.name AS deleter FROM boards b JOIN accounts a ON a.id = deleted_by
     WHERE owner = ? AND deleted_at IS NOT NULL AND erased_at IS NULL ORDER BY deleted_at DESC`,
    account,
  );

/**
 * Doesn't ask whether the account may delete the board; that is up to the caller. Archive and
 * media stay, so that `restoreBoard` has something to bring back.
 */
export function deleteBoard({ store, streams, now }: Service, board: string, account: string): void {
  store.run('UPDATE boards SET deleted_at = ?, deleted_by = ? WHERE id = ?', now(), account, board);
  // Ended only after the board is marked, since `roleOn` then no longer finds it for anybody who
  // tries to open it again.
  streams.end(boardPlace(board));
}

/** Answers whether it was one of the member's deleted boards. */
export const restoreBoard = ({ store }: Service, board: string, owner: string): boolean =>
  store.run(
    `UPDATE boards SET deleted_at = NULL, deleted_by = NULL
     WHERE id = ? AND owner = ? AND deleted_at IS NOT NULL AND erased_at IS NULL`,
    ...[board, owner],
  ).changes > 0;

export const boards: Subject = {
  name: 'boards',
  tables,

  handlers: (service) => {
    const { store, files, now } = service;
    return [
      on(boardRoutes.boards, member, ({ account, query }) => {
        // An unknown view isn't refused; it lists every board the member may open.
        const view = isOneOf(query.view, ['mine', 'team', 'invited'] as const) ? query.view : undefined;
        return {
          boards: boardsOf(store, account.id, view, query.q).map(
            ({ id, name, visibility, role, owner_name: owner }) => ({
              id,
              name,
              visibility,
              access: accessOf(role),
              ...(role !== 'owner' && owner && { owner }),
            }),
          ),
        };
      }),

      on(boardRoutes.createBoard, member, async ({ account, body, newId }) => {
        const { name, visibility, operationId } = await body();
        if (account.isTest) throw new Refusal(403, 'Test users can’t create boards.');
        // Anything but 'team' makes the board private, so a missing or misspelt value doesn't show
        // it to everybody.
        const what = [account.id, readBoardName(name), visibility === 'team' ? 'team' : 'private'] as const;
        try {
          // Without a usable id from the sender, the one of this request stands in, and the board
          // is simply created. An id of more than 100 characters counts as unusable.
          const id = createBoardOnce(service, ...what, isText(operationId, 100) ? operationId : newId);
          return { board: { id } };
        } catch (error) {
          // Nothing has been created, and a status below 500 says so: the next save begins afresh.
          if (isDiskFull(error)) throw new Refusal(409, 'The disk of the online service is full.', { cause: error });
          // Refusals, such as that of the pace, go on unchanged.
          throw error;
        }
      }),

      on(boardRoutes.board, viewer, ({ board: { id, name, owner }, role }) => ({
        board: { id, name, access: accessOf(role), owner_id: owner },
      })),

      on(boardRoutes.visit, viewer, ({ account, board }) => {
        // The key is account and board together, so a new visit replaces the previous one.
        // `boardsOf` sorts by this time.
        store.run('INSERT OR REPLACE INTO board_visits VALUES (?, ?, ?)', account.id, board.id, now());
        return {};
      }),

      on(boardRoutes.scene, viewer, (request) => {
        const { board } = request;
        // Sent even when there is no archive yet, because the sender must name this revision to
        // save over it.
        const headers = { 'X-Scene-Revision': board.archive_revision };
        return board.archive
          ? file(files.path('archives', board.archive), 'application/octet-stream', request, headers)
          : new Reply(204, headers);
      }),
    ];
  },

  uploads: ({ store, now }) => ({ scene: sceneArchive(store, now) }),

  async tidy(service) {
    // Goes first: it takes the archives off erased boards, so the query below no longer lists
    // them. Boards that are merely deleted keep theirs in the list, as they may be restored.
    await dropErased(service);
    dropStrays(service, 'archives', 'SELECT archive AS id FROM boards WHERE archive IS NOT NULL');
  },
};

/** A whole board as one file, saved over the one that its sender knows. */
function sceneArchive(store: Store, now: () => number): UploadKind {
  return {
    folder: 'archives',
    // Refuses before anything about the board changes. Whether it is available comes first, so
    // nobody learns from the later answers about a board he can't open.
    check({ account, target, fields }) {
      const found = roleOn(store, target, account);
      if (!found) throw new Refusal(404, 'This board is not available to you.');
      // Whoever edits only assigned records is left out too, because an archive replaces the whole
      // board.
      if (!['owner', 'editor'].includes(found.role))
        throw new Refusal(403, 'You can view this board, but not edit it.');
      // Once a board has live scenes, a whole file saved over it would pass by what others edit
      // there.
      if (store.get('SELECT 1 FROM live_scenes WHERE board = ?', target))
        throw new Refusal(409, 'This board is edited live now. Open it again to see what others did.');
      // If two people open revision 5, the first save raises it, and the second still names 5 and
      // is refused. A missing field becomes NaN, which equals no revision.
      if (Number(fields['revision']) !== found.board.archive_revision)
        throw new Refusal(409, 'Somebody else has saved this board meanwhile. Open it again to see their changes.');
    },
    complete({ id, account, target }) {
      // Read again before the update, because the row still names the previous archive, which is
      // returned below to be given up. The `!` relies on `check` having let the sender through.
      const { board } = roleOn(store, target, account)!;
      const revision = risen(board.archive_revision, now());
      // File and revision change in one statement, so no reader gets the new file with the old
      // number.
      store.run('UPDATE boards SET archive = ?, archive_revision = ? WHERE id = ?', id, revision, target);
      noteEdit(store, target, account, now());
      // The sender needs the new revision for the next save. On the first save there is no earlier
      // archive, and `givenUp` is null.
      return { answer: { revision }, givenUp: board.archive };
    },
  };
}
