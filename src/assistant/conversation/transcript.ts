// What a request may see of the conversation, and how a model reads in it.

import { type Fields, isText } from '../../model/reading.ts';
import type { Conversation, Message, Run } from './conversation.ts';

/** Whether the user allows this request all that was allowed when the message was written. */
export const permitted = ({ permissions }: Message, run: Pick<Run, 'email' | 'board'>): boolean =>
  (!permissions?.email || run.email === true) && (!permissions?.board || run.board === true);

/** What the user and the assistant said, as far as the request may see it. */
export const historyOf = ({ messages }: Conversation, run: Run): Message[] =>
  messages.filter((message) => isSaid(message) && permitted(message, run));
const isSaid = ({ role, text }: Message) => (role === 'user' || role === 'assistant') && text !== '';

const longestText = 12_000;

/** The answer to `read_conversation`: a page of the history, or a stretch of one message. */
export function read(conversation: Conversation, run: Run, args: Fields) {
  const history = historyOf(conversation, run);
  const offset = whole(args['offset'], 0, Infinity, 0);
  const after = (limit: number, total: number) => (offset + limit < total ? offset + limit : null);
  const { messageId } = args;
  if (messageId) {
    const message = history.find(({ id }) => id === messageId);
    if (!message) throw new Error('That message is unavailable with the current conversation permissions.');
    const { id, role, boardKey, text } = message;
    const limit = whole(args['limit'], 1, longestText, longestText);
    const stretch = text.slice(offset, offset + limit);
    return { id, role, boardKey, text: stretch, characters: text.length, nextOffset: after(limit, text.length) };
  }
  const limit = whole(args['limit'], 1, 50, 30);
  const messages = history.slice(offset, offset + limit).map(({ id, role, boardKey, text }) => {
    return { id, role, boardKey, characters: text.length, preview: text.slice(0, 200) };
  });
  return { messages, total: history.length, nextOffset: after(limit, history.length) };
}

/** A model may write numbers as texts. */
function whole(value: unknown, least: number, most: number, standard: number): number {
  const number = typeof value === 'number' || isText(value) ? Math.floor(Number(value)) : Number.NaN;
  return Number.isNaN(number) ? standard : Math.min(Math.max(number, least), most);
}
