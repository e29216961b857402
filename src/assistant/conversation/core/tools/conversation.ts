// Tools that are about the conversation itself: what was said in it, and which board it is about.

import { demand, type Fields } from '../../../../model/reading.ts';
import { type Inspected, type Native, valueIn } from '../../../native.ts';
import { Refusal } from '../../../refusal.ts';
import { jobOf } from '../../conversation.ts';
import { read } from '../../transcript.ts';
import type { ActiveRun } from '../parts.ts';
import { isRequest, paging, schema, type Tool, text } from './tool.ts';

const authorization = {
  ...text,
  description: 'The exact id of the user’s message that asks for this board.',
};
/**
 * Shared by the two tools that move the conversation to a board: both need the board's key and the
 * message that asks for it.
 */
const ofBoard = schema({ boardKey: text, authorizationMessageId: authorization }, [
  'boardKey',
  'authorizationMessageId',
]);

/** Whichever that is. */
export const openBoardNow = async (native: Native, { id }: ActiveRun) =>
  valueIn(await native(id, null, 'inspect', { only: 'name' }));

/**
 * The id must belong to a message of the user in this session that has some text. One that a
 * widget has asked counts only while it is the current request. The refusal carries a code, so
 * that callers can tell it from other errors.
 */
function requireAsked(run: ActiveRun, args: Fields): void {
  if (!isRequest(run, args['authorizationMessageId']))
    throw new Refusal(
      'Supply authorizationMessageId from the user’s message that asks for this board. Nothing else can authorise it.',
      'BOARD_AUTHORIZATION_REQUIRED',
    );
}

/** From here on the conversation is about that board. */
function settle(run: ActiveRun, { boardKey, data }: Inspected) {
  // A board without a name gets an empty one here, so that run and answer hold a text in any case.
  const boardName = String(data['boardName'] ?? '');
  // The key is set on the session as well as on the run: the session outlives this request, and
  // the next one has to start from the same board.
  run.session.boardKey = boardKey;
  Object.assign(run, { boardKey, boardName, boardChangePending: false });
  // Whatever the run held as its first look is dropped with the change, so that it isn't taken for
  // the board settled on now.
  delete run.firstLook;
  return { boardKey, boardName, instruction: 'Inspect this board afresh. Ids of other boards mean nothing here.' };
}

export const openBoard: Tool = {
  description:
    'Opens another board that the user can access in the running app, and keeps this conversation and its task. Only for a board that the user explicitly asked for, never to browse. Resolve one exact id with list_boards first; ask when the name is ambiguous.',
  inputSchema: ofBoard,
  // Authorisation comes before any native call, so a refused request leaves the open board and the
  // session as they were.
  async use({ run, args, at: { native } }) {
    requireAsked(run, args);
    const boardKey = String(args['boardKey'] ?? '');
    // The native call names the board that is open now, and the wanted one stands in its
    // arguments. valueIn comes around it so that the result is looked at before the conversation
    // settles.
    valueIn(await native(run.id, (await openBoardNow(native, run)).boardKey, 'open-board', { boardKey }));
    // Inspects again instead of taking over the requested key: the session records the board that
    // is really open afterwards.
    return settle(run, await openBoardNow(native, run));
  },
};

/**
 * The limit may go up to 12,000 instead of the usual 100, since it can measure a stretch of one
 * message's text.
 */
export const readConversation: Tool = {
  description:
    'Pages through this conversation, or reads the full text of one message in stretches. It recovers exact earlier instructions and replies: use it before you ask the user to send something again that a summary left out. It shows what the current context permissions allow.',
  inputSchema: schema({ messageId: text, ...paging(12_000) }),
  use: ({ run, args }) => read(run.session, run, args),
};

export const useCurrentBoard: Tool = {
  description:
    'Moves this conversation and its pending task to the board that is open now, once the user has authorised that board. Inspect it first and give its exact key. Requirements and history stay. It creates no board, and ids of the old board mean nothing on the new one.',
  inputSchema: ofBoard,
  // Opens nothing, unlike openBoard. The key that the model gives must equal that of the board
  // inspected here, so if the user has switched meanwhile, the conversation stays where it was.
  async use({ run, args, at: { native } }) {
    requireAsked(run, args);
    const board = await openBoardNow(native, run);
    demand(args['boardKey'] === board.boardKey, 'Another board is open now. Inspect it and give its exact key.');
    // Settles on the inspection that was just compared. A second one could already show another
    // board.
    return settle(run, board);
  },
};

export const inspectJob: Tool = {
  description:
    'Reads the durable receipt of an earlier call in this conversation. Never repeat a change that timed out before you have looked here.',
  inputSchema: schema({ jobId: text }, ['jobId']),
  // Jobs are looked up in this session only, so an id from another conversation counts as not
  // found.
  use({ run, args }) {
    const job = jobOf(run.session, String(args['jobId']));
    demand(!!job, 'Job not found in this conversation.');
    return job;
  },
};
