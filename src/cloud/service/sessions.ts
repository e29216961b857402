// Signed-in devices. A token is known to its device alone; the service keeps only its hash. A session ends 90 days
// after it was last used.

import { createHash, randomBytes } from 'node:crypto';
import { isDiskFull } from '../../service/refusal.ts';
import type { Store } from '../../service/store.ts';
import type { Service } from '../../service/subject.ts';

export type Account = { id: string; name: string; email: string; role: 'owner' | 'member'; isTest: boolean };

const day = 24 * 60 * 60 * 1000;
const lifetime = 90 * day;
/** How exactly the last use is known. Writing it down at every request would make each of them slow. */
const step = day / 24;

export const hash = (token: string): string => createHash('sha256').update(token).digest('base64url');

type Keeping = Pick<Service, 'store' | 'now'>;

/**
 * Where a session counts. A browser hands what it has for http://127.0.0.1 to every program at that address, so a sign-in
 * made there only shows pages. One over HTTPS also gives rights on them, and the application's own does everything.
 */
const reaches = { routes: 0, rights: 1, pages: 2 } as const;
export type Reach = keyof typeof reaches;

type Opened = { token?: string; lasts?: number; reach?: Reach };

/** Answers the token of a new session. */
export function openSession(
  { store, now }: Keeping,
  account: string,
  { token = randomBytes(32).toString('base64url'), lasts = lifetime, reach = 'routes' }: Opened = {},
): string {
  store.run(
    'INSERT INTO sessions (hash, account, used, ends, for_pages) VALUES (?, ?, 0, ?, ?)',
    ...[hash(token), account, now() + lasts, reaches[reach]],
  );
  return token;
}

export function closeSession({ store }: Keeping, token: string): void {
  store.run('DELETE FROM sessions WHERE hash = ?', hash(token));
}

/** On every device, also where a sign-in has only been confirmed so far. */
export function endSessions(store: Store, account: string): void {
  store.run('DELETE FROM sessions WHERE account = ?', account);
  store.run('DELETE FROM pairings WHERE account = ?', account);
}

type Row = Omit<Account, 'isTest'> & { is_test: number; used: number; ends: number };

/** Undefined for a token that isn't good there, or not any more. */
export function accountOf({ store, now }: Keeping, token: string, at: Reach): Account | undefined {
  const key = hash(token);
  const row = store.get<Row>(
    `SELECT id, name, email, role, is_test, used, ends FROM sessions JOIN accounts ON id = account
     WHERE hash = ? AND left_at IS NULL AND for_pages <= ?`,
    ...[key, reaches[at]],
  );
  if (!row || row.ends < now()) return undefined;
  const { is_test, used, ends, ...account } = row;
  if (now() - used > step) noteUse({ store, now }, key, !used, is_test ? ends : now() + lifetime);
  return { ...account, isTest: is_test === 1 };
}

function noteUse({ store, now }: Keeping, key: string, isFirst: boolean, ends: number): void {
  try {
    store.write(() => {
      // The application has its token, so nobody asks for it again.
      if (isFirst) store.run('DELETE FROM pairings WHERE session = ?', key);
      store.run('UPDATE sessions SET used = ?, ends = ? WHERE hash = ?', now(), ends, key);
    });
  } catch (error) {
    // Looking at boards must go on without any room for this.
    if (!isDiskFull(error)) throw error;
  }
}
