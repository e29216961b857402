// Answers of the model for members. The model goes on when the member's connection is lost, and whoever asks again by
// the same id gets that answer: it is paid for once.

import { setTimeout as wait } from 'node:timers/promises';
import { member } from '../../cloud/service/guards.ts';
import type { Account } from '../../cloud/service/sessions.ts';
import { type Fields, fields, isList, isObject, isOneOf, isText, isWithin } from '../../model/reading.ts';
import { Refusal } from '../../service/refusal.ts';
import { type Handler, on, type Service } from '../../service/subject.ts';
import { hasNoThoughts } from '../provider-refusals.ts';
import { assistantRoutes, type CallKind, type ModelAnswer } from '../routes.ts';
import { budgetOf, ownerName, pay, requireAccess, requireAllowance } from './allowance.ts';
import { type ModelSettings, modelFor, modelSettings, providerOf, seal, unseal } from './model.ts';
import { passedOn } from './passed-on.ts';
import { askModel, ModelFailure, type Provider, type Trouble } from './provider.ts';
import { createRoom } from './room.ts';

export const responseTables = [
  // Sealed, since an answer may repeat what only its reader should know. After a day the id alone is left.
  `CREATE TABLE assistant_answers (
     account TEXT NOT NULL, call TEXT NOT NULL, at INTEGER NOT NULL, answer BLOB, PRIMARY KEY (account, call)
   );
   CREATE INDEX assistant_answers_kept ON assistant_answers (at) WHERE answer IS NOT NULL`,
];

/** Requests carry pictures. In bytes. */
const longestRequest = 64 * 1024 * 1024;
const day = 24 * 60 * 60 * 1000;
/** The application gives up after 120 seconds, and asks again at a 409. */
const longestWait = 110_000;
/** It does so three times. */
const patience = 290_000;
const mostAtOnce = 6;
const kinds: readonly CallKind[] = ['basic', 'narrow', 'main'];

/** `due` is what it costs in any case. */
type Call = { account: string; budget: string; due: number; answer: Promise<ModelAnswer> };
const running = new WeakMap<Service, Map<string, Call>>();

export const isAnswering = (service: Service): boolean => !!running.get(service)?.size;

export function responseHandlers(service: Service): Handler[] {
  const { store, now } = service;
  const calls = new Map<string, Call>();
  const enter = createRoom();
  running.set(service, calls);

  function kept(account: Account, callId: string): ModelAnswer | undefined {
    const known = store.get<{ answer: Buffer | null }>(
      'SELECT answer FROM assistant_answers WHERE account = ? AND call = ?',
      ...[account.id, callId],
    );
    if (known && !known.answer) throw new Refusal(410, 'This answer is no longer kept. Ask again.');
    return known && JSON.parse(unseal(service, known.answer!));
  }

  async function answer(account: Account, callId: string, kind: CallKind, request: Fields): Promise<ModelAnswer> {
    const settings = modelSettings(service)!;
    const provider = providerOf(service, settings);
    const answer = await askPatiently(provider, { ...request, model: modelFor(settings, kind) }).catch((error) => {
      // Its provider counts what it has written until then, though nobody hears how much.
      if (isLate(error)) pay(service, account, costOf({ usage: usageOfLate(request) }, settings.kinds[kind]));
      throw error;
    });
    store.write(() => {
      store.run('UPDATE assistant_answers SET answer = NULL WHERE answer IS NOT NULL AND at < ?', now() - day);
      const sealed = seal(service, JSON.stringify(answer));
      store.run('INSERT INTO assistant_answers VALUES (?, ?, ?, ?)', account.id, callId, now(), sealed);
      pay(service, account, costOf(answer, settings.kinds[kind]));
    });
    return answer;
  }

  function start(account: Account, callId: string, kind: CallKind, request: Fields): Call {
    const budget = budgetOf(service, account);
    const usage = { input_tokens: leastTokens(request) };
    const due = costOf({ usage }, modelSettings(service)!.kinds[kind]);
    const others = [...calls.values()];
    const underWay = others.filter((call) => call.budget === budget).reduce((sum, call) => sum + call.due, 0);
    requireAllowance(service, account, kind, due + underWay);
    // What can't be written down would be paid for again at each try, and counted for nobody.
    service.files.demandRoom(0);
    if (others.filter((call) => call.account === account.id).length >= mostAtOnce)
      throw new Refusal(429, 'That was a lot at once. Try again in a moment.');
    const name = `${account.id} ${callId}`;
    const call = { account: account.id, budget, due, answer: answer(account, callId, kind, request) };
    calls.set(name, call);
    // Whoever waits for it hears of a failure.
    call.answer.catch(() => {}).finally(() => calls.delete(name));
    return call;
  }

  return [
    on(assistantRoutes.respond, member, async ({ account, body, message }) => {
      requireAccess(service, account);
      const leave = await enter(account.id, message);
      let call: Call | undefined;
      const late = new AbortController();
      try {
        const { callId, kind, response } = await body(longestRequest, true);
        if (!isText(callId, 200) || !callId || !isOneOf(kind, kinds) || !isObject(response))
          throw new Refusal(400, 'The online service could not read this request.');
        const known = kept(account, callId);
        if (known) return { response: known };
        call = calls.get(`${account.id} ${callId}`) ?? start(account, callId, kind, passedOn(response, kind));
        const answer = await Promise.race([call.answer, wait(longestWait, undefined, { signal: late.signal })]);
        if (!answer) throw new Refusal(409, 'The model is still at work on this answer.');
        return { response: answer };
      } catch (error) {
        throw error instanceof ModelFailure ? refusalFor(error, account, ownerName(store)) : error;
      } finally {
        late.abort();
        // The model may go on for longer than anybody waits.
        Promise.resolve(call?.answer).then(leave, leave);
      }
    }),
  ];
}

/** A model that is busy for a moment is asked again. */
async function askPatiently(
  provider: Provider,
  request: Fields,
  end = Date.now() + patience,
  [pause, ...later]: readonly number[] = [1000, 4000],
): Promise<ModelAnswer> {
  try {
    return await askModel(provider, request, end - Date.now());
  } catch (error) {
    const { include, ...rest } = request;
    if (include && hasNoThoughts(error)) return askPatiently(provider, rest, end, [pause ?? 0, ...later]);
    if (!(error instanceof ModelFailure) || error.trouble !== 'busy' || !pause) throw error;
    const wanted = error.pause ?? pause;
    if (wanted > 30_000 || Date.now() + wanted > end) throw error;
    await wait(wanted);
    return askPatiently(provider, request, end, later);
  }
}

/** In characters. Few texts have more for each token, and a picture counts as a short one. */
const [ofToken, ofPicture] = [5, 2000];

/** What a model reads of a request at the very least. */
const leastTokens = (value: unknown): number => Math.floor(charactersIn(value) / ofToken);

function charactersIn(value: unknown): number {
  if (isText(value)) return value.length;
  const { image_url: picture, encrypted_content: _, ...rest } = fields(value);
  const entries = isList(value) ? value : Object.values(rest);
  return entries.reduce<number>((sum, entry) => sum + charactersIn(entry), picture ? ofPicture : 0);
}

const isLate = (error: unknown): boolean =>
  error instanceof ModelFailure && fields(error.cause)['name'] === 'TimeoutError';

const tokensASecond = 50;
const usageOfLate = (request: Fields): Fields => ({
  input_tokens: leastTokens(request),
  output_tokens: Math.min(Number(request['max_output_tokens'] ?? Infinity), (tokensASecond * patience) / 1000),
});

/** In millionths of a dollar. */
function costOf({ usage }: Fields, { read, written }: ModelSettings['kinds'][CallKind]): number {
  const { input_tokens, output_tokens } = fields(usage);
  const count = (tokens: unknown) => (isWithin(tokens, 0, 1e9) ? tokens : 0);
  return count(input_tokens) * read + count(output_tokens) * written;
}

/** These aren't the member's to mend. */
const broken: { readonly [Each in Trouble]?: string } = {
  address: 'The model doesn’t answer.',
  interface: 'There is no model at the address that is set up.',
  key: 'The model’s key was refused.',
  credit: 'The account of the model has no credit.',
  model: 'The model that is set up isn’t there.',
};

function refusalFor(failure: ModelFailure, { role }: Account, owner: string): Refusal {
  const { trouble, message: said, cause } = failure;
  if (trouble === 'busy') return new Refusal(503, 'The model is busy. Try again in a moment.', { cause });
  if (trouble === 'request') return new Refusal(400, `The model refused this request: ${said}`);
  const who = role === 'owner' ? 'Look at it in Home, under Assistant.' : `${owner} can look at it in Home.`;
  return new Refusal(502, `${broken[trouble]} ${who}`, { cause });
}
