// Answers what the core asks of the board for the assistant. Each change is carried out once, however often it is asked
// for, and only on the board that it was meant for.

import { sentence } from '../../../bridge/bridge.ts';
import { requireEdit, sceneAccess } from '../../../canvas/page/board/access.ts';
import { busy } from '../../../canvas/page/board/busy.ts';
import { boardChanged, standing } from '../../../canvas/page/board/edits.ts';
import { undoNow } from '../../../canvas/page/board/history.ts';
import { boardLeaves, scene, sceneName } from '../../../canvas/page/board/scene.ts';
import { past } from '../../../canvas/page/board/steps.ts';
import { autosave, cancelAutosave } from '../../../canvas/page/commands/autosave.ts';
import { belongings } from '../../../canvas/page/commands/save.ts';
import { changes, type Shared } from '../../../model/changes.ts';
import { groupBounds } from '../../../model/layout.ts';
import { fields } from '../../../model/reading.ts';
import { Recent } from '../../../model/recent.ts';
import { type Collection, collections, type Rect } from '../../../model/scene.ts';
import { withSceneIndex } from '../../../model/scene-index.ts';
import { painted } from '../../../page/frames.ts';
import { uid } from '../../../page/ids.ts';
import { call } from '../../../page/results.ts';
import { canonicalText } from '../../../tables/changes/canonical-text.ts';
import { assistantTables } from '../../../tables/page/panel.ts';
import type { Created, Executed, Known, NativeAnswer, NativeRequest } from '../../native.ts';
import { actionRow, isTransfer } from '../../plan/actions.ts';
import type { PlanIdentity } from '../../plan/identity.ts';
import type { Plan } from '../../plan/plan.ts';
import { carryOut, knownSteps } from './carry-out.ts';
import { boardKey, changeCount, countChanges, lookAtBoard, readObjects } from './context.ts';
import { asking, handsOff } from './hands.ts';
import { forgetLooks, learnAll, remember } from './knowledge.ts';

/** A request of the user: the board as it last saw it, what came of its calls, and since when it is worked on. */
type RunRecord = { identity: PlanIdentity; results: Map<string, NativeAnswer>; since: number };
const runs = new Recent<RunRecord>({ entries: 8 });
/** In milliseconds. */
const shortWait = 3000;

/**
 * What the last request has changed, one kind for each step, and can be taken back as a whole. Whatever else happens on
 * the board ends that.
 */
let guard: { id: string; run: RunRecord; kinds: ('board' | 'table')[]; tables: unknown; step: unknown } | undefined;

const instruction =
  'Inspect current objects, correct the target or operation, and continue independent work. Do not repeat a completed action.';

export function installAssistantNative(): void {
  countChanges();
  const forget = (): void => {
    if (guard?.kinds.includes('board')) guard = undefined;
  };
  boardChanged.hear(forget);
  boardLeaves.hear(() => (guard = undefined));
  boardLeaves.hear(() => void forgetLooks());
  belongings.add(keepAcrossFirstSave);
}

/** A board that moves to the cloud is still the same, by another key: what the assistant does on it goes on. */
function keepAcrossFirstSave(): () => Promise<void> {
  const [key, before, last] = [boardKey(), standing(), guard];
  const putBack = forgetLooks();
  return async () => {
    former = { key, now: boardKey() };
    putBack();
    learnAll(before, standing());
    guard = last && { ...last, tables: (await assistantTables())?.signature() };
  };
}

/** The key that this board had before it moved. */
let former: { key: string; now: string } | undefined;
const formerKey = () => (former?.now === boardKey() ? { formerKey: former.key } : {});

export async function answerAssistant(request: NativeRequest): Promise<NativeAnswer> {
  try {
    return await answer(request);
  } catch (error) {
    const { status, code } = fields(error) as { status?: number; code?: string };
    return {
      ok: false,
      error: sentence(error),
      ...(status && { status }),
      ...(code && { code }),
      recoverable: true,
      instruction,
    };
  }
}

async function answer(request: NativeRequest): Promise<NativeAnswer> {
  const { runId, boardKey: wanted, operation } = request;
  if (wanted !== null && wanted !== boardKey() && wanted !== formerKey().formerKey)
    throw new Error('You switched boards. Return to the original board before continuing.');
  if (operation === 'capture') return { ok: true, value: await capture() };
  if (operation === 'objects') return { ok: true, value: readObjects(request.args) };
  if (operation === 'inspect') {
    // Whoever only asks which board is open has no plans.
    if (wanted === null && request.args.only === 'name')
      return {
        ok: true,
        value: { boardKey: boardKey(), ...formerKey(), revision: changeCount, data: { boardName: sceneName } },
      };
    // The core asks again, as long as the request isn't stopped.
    if (request.args.whenFree) await handsOff(shortWait);
    const { identity, data, state, seen } = await lookAtBoard(request.args);
    const { toldTo } = request.args;
    const look = toldTo && remember(toldTo, seen);
    recordOf(runId, identity).identity = identity;
    const { revision } = identity;
    const value = { boardKey: identity.boardKey, ...formerKey(), revision, state, data, ...(look && { look }) };
    return { ok: true, value };
  }
  if (wanted === null) throw new Error('Bind editing to a specific board first.');
  if (operation === 'open-board') return open(request.args.boardKey);
  if (operation === 'undo') return takeBack(request.args.guard);
  if (operation !== 'execute') throw new Error('Unsupported native request.');
  const { callId, plan, known } = request.args;
  const record = runs.get(runId) ?? recordOf(runId, (await lookAtBoard({ only: 'name' })).identity);
  return record.results.get(callId) ?? execute(record, callId, plan, known);
}

function recordOf(runId: string, identity: PlanIdentity): RunRecord {
  const known = runs.get(runId);
  if (known) return known;
  const record = { identity, results: new Map<string, NativeAnswer>(), since: performance.now() };
  runs.set(runId, record);
  return record;
}

async function execute(record: RunRecord, callId: string, plan: Plan, known?: Known): Promise<NativeAnswer> {
  const unknown = 'This action is already running or its result is uncertain. Inspect the board before continuing.';
  // Before anything waits. It stays if this fails: nobody may carry the plan out a second time.
  record.results.set(callId, { ok: false, error: unknown, recoverable: true, instruction });
  const key = boardKey();
  const tables = (await assistantTables())?.signature();
  const before = { board: standing(), frames: groupFrames(), step: past.at(-1), tables };
  const earlier = guard?.run === record && guard.step === before.step && isSame(guard.tables, tables) && guard;
  const work = carryOut(plan, record.identity, known, record.since);
  // Files take their time, in which the user opens dialogs of his own.
  const result = await (plan.actions.some(isTransfer) ? work : asking(work));
  const [after, step, changed] = [standing(), past.at(-1), changesSince(before.board, before.frames)];
  if (boardKey() !== key && formerKey().formerKey !== key)
    throw new Error('The board changed during execution. Earlier completed actions are preserved.');

  const now = await assistantTables();
  const tablesNow = now?.signature();
  const kind = plan.actions.every((action) => actionRow(action.kind).family === 'table') ? 'table' : 'board';
  const isChanged = kind === 'board' ? step !== before.step : !isSame(tables, tablesNow);
  if (step && step !== before.step) knownSteps.add(step);
  const value: Executed = {
    executed: true,
    result: result ?? 'Native operation completed.',
    changes: changed,
    revision: changeCount,
    ...(now && { table: now.summary() }),
  };
  const isLast = standing() === after;
  if (isChanged && isLast && plan.actions.length > 0 && !plan.actions.some((action) => actionRow(action.kind).lasts)) {
    const { id, kinds } = earlier || { id: uid(), kinds: [] };
    guard = { id, run: record, kinds: [...kinds, kind], tables: tablesNow, step };
    value.undoGuard = guard.id;
  } else if (isChanged) value.undoGuard = '';
  // Before anything takes time: what the user does from here on, the assistant hasn't seen.
  const { identity, seen } = await lookAtBoard({ only: 'name' });
  record.identity = identity;
  // It is told which table is open now.
  if (known && kind === 'table') remember(known.conversation, seen);
  // What the conversation calls done has to be there after a crash as well. A team's board writes down what it sends.
  if (isChanged && !sceneAccess) {
    cancelAutosave();
    await autosave().catch(() => {});
  }
  const answer: NativeAnswer = { ok: true, value };
  record.results.set(callId, answer);
  return answer;
}

async function takeBack(id: string): Promise<NativeAnswer> {
  const tables = await assistantTables();
  const isUntouched = guard?.id === id && isSame(guard.tables, tables?.signature()) && !busy();
  const { kinds } = (isUntouched && past.at(-1) === guard!.step && guard) || {};
  if (!kinds)
    throw new Error(
      'The board or table changed since this Assistant action. Use the normal Undo history to choose the change.',
    );
  guard = undefined;
  if (kinds.includes('board')) requireEdit();
  for (const kind of kinds.reverse()) await (kind === 'table' ? tables!.undo() : undoNow());
  return { ok: true, value: { undone: true } };
}

/** Tables are never changed in place, but may be read again as they were. */
const isSame = (before: unknown, now: unknown): boolean =>
  before === now || canonicalText(before) === canonicalText(now);

/** In milliseconds. */
const [look, longest] = [50, 5000];

async function open(id: string): Promise<NativeAnswer> {
  if (!(await call(board.openLinkedBoard(id)))) throw new Error('This board could not be opened.');
  for (let waited = 0; boardKey() !== id; waited += look) {
    if (waited >= longest) throw new Error('The board is still opening. Inspect its identity before continuing.');
    await new Promise((resolve) => setTimeout(resolve, look));
  }
  return { ok: true, value: undefined };
}

/** How many are looking. */
let looks = 0;

/** The picture shows the board, not the conversation about it, in which the user may be writing: it only turns clear. */
async function capture(): Promise<unknown> {
  const show = (): void => document.getElementById('ai-panel')?.style.setProperty('opacity', looks ? '0' : '');
  looks++;
  show();
  try {
    for (let frames = 0; frames < 2; frames++) await painted();
    return await call(board.ai('workbench-capture'));
  } finally {
    looks--;
    show();
  }
}

const groupFrames = (): ReadonlyMap<string, Rect> =>
  withSceneIndex(scene, () => new Map(scene.groups.map((group) => [group.id, { ...groupBounds(scene, group) }])));

function changesSince(before: Shared, frames: ReadonlyMap<string, Rect>): Executed['changes'] {
  const all = changes(before, standing());
  const now = groupFrames();
  const list = (collection: Collection) => {
    const { added, updated, removed } = all[collection];
    const changed = new Set(updated.map(({ is }) => is.id));
    // A group's frame follows what is in it.
    if (collection === 'groups')
      for (const [id, frame] of now) if (frames.has(id) && !isSame(frames.get(id), frame)) changed.add(id);
    return {
      created: added.map(created),
      removed: removed.map(({ id }) => id),
      updated: [...changed],
    };
  };
  return Object.fromEntries(collections.map((collection) => [collection, list(collection)])) as Executed['changes'];
}

function created(record: Shared[Collection][number]): Created {
  const { id } = record;
  if (!('name' in record)) return { id };
  const { name } = record;
  if (!('type' in record)) return { id, name };
  const { x, y, w, h } = record;
  return { id, name, x, y, w, h };
}
