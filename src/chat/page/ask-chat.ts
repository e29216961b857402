// A page's way to the people of its team board.

import { call } from '../../page/results.ts';
import type { ChatActions } from '../requests.ts';

export const askChat = <Action extends keyof ChatActions>(
  action: Action,
  boardId: string,
  data: ChatActions[Action][0],
): Promise<ChatActions[Action][1]> => call(board.chat(action, { ...data, boardId })) as Promise<ChatActions[Action][1]>;
