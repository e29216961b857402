// Tools that the engine answers itself: they are about the conversation and the board that it belongs to.

import { demand } from '../../../../model/reading.ts';
import { jobOf } from '../../conversation.ts';
import { paging, schema, type Told, type Tool, text } from './tool.ts';

const authorization = {
  ...text,
  description: 'The exact id of the user’s message that asks for this board.',
};

export const openBoard: Told = {
  description:
    'Opens another board that the user can access in the running app, and keeps this conversation and its task. Only for a board that the user explicitly asked for, never to browse. Resolve one exact id with list_boards first; ask when the name is ambiguous.',
  inputSchema: schema({ boardKey: text, authorizationMessageId: authorization }, [
    'boardKey',
    'authorizationMessageId',
  ]),
};

export const readConversation: Told = {
  description:
    'Pages through this conversation, or reads the full text of one message in stretches. It recovers exact earlier instructions and replies: use it before you ask the user to send something again that a summary left out. It shows what the current context permissions allow.',
  inputSchema: schema({ messageId: text, ...paging(12_000) }),
};

export const useCurrentBoard: Told = {
  description:
    'Moves this conversation and its pending task to the board that is open now, once the user has authorised that board. Inspect it first and give its exact key. Requirements and history stay. It creates no board, and ids of the old board mean nothing on the new one.',
  inputSchema: schema({ boardKey: text, authorizationMessageId: authorization }, [
    'boardKey',
    'authorizationMessageId',
  ]),
};

export const inspectJob: Tool = {
  description:
    'Reads the durable receipt of an earlier call in this conversation. Never repeat a change that timed out before you have looked here.',
  inputSchema: schema({ jobId: text }, ['jobId']),
  use({ run, args }) {
    const job = jobOf(run.session, String(args['jobId']));
    demand(!!job, 'Job not found in this conversation.');
    return job;
  },
};
