// What the assistant's page sees of a conversation while it is worked on.

import { randomUUID } from 'node:crypto';
import type { Message, StoredConversation } from '../conversation.ts';
import type { Publish } from '../requests.ts';
import type { Say } from './models/model.ts';
import type { ActiveRun } from './parts.ts';
import { shown } from './shown.ts';

/** In milliseconds. A conversation goes out whole, so many small steps go together. */
const pause = 40;

export function createShowing(publish: Publish) {
  const waiting = new Map<StoredConversation, NodeJS.Timeout>();

  const showNow = (owner: string, session: StoredConversation): void => {
    clearTimeout(waiting.get(session));
    waiting.delete(session);
    publish(owner, 'session', { session: shown(session) });
  };

  const show = (owner: string, session: StoredConversation): void => {
    if (!waiting.has(session)) waiting.set(session, setTimeout(showNow, pause, owner, session));
  };

  /** Adds a message to the run's conversation. */
  const write = (run: ActiveRun, message: Pick<Message, 'role' | 'text'> & Partial<Message>): Message => {
    const { owner, session, requestId, boardKey } = run;
    const permissions = { email: run.email === true, board: run.board === true };
    const whole = { id: randomUUID(), requestId, time: Date.now(), boardKey, permissions, ...message };
    session.messages.push(whole);
    session.updated = whole.time;
    show(owner, session);
    return whole;
  };

  /** Shows what a model says while it says it. */
  const speaker = (run: ActiveRun): Say => {
    const { owner, session } = run;
    const messages = new Map<string | undefined, Message>();
    return (text, key) => {
      const begun = messages.get(key);
      const before = begun?.text ?? '';
      if (text === before) return;
      const message = begun ?? write(run, { role: 'assistant', text: '' });
      messages.set(key, message);
      // The page has to know the message before more of its text can come.
      if (!begun || waiting.has(session)) showNow(owner, session);
      message.text = text;
      if (text.startsWith(before)) {
        const at = before.length;
        publish(owner, 'delta', { id: session.id, messageId: message.id, at, delta: text.slice(at) });
        return;
      }
      if (text === '') {
        session.messages = session.messages.filter((other) => other !== message);
        messages.delete(key);
      }
      showNow(owner, session);
    };
  };

  return { show, showNow, write, speaker };
}
export type Showing = ReturnType<typeof createShowing>;
