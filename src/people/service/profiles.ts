// What people tell of themselves to those who share a board with them.

import { profileOf } from '../../cloud/service/accounts.ts';
import { mayOpen } from '../../cloud/service/board-access.ts';
import { viewer } from '../../cloud/service/guards.ts';
import { Refusal } from '../../service/refusal.ts';
import { on, type Subject } from '../../service/subject.ts';
import { peopleRoutes } from '../routes.ts';

export const profiles: Subject = {
  name: 'profiles',
  tables: [],
  handlers: ({ store }) => [
    on(peopleRoutes.profile, viewer, ({ account, board, query: { user = account.id } }) => {
      // Without `user` in the query the caller's own account is meant. Anyone else is answered for
      // only while they may open this same board, so knowing an id isn't enough to read a profile.
      if (!mayOpen(store, board.id, user)) throw new Refusal(404, 'This person is no longer on the board.');
      return { profile: profileOf(store, user) };
    }),
  ],
};
