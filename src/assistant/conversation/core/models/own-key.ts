// Models that the user pays for himself: OpenAI's answers are streamed, Anthropic's come whole.

import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { type Fields, fields, isList, isText, readJson } from '../../../../model/reading.ts';
import { type Provider, type ProviderKey, providerHeaders, providerOrigins } from '../../../core/provider-keys.ts';
import { hasNoThoughts, withoutKey } from '../../../provider-refusals.ts';
import type { ActiveRun } from '../parts.ts';
import { type Model, type ModelRequest, responsesRequest } from './model.ts';
import { ModelFailure, readChatResponse, sse, textOf } from './response-stream.ts';

const attempts = 3;
/** In seconds. A provider that wants a longer wait is told to the user. */
const longestWait = 60;

export function ownKeyModel(provider: Provider, { key, model }: ProviderKey, fetchOutside: typeof fetch): Model {
  const post = async (run: ActiveRun, path: string, body: Fields): Promise<Response> => {
    const answer = await fetchOutside(new URL(path, providerOrigins[provider]), {
      method: 'POST',
      redirect: 'error',
      headers: { 'Content-Type': 'application/json', ...providerHeaders(provider, key!) },
      body: JSON.stringify(body),
      signal: run.controller.signal,
    });
    if (answer.ok) return answer;
    const { error } = fields(await answer.json().catch(() => undefined));
    const { message, code, type } = fields(error);
    const reason = isText(message) && message ? message : 'The AI provider refused the request.';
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
      const { body: stream } = await post(run, '/v1/responses', body).catch((error) => {
        if (!hasNoThoughts(error)) throw error;
        return post(run, '/v1/responses', { ...body, include: [] });
      });
      const items = await readChatResponse(sse(stream!), (delta) => say((text += delta)));
      // Some servers send no pieces, but the whole.
      say(textOf(items));
      return items;
    },
    async anthropic(run, request, say) {
      const answer = await post(run, '/v1/messages', { model, ...messagesRequest(request) });
      const { content, stop_reason: reason } = fields(await answer.json());
      if (reason === 'max_tokens') throw new ModelFailure('Chat response did not complete.');
      const items = itemsOf(content);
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
          const mayPass = !isFinal && (status === undefined || status === 429 || status >= 500);
          const seconds = asked ?? attempt;
          if (!mayPass || attempt === attempts || seconds > longestWait || run.controller.signal.aborted) throw error;
          say('');
          await wait(seconds * 1000, undefined, { signal: run.controller.signal });
        }
      }
    },
  };
}

/** Anthropic's form of a request. What is said and called by turns becomes one message for each side. */
function messagesRequest({ instructions, input, tools }: ModelRequest): Fields {
  const messages: { role: 'user' | 'assistant'; content: Fields[] }[] = [];
  const add = (role: 'user' | 'assistant', ...content: Fields[]) => {
    const last = messages.at(-1);
    if (last?.role === role) last.content.push(...content);
    else messages.push({ role, content });
  };
  const outputs = new Map(
    input.flatMap((item) => (item['output'] ? [[item['call_id'], item['output']] as const] : [])),
  );
  for (const item of input) {
    const { type, role, content, call_id: id, name, arguments: args } = item;
    if (type === 'function_call') {
      // What a call has answered has to follow at once.
      const output = outputs.get(id);
      add('assistant', { type: 'tool_use', id, name, input: fields(readJson(args)) });
      add('user', { type: 'tool_result', tool_use_id: id, content: isText(output) ? output : blocksOf(output) });
    } else if (role === 'assistant') add('assistant', ...blocksOf(content));
    else if (role) add('user', ...blocksOf(content));
  }
  return {
    max_tokens: 16_000,
    system: instructions,
    messages: messages.filter(({ content }) => content.length > 0),
    ...(tools.length > 0 && {
      tools: tools.map(({ name, description, inputSchema }) => ({ name, description, input_schema: inputSchema })),
      tool_choice: { type: 'auto', disable_parallel_tool_use: true },
    }),
  };
}

function blocksOf(content: unknown): Fields[] {
  const parts = isText(content) ? [{ text: content }] : isList(content) ? content.map(fields) : [];
  return parts.flatMap(({ text, refusal, image_url: image }): Fields[] => {
    const [, media, data] = /^data:([^;,]+);base64,(.*)$/s.exec(String(image ?? '')) ?? [];
    if (data) return [{ type: 'image', source: { type: 'base64', media_type: media, data } }];
    const said = String(text ?? refusal ?? '');
    return said.trim() ? [{ type: 'text', text: said }] : [];
  });
}

/** The answer in the form that the conversation is kept in. */
const itemsOf = (content: unknown): Fields[] =>
  (isList(content) ? content.map(fields) : []).flatMap(({ type, text, id, name, input }): Fields[] => {
    if (type === 'text') return [{ type: 'message', role: 'assistant', content: [{ type: 'output_text', text }] }];
    if (type !== 'tool_use') return [];
    return [{ type: 'function_call', call_id: id ?? randomUUID(), name, arguments: JSON.stringify(input ?? {}) }];
  });
