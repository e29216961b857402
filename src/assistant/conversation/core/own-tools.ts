// Tools that are about the conversation itself: what was said in it, and which board it is about.

import { demand, type Fields } from '../../../model/reading.ts';
import { type Native, valueIn } from '../../native.ts';
import { Refusal } from '../../refusal.ts';
import type { OwnTool, ToolName } from '../tool-rows.ts';
import { read } from '../transcript.ts';
import type { ActiveRun } from './parts.ts';
import { isRequest } from './tools/tools.ts';

type Own = (run: ActiveRun, args: Fields) => unknown;

export function createOwnTools(native: Native) {
  // Asks afresh each time, because the user can switch boards at any moment. The null stands where
  // `open_board` passes a board's key: here it isn't known yet.
  const openBoardNow = async ({ id }: ActiveRun) => valueIn(await native(id, null, 'inspect', { only: 'name' }));

  // Each `OwnTool` must have its entry here, or this doesn't compile. Other tools may have one,
  // too.
  const own: Readonly<Record<OwnTool, Own> & Partial<Record<ToolName, Own>>> = {
    read_conversation: (run, args) => read(run.session, run, args),

    async use_current_board(run, args) {
      requireAsked(run, args);
      const { boardKey, data } = await openBoardNow(run);
      // The key must be that of the board open at this moment, not of one the model saw earlier.
      demand(args['boardKey'] === boardKey, 'Another board is open now. Inspect it and give its exact key.');
      return settleOn(run, boardKey, data);
    },

    async open_board(run, args) {
      requireAsked(run, args);
      const boardKey = String(args['boardKey'] ?? '');
      // The key of the board open until now goes along with the wish for the other. Afterwards the
      // board is inspected again, and the conversation settles on what is really open, not on the
      // key that was asked for.
      valueIn(await native(run.id, (await openBoardNow(run)).boardKey, 'open-board', { boardKey }));
      const now = await openBoardNow(run);
      return settleOn(run, now.boardKey, now.data);
    },
  };
  return { own, openBoardNow };
}

/**
 * Both board tools call this first, so without a valid message id nothing is inspected, opened or
 * changed.
 */
function requireAsked(run: ActiveRun, args: Fields): void {
  if (!isRequest(run, args['authorizationMessageId']))
    throw new Refusal(
      'Supply authorizationMessageId from the user’s message that asks for this board. Nothing else can authorise it.',
      'BOARD_AUTHORIZATION_REQUIRED',
    );
}

/** From here on the conversation is about that board. */
function settleOn(run: ActiveRun, boardKey: string, data: Fields) {
  const boardName = String(data['boardName'] ?? '');
  // Session and run each hold the key and have to change together. `firstLook` is dropped because
  // it was taken before the conversation settled on this board.
  run.session.boardKey = boardKey;
  Object.assign(run, { boardKey, boardName, boardChangePending: false });
  delete run.firstLook;
  return { boardKey, boardName, instruction: 'Inspect this board afresh. Ids of other boards mean nothing here.' };
}
