// Every account that has signed in on this computer, with its token: one encrypted list.

import { readFile, rename, rm } from 'node:fs/promises';
import { isDeepStrictEqual } from 'node:util';
import { replaceFile } from '../../core/json-file.ts';
import type { Secrets } from '../../platform/host.ts';

export type SavedAccount = { id: string; name: string; email: string };
type Entry = SavedAccount & { token: string };
/** As the service tells of the signed-in user. */
export type User = { id: string; name?: string; display_name?: string; email?: string };

export type AccountLibrary = ReturnType<typeof accountLibrary>;

export function accountLibrary(file: string, secrets: Secrets) {
  async function read(): Promise<Entry[]> {
    try {
      return JSON.parse(await secrets.decrypt(await readFile(file)));
    } catch (cause) {
      if ((cause as NodeJS.ErrnoException).code === 'ENOENT') return [];
      throw new Error('Saved accounts could not be opened.', { cause });
    }
  }

  async function write(entries: Entry[]): Promise<void> {
    if (!(await secrets.available())) throw new Error('Secure account storage unavailable.');
    await replaceFile(file, await secrets.encrypt(JSON.stringify(entries)), 0o600);
  }

  return {
    list: async (): Promise<SavedAccount[]> => (await read()).map(({ id, name, email }) => ({ id, name, email })),
    token: async (id: string): Promise<string | undefined> => (await read()).find((entry) => entry.id === id)?.token,
    /** The account whose token this is. */
    owner: async (token: string): Promise<string | undefined> =>
      (await read()).find((entry) => entry.token === token)?.id,
    /** The account is then the last one. */
    async save(user: User, token: string): Promise<void> {
      const { id, email = '' } = user;
      const known = await read().catch(async () => {
        // What is only locked away can be read again.
        if (!(await secrets.available())) throw new Error('Secure account storage unavailable.');
        // Encrypted on another computer or damaged: it must not keep anybody from signing in again.
        await rm(`${file}.unreadable`, { force: true });
        await rename(file, `${file}.unreadable`);
        return [];
      });
      const entry = { id, name: user.display_name || user.name || email, email, token };
      // Nearly always it is there already, and a disk can be slow.
      if (isDeepStrictEqual(known.at(-1), entry)) return;
      await write([...known.filter((each) => each.id !== id), entry]);
    },
    remove: async (id: string): Promise<void> => write((await read()).filter((entry) => entry.id !== id)),
  };
}
