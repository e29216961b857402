// What calls add to the board's page: the ways into them, and where the chat is meanwhile.

import { contactButtons } from '../../chat/page/panel/header.ts';
import { call, run } from '../../page/results.ts';
import { notificationOpened } from '../../people/page/news.ts';
import { personActions } from '../../people/page/person-card.ts';
import { callButton } from './call-button.ts';

export function installCalls(): void {
  offerCalls();
  // An invitation to a call that the user has opened; its board shows by then.
  notificationOpened.hear(
    run(async ({ kind, board_id }) => {
      if (kind === 'call') await call(board.openCall(board_id));
    }),
  );
}

/** In the chat, and on the card of each person on a board. */
export function offerCalls(): void {
  contactButtons.add(callButton);
  personActions.add({
    label: 'Call in this board',
    fits: (_, { kind }) => !kind,
    async act({ id: user }, { id }) {
      await call(board.openCall(id));
      await call(board.chat('invite-call', { boardId: id, users: [user] }));
    },
  });
}
