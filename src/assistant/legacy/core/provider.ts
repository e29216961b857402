// One question to the user's own model, and its whole answer, in the Responses form.

import type { CloudFetch } from '../../../cloud/core/cloud-fetch.ts';
import { steadily } from '../../../cloud/core/steadily.ts';
import { type Fields, fields, isList } from '../../../model/reading.ts';
import { type Provider, providerHeaders, providerOrigins } from '../../core/provider-keys.ts';
import { anthropicRequest, anthropicResponse } from '../../messages-form.ts';

export type UsedModel = { readonly provider: Provider; readonly key: string; readonly model: string };

/**
 * Callers write and read the Responses form whatever the provider. For any provider but openai the
 * request is translated on the way out and the answer on the way back.
 */
export async function askModel(
  { provider, key }: UsedModel,
  request: Fields,
  signal: AbortSignal,
  fetchOutside: typeof fetch,
): Promise<readonly Fields[]> {
  const isResponses = provider === 'openai';
  // Nothing is stored there, so a model gets back what it thought only from here.
  const body = isResponses ? { ...request, include: ['reasoning.encrypted_content'] } : anthropicRequest(request);
  // With redirect set to error, fetch rejects instead of following, so the headers built from the
  // key go to no other address.
  const answer = await steadily(
    fetchOutside as CloudFetch,
    new URL(isResponses ? '/v1/responses' : '/v1/messages', providerOrigins[provider]).href,
    {
      ...{ method: 'POST', redirect: 'error', credentials: 'omit' },
      headers: { 'Content-Type': 'application/json', ...providerHeaders(provider, key) },
      body: JSON.stringify(body),
      signal,
    },
  );
  // A refusal whose body is no JSON still keeps its status: the failed parse becomes undefined
  // instead of replacing the error.
  if (!answer.ok) throw refusalOf(answer.status, await answer.json().catch(() => undefined));
  const said = await answer.json();
  const { output } = fields(isResponses ? said : anthropicResponse(said));
  // An answer without a list of output gives an empty list, not an error.
  return isList(output) ? output.map(fields) : [];
}

/**
 * The status decides first, then the wording. A 404 of type not_found_error without a code gives
 * the model sentence; a 500 saying "Overloaded" gives "The AI request could not complete (500).
 * Overloaded".
 */
function refusalOf(status: number, body: unknown): Error {
  const { code, type, message = '' } = fields(fields(body)['error']);
  const isModel =
    /model_not_found|invalid_model|not_found_error/.test(String(code ?? type)) ||
    /model.*(?:not found|does not exist|access)/is.test(String(message));
  const sentence =
    status === 401
      ? 'Your AI key was not accepted. Reconnect in Settings.'
      : status === 429
        ? 'Your AI account is at its usage limit. Try again later.'
        : isModel
          ? 'The selected model is unavailable (model_not_found).'
          : `The AI request could not complete (${status}). ${String(message).slice(0, 900)}`;
  return Object.assign(new Error(sentence), { status, provider: 'ai' });
}
