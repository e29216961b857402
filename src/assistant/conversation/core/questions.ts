// What the assistant waits for the user to say.

import { randomUUID } from 'node:crypto';
import type { UserAnswer } from '../approvals.ts';
import type { Approval, Publish } from '../requests.ts';
import type { ActiveRun } from './parts.ts';

export type Card = Omit<Approval, 'id' | 'sessionId'>;
type Question = { owner: string; card: Approval; answer(given: UserAnswer): Promise<void> };

export function createQuestions(publish: Publish) {
  const open = new Map<string, Question>();

  return {
    count: () => open.size,
    of: (owner: string): Approval[] =>
      [...open.values()].flatMap((question) => (question.owner === owner ? question.card : [])),

    /** Answers what `reply` makes of the user's answer. If it refuses that, the card stays open. */
    ask: <Reply>(
      { owner, session, controller: { signal } }: ActiveRun,
      card: Card,
      reply: (given: UserAnswer) => Reply | Promise<Reply>,
    ): Promise<Reply> =>
      new Promise((resolve, reject) => {
        // Thrown inside the promise, this rejects it before a card is opened. A listener added
        // after the abort would never be called, and the card would stay.
        signal.throwIfAborted();
        const id = randomUUID();
        // Both ends, an accepted answer and a stop, come through here, so the listener goes with
        // the card and the page hears of it.
        const close = () => {
          open.delete(id);
          signal.removeEventListener('abort', stop);
          publish(owner, 'approvalDone', { id });
        };
        const stop = () => {
          close();
          reject(signal.reason);
        };
        const answer = async (given: UserAnswer) => {
          // If `reply` fails, neither line is completed: the error goes to whoever answered, and
          // the run goes on waiting.
          resolve(await reply(given));
          close();
        };
        signal.addEventListener('abort', stop);
        // Kept before it is published, since the next line reads the card from the map.
        open.set(id, { owner, answer, card: { id, sessionId: session.id, ...card } });
        publish(owner, 'approval', open.get(id)!.card);
      }),

    async answer(owner: string, id: unknown, given: UserAnswer): Promise<void> {
      const question = open.get(String(id));
      // An unknown id gives `undefined`, which is no owner, so a closed card and another user's
      // fail alike.
      if (question?.owner !== owner) throw new Error('The assistant no longer waits for this answer.');
      await question.answer(given);
    },
  };
}
export type Questions = ReturnType<typeof createQuestions>;
