// What pages ask about the people of a team board, through `board.chat(action, data)`: the data beside `boardId`, and
// the answer.

import type { Member, Presence, Report } from './presence.ts';

export type ChatRequest = { boardId: string; [field: string]: unknown };

export type ChatActions = {
  /** From then on the window hears `onChatEvent`. */
  subscribe: [data: object, answer: undefined];
  unsubscribe: [data: object, answer: undefined];
  members: [data: object, answer: { members: Member[]; me: string }];
  presence: [data: Report, answer: { people: Presence[] }];
};

/** What happens on a board, as the online service tells it. */
export type ChatEvent = { boardId: string; type: string; [field: string]: unknown };
