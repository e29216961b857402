// Asks a model where the workspace's owner has said, in the form of the Responses interface. Neither an answer nor a
// failure holds the owner's key.

import { type Fields, fields, isList, isText, readJson } from '../../model/reading.ts';
import { withoutKey } from '../provider-refusals.ts';
import type { ModelAnswer } from '../routes.ts';

export type Provider = {
  /** Without "/responses". */
  address: string;
  /** Empty where none is asked for. */
  key: string;
};

export type Trouble =
  /** Nobody answers at the address. */
  | 'address'
  /** Somebody does, but no model. */
  | 'interface'
  | 'key'
  | 'credit'
  | 'model'
  | 'busy'
  /** The request can't be answered, as the message says. */
  | 'request';

export class ModelFailure extends Error {
  readonly trouble: Trouble;
  /** In milliseconds; what the provider asks to wait, if it does. */
  readonly pause: number | undefined;

  constructor(trouble: Trouble, message: string, { pause, ...options }: ErrorOptions & { pause?: number } = {}) {
    super(message, options);
    this.trouble = trouble;
    this.pause = pause;
  }
}

/** In bytes. */
const longestAnswer = 32 * 1024 * 1024;

/** `patience` is in milliseconds. */
export async function askModel({ address, key }: Provider, request: Fields, patience: number): Promise<ModelAnswer> {
  let answer: Response;
  let text: string;
  try {
    answer = await fetch(`${address}/responses`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...(key && { Authorization: `Bearer ${key}` }) },
      body: JSON.stringify(request),
      // The key is for this address alone.
      redirect: 'manual',
      signal: AbortSignal.timeout(patience),
    });
    text = await readText(answer);
  } catch (cause) {
    if ((cause as Error).name === 'TimeoutError') throw new ModelFailure('busy', 'The model took too long.', { cause });
    throw new ModelFailure('address', 'Nobody answered.', { cause });
  }
  const body = fields(readJson(text));
  const isAnswer = answer.ok && isList(body['output']);
  if (isAnswer && body['status'] !== 'failed') return body as ModelAnswer;
  const { message, code } = fields(body['error']);
  const said = `${isText(message) ? message : ''} ${isText(code) ? code : ''}`.trim();
  const pause = Number(answer.headers.get('retry-after')) * 1000;
  // It may also fail while it answers.
  const status = isAnswer ? (/server|rate/.test(String(code)) ? 503 : 400) : answer.status;
  throw new ModelFailure(troubleIn(status, said), withoutKey(said, key), pause > 0 ? { pause } : {});
}

async function readText({ body }: Response): Promise<string> {
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of body ?? []) {
    size += part.length;
    if (size > longestAnswer) throw new Error('The answer is too long.');
    parts.push(part);
  }
  return Buffer.concat(parts).toString();
}

function troubleIn(status: number, said: string): Trouble {
  if (status === 401) return 'key';
  if (status === 402 || /insufficient_quota|billing|credit/i.test(said)) return 'credit';
  if (status === 408 || status === 429 || status >= 500) return 'busy';
  if (status < 400 || !said) return 'interface';
  if (/model_not_found|invalid model|model.*(not found|not exist|access)/is.test(said)) return 'model';
  if (status === 403) return 'key';
  return status === 404 || status === 405 ? 'interface' : 'request';
}
