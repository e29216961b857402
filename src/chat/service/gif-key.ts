// The key with which the workspace searches for GIFs. Every member's application uses it; its owner sets it.

import { isText } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import { on, type Subject } from '../../service/subject.ts';
import { chatRoutes } from '../routes.ts';
import { participant } from './places.ts';

/**
 * The CHECK lets the table hold one row, with id 1, so there is one key for the whole workspace.
 * Participants who aren't the owner get it too, with canConfigure false, by the same test of the
 * role that setGifKey makes.
 */
export const gifKey: Subject = {
  name: 'gif key',
  tables: ['CREATE TABLE gif_key (id INTEGER PRIMARY KEY CHECK (id = 1), key TEXT NOT NULL)'],
  handlers: ({ store }) => [
    on(chatRoutes.gifKey, participant, ({ account }) => ({
      key: store.get<{ key: string }>('SELECT key FROM gif_key')?.key ?? '',
      canConfigure: account.role === 'owner',
    })),
    on(chatRoutes.setGifKey, participant, async ({ account, body }) => {
      if (account.role !== 'owner') throw new Refusal(403, 'Only the owner of the workspace can do this.');
      const { key } = await body();
      if (!isText(key, 200) || !/^[\w-]*$/.test(key)) throw new Refusal(400, 'This is not a GIPHY key.');
      // Replaces row 1, so a new key takes the place of the old one.
      store.run('INSERT OR REPLACE INTO gif_key VALUES (1, ?)', key);
      return {};
    }),
  ],
};
