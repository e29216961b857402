// Models that the user pays for himself: OpenAI's answers are streamed, Anthropic's come whole.

import { setTimeout as wait } from 'node:timers/promises';
import { type Fields, fields, isText } from '../../../../model/reading.ts';
import { type Provider, type ProviderKey, providerHeaders, providerOrigins } from '../../../core/provider-keys.ts';
import { anthropicRequest, anthropicResponse } from '../../../messages-form.ts';
import { hasNoThoughts, withoutKey } from '../../../provider-refusals.ts';
import { sse } from '../../sse.ts';
import type { ActiveRun } from '../parts.ts';
import { type Model, responsesRequest } from './model.ts';
import { ModelFailure, readChatResponse, textOf } from './response-stream.ts';

const attempts = 3;
/** In seconds. A provider that wants a longer wait is told to the user. */
const longestWait = 60;

export function ownKeyModel(provider: Provider, { key, model }: ProviderKey, fetchOutside: typeof fetch): Model {
  const post = async (run: ActiveRun, path: string, body: Fields): Promise<Response> => {
    // A redirect makes the request fail instead of being followed, so the headers with the key go
    // to the provider's own origin only.
    const answer = await fetchOutside(new URL(path, providerOrigins[provider]), {
      method: 'POST',
      redirect: 'error',
      headers: { 'Content-Type': 'application/json', ...providerHeaders(provider, key!) },
      body: JSON.stringify(body),
      signal: run.controller.signal,
    });
    if (answer.ok) return answer;
    // An error page that isn't JSON must not hide the refusal itself: it is read as nothing, and
    // the general reason below is used.
    const { error } = fields(await answer.json().catch(() => undefined));
    const { message, code, type } = fields(error);
    const reason = isText(message) && message ? message : 'The AI provider refused the request.';
    // `answer` below decides by `status` and `wait` whether to try again. A `retry-after` of 20
    // gives 20 seconds; a missing one, zero or a date gives undefined.
    throw Object.assign(new Error(withoutKey(reason, key)), {
      status: answer.status,
      code: code ?? type,
      provider: 'ai',
      wait: Number(answer.headers.get('retry-after')) || undefined,
    });
  };

  const answers: Record<Provider, Model['answer']> = {
    async openai(run, request, say) {
      let text = '';
      const body = { model, ...responsesRequest(request), stream: true };
      // If the refusal is about thoughts, the same request goes out once more without asking for
      // them. This doesn't count as one of the three attempts; any other error goes on to the loop
      // in `answer`.
      const { body: stream } = await post(run, '/v1/responses', body).catch((error) => {
        if (!hasNoThoughts(error)) throw error;
        return post(run, '/v1/responses', { ...body, include: [] });
      });
      // `say` wants the whole text so far, so the pieces are added up. `text` belongs to this one
      // attempt, and the next begins empty.
      const items = await readChatResponse(sse(stream!), (delta) => say((text += delta)));
      // Some servers send no pieces, but the whole.
      say(textOf(items));
      return items;
    },
    async anthropic(run, request, say) {
      const answer = await post(run, '/v1/messages', {
        ...anthropicRequest({ model, ...responsesRequest(request) }),
        ...(request.tools.length > 0 && { tool_choice: { type: 'auto', disable_parallel_tool_use: true } }),
      });
      const said = await answer.json();
      // An answer cut off at its limit would be just as long the next time. `ModelFailure` is
      // final, so it isn't asked for again.
      if (fields(said)['stop_reason'] === 'max_tokens') throw new ModelFailure('Chat response did not complete.');
      const { output: items } = anthropicResponse(said);
      say(textOf(items));
      return items;
    },
  };

  return {
    async answer(run, request, say) {
      if (!model) throw new Error('Choose a model for your API key first.');
      for (let attempt = 1; ; attempt++) {
        try {
          return await answers[provider](run, request, say);
        } catch (error) {
          // Nothing was carried out for half an answer, so it may be asked for again.
          const { status, isFinal, wait: asked } = fields(error) as { status?: number; isFinal?: true; wait?: number };
          // No status means that the connection failed. That, 429 and the 5xx errors may pass; a
          // 401 for a wrong key is thrown at once.
          const mayPass = !isFinal && (status === undefined || status === 429 || status >= 500);
          // Without a wish of the provider the waits are one second, then two. If it asks for 20
          // seconds it gets them; if it asks for 90, the error is thrown without waiting.
          const seconds = asked ?? attempt;
          if (!mayPass || attempt === attempts || seconds > longestWait || run.controller.signal.aborted) throw error;
          say('');
          await wait(seconds * 1000, undefined, { signal: run.controller.signal });
        }
      }
    },
  };
}
