// What the assistant is at work on: one request at a time in each conversation.

import { randomUUID } from 'node:crypto';
import { spoken } from '../../../core/file-failure.ts';
import { demand, fields } from '../../../model/reading.ts';
import { valueIn } from '../../native.ts';
import type { StoredConversation } from '../conversation.ts';
import { errorCopy, type Failure } from '../copy.ts';
import { createCalls, requestOf } from './calls.ts';
import { goOnWith } from './model-input.ts';
import { chooseModel } from './models/choose.ts';
import { followBoards } from './moved-board.ts';
import type { ActiveRun, RuntimeOptions } from './parts.ts';
import type { Questions } from './questions.ts';
import type { Showing } from './showing.ts';
import { converse } from './turn.ts';

export function createRuns(options: RuntimeOptions, questions: Questions, showing: Showing) {
  const { store, tools, native, publish, managed } = options;
  const active = new Map<string, ActiveRun>();
  const working = new Set<Promise<void>>();
  const { use, follow } = createCalls(options, showing, questions);

  /** Conversations for which a request is being prepared: whoever comes second has to wait, and nothing of his is kept. */
  const taken = new Set<string>();
  const isFree = (id: string): boolean => !active.has(id) && !taken.has(id);
  function take(id: string): void {
    demand(isFree(id), 'The assistant is still working on this conversation.');
    taken.add(id);
  }

  /** The work goes on behind the answer. */
  function start(given: Pick<ActiveRun, 'owner' | 'session' | 'requestId'> & Partial<ActiveRun>): void {
    const { session, owner } = given;
    taken.delete(session.id);
    const run: ActiveRun = {
      id: randomUUID(),
      started: Date.now(),
      boardKey: '',
      board: !given.basic,
      email: !given.basic,
      automaticContext: !given.basic,
      controller: new AbortController(),
      modelCallSequence: 0,
      token: randomUUID(),
      calls: Promise.resolve(),
      refusedSites: new Set(),
      follow: (links) => follow(run, links),
      ...given,
    };
    session.pending = { requestId: run.requestId };
    active.set(session.id, run);
    publish(owner, 'busy', { id: session.id, busy: true });
    const end = work(run).finally(() => working.delete(end));
    working.add(end);
  }

  async function work(run: ActiveRun): Promise<void> {
    const { owner, session } = run;
    try {
      // Nothing waits for the other: the user does.
      store.save(owner, session).catch(() => {});
      const [{ model, via }] = await Promise.all([chooseModel(options, questions, run), run.board && bind(run)]);
      run.narrow = managed.narrowEnabled && via === 'service' && !run.basic;
      goOnWith(session, via);
      await converse(run, model, {
        ...{ tools, use, speaker: showing.speaker },
        tell: (_, message) => publish(owner, 'progress', { id: session.id, message }),
      });
      delete session.pending;
    } catch (error) {
      report(run, error);
    }
    // A change that has begun is waited for.
    await run.calls;
    await store.save(owner, session).catch((error) => report(run, error));
    active.delete(session.id);
    showing.showNow(owner, session);
    publish(owner, 'busy', { id: session.id, busy: false });
  }

  /** Whoever asks for something means the board before him. Work that is gone on with may have been about another. */
  async function bind(run: ActiveRun): Promise<void> {
    const board = valueIn(await native(run.id, null, 'inspect', { only: 'name' }));
    const { boardKey, data } = board;
    const { session } = run;
    await followBoards(store, run.owner, board);
    if (!run.continuationOf) session.boardKey = requestOf(run)!.boardKey = boardKey;
    session.boardKey ||= boardKey;
    Object.assign(run, { boardKey, boardName: String(data['boardName'] ?? '') });
    run.boardChangePending = session.boardKey !== boardKey;
  }

  function report(run: ActiveRun, error: unknown): void {
    const { status, code, kind } = fields(error) as Failure;
    const message = spoken(error, 'go on');
    const { aborted } = run.controller.signal;
    const pending = !!run.session.pending;
    const failure = { message, status, ...(aborted ? { kind: 'stopped' } : { code, kind }), pending } as Failure;
    const request = requestOf(run);
    if (request) request.outcome = aborted ? 'stopped' : 'failed';
    showing.write(run, { role: 'error', text: message, presentation: errorCopy(failure) });
    if (status === 401) publish(run.owner, 'authError', { message, status, ...(code && { code }) });
  }

  /** The application ended in the middle of it: only where that is said can the user go on. */
  function reportCut({ id, pending, messages, boardKey }: StoredConversation): void {
    if (!pending || active.has(id) || messages.at(-1)?.role === 'error') return;
    const text = 'Quillfen ended before this was done.';
    const presentation = errorCopy({ message: text, pending: true });
    const request = messages.find(({ id }) => id === pending.requestId);
    if (request) request.outcome = 'failed';
    // One card is enough: the step that was under way has none of its own.
    for (const step of messages) if (step.status === 'interrupted' && !step.result) step.errorCode = 'STOPPED';
    messages.push({ id: randomUUID(), ...pending, role: 'error', text, time: Date.now(), boardKey, presentation });
  }

  return {
    active,
    use,
    take,
    leave: (id: string): unknown => taken.delete(id),
    isFree,
    start,
    reportCut,
    async close(): Promise<void> {
      for (const { controller } of active.values()) controller.abort(new Error('Quillfen was closed.'));
      await Promise.all(working);
    },
  };
}
