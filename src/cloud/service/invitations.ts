// Invitations to the workspace. Nothing is mailed: the owner passes on a link, and only with it can an account be made
// for the invited address. For a member's address the link is the way to a new password.

import { createHmac } from 'node:crypto';
import { isOneOf } from '../../model/reading.ts';
import { isSecret } from '../../service/cipher.ts';
import { Refusal } from '../../service/refusal.ts';
import type { Service } from '../../service/subject.ts';
import { createAccount, readEmail, readName } from './accounts.ts';
import { type BoardRow, memberRoles, type Role } from './board-access.ts';
import { setRole } from './members.ts';
import { hashPassword, type Sender } from './passwords.ts';
import { endSessions } from './sessions.ts';

export type Invitation = { email: string; invited_at: number; ends_at?: number | null };

export const invitations = ({ store }: Service): Invitation[] =>
  store.all<Invitation>('SELECT * FROM invitations WHERE ends_at IS NULL ORDER BY invited_at DESC, email');

export function invite({ store, now }: Service, email: unknown): void {
  store.run(
    `INSERT INTO invitations (email, invited_at) VALUES (?, ?)
       ON CONFLICT DO UPDATE SET invited_at = excluded.invited_at, ends_at = NULL WHERE ends_at IS NOT NULL`,
    ...[readEmail(email), now()],
  );
}

/** For an owner who has forgotten the password: a link to a new one, good for an hour. */
export function ownersLink(service: Pick<Service, 'store' | 'now' | 'key' | 'origin'>): string {
  const { store, now } = service;
  const { email } = store.get<{ email: string }>("SELECT email FROM accounts WHERE role = 'owner'") ?? {};
  if (!email) throw new Error('Nobody owns this workspace yet. The first one to sign up does.');
  const invitation = { email, invited_at: now(), ends_at: now() + hour };
  store.run('INSERT OR REPLACE INTO invitations VALUES (?, ?, ?)', email, invitation.invited_at, invitation.ends_at);
  return invitationLink(service, invitation);
}

const hour = 60 * 60 * 1000;

/** The same for a board that the newcomer is to find there. */
export function inviteTo(service: Service, board: string, email: unknown, role: string): void {
  if (!isOneOf(role, memberRoles)) throw new Refusal(400, 'There is no such role.');
  service.store.write(() => {
    invite(service, email);
    service.store.run('INSERT OR REPLACE INTO board_invitations VALUES (?, ?, ?)', board, readEmail(email), role);
  });
}

/** Who is to join a board. */
export const invitedTo = ({ store }: Service, board: string): (Invitation & { role: Role })[] =>
  store.all(
    'SELECT i.*, role FROM board_invitations JOIN invitations i USING (email) WHERE board = ? ORDER BY i.email',
    board,
  );

export function withdraw({ store }: Service, email: string): void {
  store.run('DELETE FROM board_invitations WHERE email = ?', email);
  store.run('DELETE FROM invitations WHERE email = ?', email);
}

/** The secret of an invitation follows from the service's key, so that the owner can see the link again. */
const invitationCode = ({ key }: Pick<Service, 'key'>, { email, invited_at }: Invitation): string =>
  createHmac('sha256', key).update(`invitation ${invited_at} ${email.toLowerCase()}`).digest('base64url').slice(0, 22);

export const invitationLink = (service: Pick<Service, 'key' | 'origin'>, invitation: Invitation): string =>
  `${service.origin}/auth/signin?invited=${invitationCode(service, invitation)}`;

/** The invitation of a link; people also paste the whole link. */
export function invitationOf(service: Service, pasted = ''): Invitation | undefined {
  const [, code = ''] = /(?:invited=)?([\w-]{22})$/.exec(pasted.trim()) ?? [];
  const open = service.store.all<Invitation>(
    'SELECT * FROM invitations WHERE ends_at IS NULL OR ends_at > ?',
    service.now(),
  );
  return open.find((each) => isSecret(code, invitationCode(service, each)));
}

export const hasOwner = ({ store }: Service): boolean => store.get('SELECT 1 FROM accounts') !== undefined;

type SignUp = { name?: string; email?: string; password?: string; workspace?: string; invited?: string };

/** Makes an account, or gives a member a new password. Answers the account's id. */
export async function signUp(service: Service, fields: SignUp, sender: Sender): Promise<string> {
  const { store } = service;
  const name = readName(fields.name);
  const email = readEmail(fields.email);
  if (hasOwner(service)) checkInvitation(service, fields.invited, email);
  const password = await hashPassword(fields.password ?? '', sender);
  // Meanwhile somebody else may have been the first, or the invitation may have been used.
  return store.write(() => {
    if (!hasOwner(service))
      return createAccount(service, { name, email, password, workspace: readName(fields.workspace || name) });
    checkInvitation(service, fields.invited, email);
    const boards = store.all<BoardRow & { role: Role }>(
      `SELECT boards.*, role FROM board_invitations JOIN boards ON id = board WHERE email = ? AND deleted_at IS NULL`,
      email,
    );
    withdraw(service, email);
    const { id } = store.get<{ id: string }>('SELECT id FROM accounts WHERE email = ?', email) ?? {};
    if (id) {
      store.run('UPDATE accounts SET name = ?, password = ?, left_at = NULL WHERE id = ?', name, password, id);
      endSessions(store, id);
    }
    const account = id ?? createAccount(service, { name, email, password });
    for (const { role, ...board } of boards) setRole(service, board, account, role);
    return account;
  });
}

function checkInvitation(service: Service, invited: string | undefined, email: string): void {
  const invitation = invitationOf(service, invited);
  if (!invitation)
    throw new Refusal(403, 'This invitation link isn’t valid. Ask the owner of your workspace for a new one.', {
      about: 'invited',
    });
  if (invitation.email.toLowerCase() !== email.toLowerCase())
    throw new Refusal(403, 'This address isn’t invited yet. Check it, or ask the owner of your workspace.', {
      about: 'email',
    });
}
