// Who is signed in on this profile: the stored token, the user whose it is, and the accounts that were here before.

import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '../../core/json-file.ts';
import type { Secrets } from '../../platform/host.ts';
import { type AccountLibrary, accountLibrary, type User } from './account-library.ts';
import { type Api, type ApiSetting, createApi, readToken, tokenFile } from './api.ts';

export type Session = {
  readonly api: Api;
  readonly accounts: AccountLibrary;
  token(): Promise<string | undefined>;
  /** The user of the last sign-in that the service has confirmed. */
  user(): User | undefined;
  /** The id of the signed-in account, also when the service can't be asked. */
  accountId(): Promise<string | undefined>;
  /** Other accounts with the same address that were here before. */
  earlierAccounts(id: string): Promise<string[]>;
  keep(token: string): Promise<void>;
  confirm(user: User, token: string): Promise<void>;
  /** The account stays among the saved ones. */
  signOut(): Promise<void>;
  /** Another service has become the one to ask, which has a sign-in of its own or none. */
  moved(): void;
  /** Hears of every sign-in, sign-out and switch. Answers how to stop. */
  onChange(listener: () => void): () => void;
};

export function accountSession(setting: ApiSetting & { secrets: Secrets }): Session {
  const { profile, secrets } = setting;
  const accounts = accountLibrary(join(profile, 'accounts.enc'), secrets);
  const file = tokenFile(profile);
  const listeners = new Set<() => void>();
  const changed = () => {
    for (const listener of listeners) listener();
  };
  let user: User | undefined;
  const token = () => readToken(setting);

  return {
    api: createApi(setting),
    accounts,
    token,
    user: () => user,
    async accountId() {
      const stored = await token();
      return stored && (await accounts.owner(stored).catch(() => undefined));
    },
    async earlierAccounts(id) {
      const all = await accounts.list().catch(() => []);
      const email = all.find((each) => each.id === id)?.email;
      return all.filter((each) => email && each.email === email && each.id !== id).map((each) => each.id);
    },
    async keep(next) {
      await replaceFile(file, await secrets.encrypt(next), 0o600);
    },
    async confirm(next, stored) {
      user = next;
      await accounts.save(next, stored);
      changed();
    },
    async signOut() {
      user = undefined;
      await rm(file, { force: true });
      changed();
    },
    moved() {
      user = undefined;
      changed();
    },
    onChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
