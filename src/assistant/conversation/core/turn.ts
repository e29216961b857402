// Works on a request until the model has nothing more to call. What a later start needs stands in the conversation
// before the next step begins, so the application can end at any moment.

import { type Fields, fields } from '../../../model/reading.ts';
import { jsonBytes } from '../../../tables/validation/sizes.ts';
import { boundToolResults } from '../../core/bounded-input.ts';
import { snapshot } from '../../core/model-context.ts';
import { progress } from '../copy.ts';
import { fallbackCheckpoint, narrowTools } from '../guards.ts';
import { replyMarks, replyStyle } from '../reply-style.ts';
import { boardSnapshotLine, refresh } from '../task-record.ts';
import type { createCalls } from './calls.ts';
import { instructions } from './instructions.ts';
import {
  inputOf,
  isSaid,
  newerHalf,
  openCalls,
  plainInput,
  repeatable,
  sendable,
  withoutThoughts,
  wordsAlone,
} from './model-input.ts';
import type { Model, ModelRequest, Say } from './models/model.ts';
import type { ActiveRun, Tools } from './parts.ts';
import { noteTold } from './seen.ts';

/** Answers of the model to one request. */
const longestRun = 100;

type Means = {
  tools: Tools;
  use: ReturnType<typeof createCalls>['use'];
  /** For each answer anew. */
  speaker: (run: ActiveRun) => Say;
  /** What the user reads meanwhile. */
  tell: (run: ActiveRun, progress: string) => void;
};

export async function converse(run: ActiveRun, model: Model, means: Means): Promise<void> {
  const { tools, use, tell } = means;
  const { session, controller } = run;
  if (run.basic) {
    const items = await ask(run, model, () => plainRequest(run), means);
    inputOf(session).push(...items);
    if (isSaid(withoutThoughts(items).at(-1))) return;
    throw silent();
  }
  let shownBoard: string | undefined;
  for (let answers = 0; answers < longestRun; answers++) {
    controller.signal.throwIfAborted();
    if (run.board && shownBoard !== run.boardKey) {
      const board = await tools.inspect(run, { only: 'tables' });
      shownBoard = run.boardKey;
      const seen = snapshot(board);
      noteTold(run, seen);
      inputOf(session).push({ role: 'developer', content: `${boardSnapshotLine}\n${seen}` });
    }
    const request = (): ModelRequest => {
      session.input = [...boundToolResults(refresh(inputOf(session), session, run), session)];
      const offered = run.narrow ? tools.definitions.filter(({ name }) => narrowTools.has(name)) : tools.definitions;
      return { instructions, input: session.input, tools: offered };
    };
    const items = await ask(run, model, request, means);
    inputOf(session).push(...items);
    // Those that came by themselves, through the Codex tool.
    await run.calls;
    const calls = openCalls(inputOf(session));
    for (const call of calls) await use(run, call);
    if (run.narrow && run.nativeFailure) {
      widen(run);
      tell(run, progress.fallback);
    } else if (calls.length === 0 && isSaid(withoutThoughts(inputOf(session)).at(-1))) return;
    else if (calls.length === 0) throw silent();
  }
  throw Object.assign(new Error(`The model was asked ${longestRun} times.`), { kind: 'limit' });
}

const silent = () => Object.assign(new Error('The model said nothing.'), { kind: 'no-reply' });

const plainRequest = (run: ActiveRun): ModelRequest => ({
  instructions: `${replyStyle}\n${replyMarks}`,
  input: plainInput(run),
  tools: [],
});

async function ask(run: ActiveRun, model: Model, request: () => ModelRequest, { speaker, tell }: Means) {
  const { session } = run;
  const say = speaker(run);
  /** What it has refused, and what has come since. */
  let whole: readonly Fields[] | undefined;
  for (;;) {
    const { input: sent, ...rest } = request();
    const { length } = inputOf(session);
    try {
      return repeatable(await model.answer(run, { ...rest, input: sendable(sent) }, say), session);
    } catch (error) {
      const input = inputOf(session);
      whole = whole ? [...whole, ...input.slice(length)] : input;
      const less = run.basic ? undefined : mended(input, fields(error));
      // It is refused for another reason, so nothing of the conversation has to go.
      session.input = less ?? [...whole];
      if (!less) throw error;
      if (less.length < withoutThoughts(input).length) tell(run, progress.compact);
      say('');
    }
  }
}

/** What the model may take of an input that it has refused: less each time, and nothing at the end. */
function mended(input: readonly Fields[], { status, code, message }: Fields): Fields[] | undefined {
  if (status !== 400 && status !== 413) return undefined;
  const isLong = /context.{0,9}(length|window|limit)|too (long|large|many tokens)/i.test(`${code} ${message}`);
  // What another model or key has thought is refused for good, and so may be anything that was called long ago.
  const ways = isLong ? [newerHalf] : [withoutThoughts, wordsAlone];
  return ways.map((way) => way(input)).find((less) => less.length > 0 && jsonBytes(less) < jsonBytes(input));
}

/** The small model has reached its end: the main one goes on from what is known. */
function widen(run: ActiveRun): void {
  inputOf(run.session).push({ role: 'developer', content: JSON.stringify(fallbackCheckpoint(run.session, run)) });
  run.narrow = false;
  delete run.nativeFailure;
}
