// One request of the user, to its end: the model looks, proposes, and in live mode sees at once what came of it. What it gets
// wrong it may correct; what was done is never done twice; and however it ends, the conversation says so.

import { sentence } from '../../../bridge/bridge.ts';
import { Explained } from '../../../bridge/explained.ts';
import { demand, type Fields, fields } from '../../../model/reading.ts';
import { repeatable, sendable } from '../../conversation/core/model-input.ts';
import { sha256 } from '../../core/fingerprint.ts';
import { describeFailure } from '../../failure.ts';
import type { Plan } from '../../plan/plan.ts';
import { alreadyExecuted, importExecuted, repairs, sourceDecisionDetail } from '../instructions.ts';
import type { Ask, Reply } from '../requests.ts';
import { askModel, type UsedModel } from './provider.ts';
import { answerReads } from './reads.ts';
import { replyOf } from './reply.ts';
import { type Begun, callsIn, inspect, outputOf, type Parts, type Run, requireGoing, stopped } from './run.ts';
import { setUp } from './set-up.ts';
import { resultText } from './store.ts';

/**
 * Reads, corrections and carried-out plans all use up passes from this one budget.
 */
const mostPasses = 24;
/** In characters, as JSON. */
const longestInput = 450_000;
/**
 * Counted over the whole request: a success in between does not start the count again.
 */
const mostFailures = 4;

/**
 * The owner is fetched through a function so that this happens inside answerRequest, where a
 * failure is explained to the user like any other.
 */
export type Asking = { id: string; asked: Ask; model: UsedModel; signal: AbortSignal; getOwner(): Promise<string> };

export async function answerRequest(parts: Parts, { getOwner, ...asking }: Asking): Promise<Reply> {
  const { asked } = asking;
  const isLive = asked.live && !asked.preview;
  // Created outside the `try`, because the `catch` needs whatever was filled in by then. The steps
  // that work completes must end up in this `results`, from which the failure report takes them.
  const begun: Begun = { ...asking, owner: '', isLive, context: {}, results: [] };
  try {
    await inspect(parts, begun);
    begun.owner = await getOwner();
    // The `await` matters: a bare `return` of the promise would let its rejection pass by the
    // `catch` below.
    return await work(parts, await setUp(parts, begun));
  } catch (error) {
    // Once the signal is aborted, the error at hand is usually just a consequence, so the stop is
    // reported in its place.
    throw await explained(parts, begun, begun.signal.aborted ? stopped() : error);
  }
}

/**
 * Asks the model once per pass. Reads are answered, a faulty answer is corrected and a live plan
 * is carried out, and each of these leads to another pass. Anything else is the final reply, which
 * is stored and returned.
 */
async function work(parts: Parts, run: Run): Promise<Reply> {
  const { permissions, activity, warnings, results, failures, isLive, asked, owner } = run;
  for (let pass = 0; pass < mostPasses; pass++) {
    requireGoing(run);
    demand(
      JSON.stringify(run.input).length <= longestInput,
      'This project exceeds one request. Narrow the date range or split the import into batches.',
    );
    if (permissions.email && pass > 0)
      parts.progress({
        stage: results.length ? 'Checking completed imports' : 'Reviewing retrieved emails and preparing imports',
      });
    const output = repeatable(await askModel(run.model, requestOf(run, pass), run.signal, parts.fetch), run);
    if (await answerReads(parts, run, output)) continue;

    // Stands outside the `try` below, so this is not offered for correction: an answer about mail
    // that was never searched ends the request. A warning from Gmail, if there is one, explains
    // why better than the general text.
    if (permissions.email && !activity.some(({ kind }) => kind === 'search')) {
      const failed = warnings.find(({ provider }) => provider === 'gmail');
      throw new Error(failed?.message ?? 'The Assistant did not search Gmail. Please retry.');
    }
    let reply: Reply;
    try {
      reply = replyOf(parts, run, output);
    } catch (error) {
      letCorrect(run, output, error);
      continue;
    }
    // In live mode a plan with actions is not returned but carried out, so that the model can see
    // the result and go on. A plan without actions falls through and ends the request.
    if (isLive && reply.plan?.actions.length) {
      await carryOut(parts, run, output, reply.plan);
      continue;
    }
    if (isLive) {
      Object.assign(reply, { runId: run.id, executionResults: results, executionFailures: failures });
      if (results.length && !reply.text) reply.text = `Completed ${results.length} native step(s).`;
    }
    await parts.store.add(owner, asked.conversationId, asked.prompt, reply, permissions, reply.proposalId);
    return reply;
  }
  // describeFailure recognises this by the words "step limit", so they have to stay in the
  // message.
  throw new Error('This request reached its step limit. Try a narrower request.');
}

function requestOf({ request, input, permissions, mustPropose }: Run, pass: number): Fields {
  // The first pass with mail must search. Later passes are forced to propose imports while
  // `mustPropose` is set. Otherwise `tool` is falsy, no `tool_choice` is sent and the model
  // chooses freely.
  const tool = pass === 0 && permissions.email ? 'search_email' : pass && mustPropose && 'propose_project_imports';
  return { ...request, input: sendable(input), ...(tool && { tool_choice: { type: 'function', name: tool } }) };
}

/** Tells the model what was wrong with its answer, as often as that may help. */
function letCorrect(run: Run, output: readonly Fields[], error: unknown): void {
  const { wantsFiles, wantsWidget, isLive, inventory, input } = run;
  const calls = callsIn(output);
  const isTransfer = wantsFiles || calls.some(({ name }) => name === 'propose_dropbox_uploads');
  // Two corrections for transfers, four for other live requests, one for other previews. With a
  // budget of 4, the fifth faulty answer throws its own error. A call without an id cannot be
  // answered, so that gives up at once.
  const budget = isTransfer ? 2 : isLive ? 4 : 1;
  if (run.repairs >= budget || calls.some((call) => !call.call_id)) throw error;
  run.repairs++;
  const { availableUploads, sourceDecisions = { currentSources: inventory.decisions() } } = fields(error);
  const feedback = {
    error: sentence(error),
    ...(availableUploads ? { availableUploads } : {}),
    ...(wantsFiles && { sourceDecisions, instructionDetail: sourceDecisionDetail }),
    instruction: repairs[wantsWidget ? 'widget' : wantsFiles ? 'files' : 'proposal'],
  };
  // The model's own output goes in first, since an answer has to follow the call it belongs to.
  // Each call gets the same feedback; without calls it is sent as a user message instead.
  input.push(...output, ...calls.map((call) => outputOf(call, feedback)));
  if (!calls.length) input.push({ role: 'user', content: JSON.stringify(feedback) });
  run.mustPropose = wantsFiles;
}

async function carryOut(parts: Parts, run: Run, output: readonly Fields[], plan: Plan): Promise<void> {
  const { id, asked, owner, permissions, results, failures, done, input, request } = run;
  requireGoing(run);
  const [call] = callsIn(output);
  // Covers the actions alone, so the same plan with a new summary or call id is still recognised
  // as done.
  const digest = sha256(JSON.stringify(plan.actions));
  const before = done.get(digest);
  const answer = before
    ? { ok: true, value: { ...before, alreadyExecuted: true, instruction: alreadyExecuted } }
    : await execute();

  async function execute(): Promise<object> {
    parts.progress({ stage: 'Applying native actions', message: plan.summary });
    const answer = await parts.native(id, asked.boardKey, 'execute', { callId: call!.call_id, plan });
    if (!answer.ok) {
      // A refusal is passed to the model rather than thrown. The plan is not entered in `done`, so
      // the same one may be tried again.
      failures.push({ error: answer.error || 'Native execution failed' });
      return answer;
    }
    done.set(digest, answer.value);
    results.push(answer.value);
    const said = { runId: id, text: 'Completed native work so far.', executionResults: results };
    // Stored after each step, not just at the end, so the conversation already knows of this work
    // if the request breaks off later.
    await parts.store.add(owner, asked.conversationId, asked.prompt, said, permissions);
    return answer;
  }

  input.push(...output, outputOf(call!, answer));
  if (failures.length >= mostFailures)
    throw new Error(`Several native attempts could not complete. ${failures.at(-1)!.error}`);
  // The plan may have changed the board, so it is inspected again before the model's next pass.
  await inspect(parts, run);
  run.mustPropose = false;
  // Added to the request itself, which requestOf copies in each pass, so the instruction holds for
  // the rest of the run.
  if (fields(answer)['ok'] && plan.actions.some(({ kind }) => kind === 'import-media'))
    request.instructions += ` ${importExecuted}`;
}

/** What the user is told of a failure. The conversation has it as well, with all that was done before. */
async function explained({ store }: Parts, begun: Begun, error: unknown): Promise<Explained> {
  const { id, asked, owner, permissions, results, model } = begun;
  const failure = describeFailure(error, { provider: nameOf(model) });
  const completed = results.map(resultText);
  if (completed.length) {
    failure.completed = completed;
    failure.message += ` ${completed.length} native step(s) completed before this interruption; those changes are preserved.`;
  }
  const { title, message, next } = failure;
  // Without permissions the request broke off before it was set up, so nothing is written to the
  // conversation.
  if (permissions) {
    const before = completed.length ? `Completed before this request stopped: ${completed.join('\n')}\n` : '';
    const text = `${before}I could not finish this request. ${message} ${next}`;
    // An error while storing is dropped on purpose: it must not take the place of the failure that
    // the user is to be told about.
    await store.add(owner, asked.conversationId, asked.prompt, { runId: id, text }, permissions).catch(() => {});
  }
  return new Explained(`${title}. ${message} ${next}`, { failure });
}

export const nameOf = ({ provider }: Pick<UsedModel, 'provider'>): string =>
  provider === 'anthropic' ? 'Claude' : 'ChatGPT';
