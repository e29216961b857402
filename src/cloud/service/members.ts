// Who is on a board, and who is in the workspace.

import { isOneOf } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import type { Store } from '../../service/store.ts';
import { boardPlace } from '../../service/streams.ts';
import type { Service } from '../../service/subject.ts';
import type { Visibility } from '../routes.ts';
import { type BoardRow, memberRoles, type Role } from './board-access.ts';
import { notify } from './notify.ts';
import { endSessions } from './sessions.ts';
import { dropUnfinished } from './uploads.ts';

export type Person = { id: string; name: string; email: string; hasPicture: number };
export type BoardMember = Person & { role: Role };

const person = "a.id, a.name, a.email, a.avatar <> '' AS hasPicture";

/** Everybody in the workspace, its owner first. Test users are none of the team. */
export const people = (store: Store): (Person & { role: 'owner' | 'member' })[] =>
  store.all(
    `SELECT ${person}, role FROM accounts a WHERE left_at IS NULL AND is_test = 0
     ORDER BY role = 'owner' DESC, name COLLATE NOCASE`,
  );

/** The owner first, then those who were given a role. */
export const boardMembers = (store: Store, board: string): BoardMember[] =>
  store.all<BoardMember>(
    `SELECT ${person}, 'owner' AS role FROM boards JOIN accounts a ON a.id = owner WHERE boards.id = @board
     UNION ALL
     SELECT * FROM (SELECT ${person}, m.role FROM board_members m JOIN accounts a ON a.id = account
                    WHERE board = @board ORDER BY a.name COLLATE NOCASE)`,
    { board },
  );

/** Everybody who may open the board: on a team board, the whole workspace. */
export function everybodyOn(store: Store, { id, visibility }: BoardRow): BoardMember[] {
  const members = boardMembers(store, id);
  if (visibility === 'private') return members;
  const known = new Set(members.map((member) => member.id));
  return [
    ...members,
    ...people(store).flatMap((each) => (known.has(each.id) ? [] : { ...each, role: 'viewer' as const })),
  ];
}

/** Finds a colleague by name or address. The first or the last name will do while only one has it. */
export function findPerson(store: Store, text: string): Person {
  const wanted = text.trim().toLowerCase();
  const all = people(store);
  const exact = all.filter(({ name, email }) => [name.toLowerCase(), email.toLowerCase()].includes(wanted));
  const found =
    exact.length || !wanted ? exact : all.filter(({ name }) => ` ${name.toLowerCase()} `.includes(` ${wanted} `));
  if (found.length === 1) return found[0]!;
  const sentence = found.length
    ? 'Several people have this name. Enter the email address.'
    : 'Nobody in this workspace has this name or address.';
  throw new Refusal(404, sentence, { about: 'who' });
}

/** Whoever has the board open learns at once what they may do now, and who else is on it. */
function tellMembers({ streams }: Service, board: string): void {
  for (const type of ['canvas', 'members']) streams.tell(boardPlace(board), { type });
}

export function setVisibility(service: Service, board: BoardRow, visibility: Visibility): void {
  if (board.visibility === visibility) return;
  service.store.run('UPDATE boards SET visibility = ? WHERE id = ?', visibility, board.id);
  // Whoever may still hear what happens here comes back at once, and asks what is new.
  service.streams.end(boardPlace(board.id));
}

/** Null takes the member off the board. */
export function setRole(service: Service, board: BoardRow, account: string, role: string | null): void {
  const { store, streams } = service;
  if (account === board.owner) throw new Refusal(400, 'The owner of a board keeps it.', { about: 'who' });
  if (role === null) {
    store.run('DELETE FROM board_members WHERE board = ? AND account = ?', board.id, account);
    streams.end(boardPlace(board.id), account);
  } else if (isOneOf(role, memberRoles)) {
    const isThere = store.get('SELECT 1 FROM board_members WHERE board = ? AND account = ?', board.id, account);
    store.run('INSERT OR REPLACE INTO board_members VALUES (?, ?, ?)', board.id, account, role);
    if (!isThere) notify(service, { kind: 'board-added', board: board.id, by: board.owner, to: [account] });
  } else throw new Refusal(400, 'There is no such role.');
  tellMembers(service, board.id);
}

/**
 * Ends an account. Its boards and review links go to the owner of the workspace, so that nothing is lost to the team. It
 * must work on a disk that this very member has filled.
 */
export async function removePerson(service: Service, account: string): Promise<void> {
  service.files.withSpareRoom(() => service.store.write(() => endAccount(service, account)));
  for (const place of service.streams.places) service.streams.end(place, account);
  await dropUnfinished(service, account).catch(console.error);
}

function endAccount({ store, now }: Service, account: string): void {
  const { id: owner } = store.get<{ id: string }>("SELECT id FROM accounts WHERE role = 'owner'")!;
  if (owner === account) throw new Refusal(400, 'The owner of the workspace stays.');
  store.run('UPDATE accounts SET left_at = ? WHERE id = ?', now(), account);
  // Before boards change hands. Of the oldest addresses nobody knows who has made them: he may have.
  store.run(
    `DELETE FROM table_calendars WHERE account = @account OR account IS NULL AND board IN
         (SELECT id FROM boards WHERE owner = @account
          UNION SELECT board FROM board_members WHERE account = @account AND role = 'editor')`,
    { account },
  );
  store.run('UPDATE reviews SET account = ? WHERE account = ?', owner, account);
  store.run('UPDATE boards SET owner = ? WHERE owner = ?', owner, account);
  store.run(
    `DELETE FROM board_members
       WHERE account = @account OR account = @owner AND board IN (SELECT id FROM boards WHERE owner = @owner)`,
    { account, owner },
  );
  // The link of one that was never used would let him in again.
  store.run('DELETE FROM invitations WHERE email = (SELECT email FROM accounts WHERE id = ?)', account);
  endSessions(store, account);
}
