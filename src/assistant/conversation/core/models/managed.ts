// The models of the online service: it holds the keys, counts what is used, and answers each request whole.

import { setTimeout as wait } from 'node:timers/promises';
import type { Api } from '../../../../cloud/core/api.ts';
import { ask } from '../../../../cloud/core/ask.ts';
import { type Fields, fields } from '../../../../model/reading.ts';
import { assistantRoutes } from '../../../routes.ts';
import { sse } from '../../sse.ts';
import type { ActiveRun, Managed } from '../parts.ts';
import { type Model, responsesRequest } from './model.ts';
import { readChatResponse, textOf } from './response-stream.ts';

/** By which the service knows the tiers. */
const kindOf = ({ basic, narrow }: ActiveRun) => (basic ? 'basic' : narrow ? 'narrow' : 'main');

/**
 * 36 letters, digits, underscores or hyphens, the length of a UUID in its usual form. With any
 * other key the request goes out without a `boardId`.
 */
const isBoardOfService = (key: string) => /^[\w-]{36}$/.test(key);

export function managedClient(api: Api): Managed {
  return {
    narrowEnabled: process.env['QUILLFEN_ASSISTANT_NARROW_REVIEW'] === '1',
    status: () => ask(api, assistantRoutes.status, {}),
    allowance: (body) => ask(api, assistantRoutes.allow, { body }),

    async response(run, response) {
      const { signal } = run.controller;
      // Built once, before the loop, so the counter rises once for a call and each attempt carries
      // the same `callId`. For the third call of run `r1` that is `r1-3`. Moving this into the
      // loop would make each attempt a new call.
      const body = {
        callId: `${run.id}-${++run.modelCallSequence}`,
        turnId: run.id,
        conversationId: run.session.id,
        kind: kindOf(run),
        ...(run.board && isBoardOfService(run.boardKey) && { boardId: run.boardKey }),
        response,
      } as const;
      // The service knows the call by its id: however often it is asked, the model answers once.
      for (let attempt = 1; ; attempt++) {
        try {
          const answer = await ask(api, assistantRoutes.respond, { body }, { signal });
          const { status } = fields(answer.response);
          // An answer that came but is not completed is final: `isFinal` keeps the catch below
          // from asking again. An answer without any status passes as completed.
          if (status !== undefined && status !== 'completed') throw unfinished();
          // The whole answer is wrapped as a single event of a stream, so that `readChatResponse`
          // can read it like one that came in pieces.
          const event = JSON.stringify({ type: 'response.completed', response: answer.response });
          return new Response(`data: ${event}\n\n`, { headers: { 'Content-Type': 'text/event-stream' } });
        } catch (error) {
          const { status, isFinal } = fields(error);
          // Only errors without a status, such as a lost connection, and 409 are tried again. The
          // waits are one second, then two, and the third failure is thrown. A stop by the user
          // ends the waiting, too.
          const mayPass = !isFinal && (status === undefined || status === 409);
          if (!mayPass || attempt === 3 || signal.aborted) throw error;
          await wait(attempt * 1000, undefined, { signal });
        }
      }
    },
  };
}

const unfinished = () =>
  Object.assign(new Error('The Assistant response did not finish. Completed work is preserved.'), { isFinal: true });

export const managedModel = (managed: Managed): Model => ({
  async answer(run, request, say) {
    const { body } = await managed.response(run, responsesRequest(request));
    // There are no pieces to show, so the listener does nothing and the text is shown in one go
    // below.
    const items: Fields[] = await readChatResponse(sse(body!), () => {});
    say(textOf(items));
    return items;
  },
});
