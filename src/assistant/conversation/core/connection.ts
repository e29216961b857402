// What the assistant is connected to at the moment.

import { randomUUID } from 'node:crypto';
import { sentence } from '../../../bridge/bridge.ts';
import { type ProviderKey, providers } from '../../core/provider-keys.ts';
import { type Inspected, valueIn } from '../../native.ts';
import type { Connection } from '../requests.ts';
import type { RuntimeOptions } from './parts.ts';

export function createConnection({ native, managed, accounts, getConfig }: RuntimeOptions) {
  const board = async () => valueIn(await native(randomUUID(), null, 'inspect', { only: 'name' }));

  return {
    boardKey: async () => (await board()).boardKey,

    /** One that doesn't answer leaves the others as they are. */
    async look(): Promise<Omit<Connection, 'preferences'> & { board?: Inspected }> {
      const [scene, allowance, gmail, dropbox] = await Promise.allSettled([
        ...([board(), managed.status()] as const),
        // The service knows them by itself, and asks nobody.
        ...([accounts['email-status'](), accounts['dropbox-status']()] as const),
      ]);
      return {
        gmail: gmail.status === 'fulfilled' ? gmail.value : { linked: false },
        dropbox: dropbox.status === 'fulfilled' ? dropbox.value : { linked: false },
        ...(scene.status === 'fulfilled'
          ? { scene: { project: String(scene.value.data['boardName'] ?? '') }, board: scene.value }
          : { sceneError: sentence(scene.reason) }),
        ...(allowance.status === 'fulfilled'
          ? { allowance: allowance.value }
          : { allowanceError: sentence(allowance.reason) }),
      };
    },

    /** Which keys of his own the user has stored; never the keys. */
    keys: async () =>
      Object.fromEntries(
        await Promise.all(
          providers.map(async (provider) => {
            // A damaged file must not keep the page from its conversations.
            const { key, model = '' } = await getConfig(provider).catch((): ProviderKey => ({}));
            return [provider, { connected: !!key, model }] as const;
          }),
        ),
      ),
  };
}
