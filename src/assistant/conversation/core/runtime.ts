// Answers the assistant's page, and has one request at a time worked on in each conversation.

import { randomUUID } from 'node:crypto';
import { spoken } from '../../../core/file-failure.ts';
import { demand, type Fields, fields, isList, isOneOf, isText } from '../../../model/reading.ts';
import { pictureForModel } from '../../core/model-pictures.ts';
import type { Accounts } from '../../core/sources/accounts.ts';
import { valueIn } from '../../native.ts';
import { Refusal } from '../../refusal.ts';
import type { UserAnswer } from '../approvals.ts';
import { type Attachment, jobOf, type Preferences, type StoredConversation } from '../conversation.ts';
import { errorCopy, type Failure } from '../copy.ts';
import type { Routes } from '../requests.ts';
import { boardAttachment } from './board-attachments.ts';
import { createCalls, requestOf } from './calls.ts';
import { createConnection } from './connection.ts';
import { asInput, closeCalls, goOnWith, inputOf } from './model-input.ts';
import { chooseModel } from './models/choose.ts';
import { signInToCodex } from './models/codex.ts';
import { followBoards } from './moved-board.ts';
import type { ActiveRun, Runtime, RuntimeOptions } from './parts.ts';
import { createQuestions } from './questions.ts';
import { createShowing } from './showing.ts';
import { shown } from './shown.ts';
import { converse } from './turn.ts';

type Handler<Name extends keyof Routes> = (
  owner: string,
  body: Partial<Record<string, unknown>>,
) => Promise<Routes[Name]['answered']> | Routes[Name]['answered'];

export async function createRuntime(options: RuntimeOptions): Promise<Runtime> {
  const { store, tools, native, publish, managed, accounts, videoStore } = options;
  const active = new Map<string, ActiveRun>();
  const working = new Set<Promise<void>>();
  const questions = createQuestions(publish);
  const showing = createShowing(publish);
  const { use, follow } = createCalls(options, showing, questions);
  const connection = createConnection(options);

  /** Conversations for which a request is being prepared: whoever comes second has to wait, and nothing of his is kept. */
  const taken = new Set<string>();
  function take(id: string): void {
    demand(!active.has(id) && !taken.has(id), 'The assistant is still working on this conversation.');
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

  const attachmentsOf = (owner: string, given: unknown): Promise<Attachment[]> =>
    Promise.all(
      (isList(given, 100) ? given : []).map(async (attachment) => {
        const { kind, name, url, text } = fields(attachment);
        if (kind === 'video') {
          demand(!!videoStore, 'Video references are unavailable here.');
          return videoStore.validate(owner, fields(attachment));
        }
        demand(isText(name, 1000), 'Unknown attachment.');
        if (kind === 'text' && isText(text)) return { kind, name, text };
        demand(
          kind === 'image' && isText(url) && /^data:image\/(png|jpeg|webp);base64,/.test(url),
          'Unknown attachment.',
        );
        return { kind, name, url: await pictureForModel(url) };
      }),
    );

  const conversation = (owner: string, { id }: Fields): Promise<StoredConversation> => store.get(owner, String(id));
  const done = {};

  /** Changes something that is shown elsewhere, too. */
  async function change(owner: string, body: Fields, make: (session: StoredConversation) => void) {
    const session = await conversation(owner, body);
    make(session);
    await store.save(owner, session);
    return done;
  }

  /** The next start shows it again. */
  async function remember(owner: string, { id }: StoredConversation): Promise<void> {
    const { preferences } = await store.load(owner);
    if (preferences.current === id) return;
    preferences.current = id;
    await store.save(owner);
  }

  const account = async (action: keyof Accounts) => {
    await accounts[action]();
    return done;
  };

  const routes: { [Name in keyof Routes]?: Handler<Name> } = {
    async state(owner) {
      const { sessions, preferences } = await store.load(owner);
      for (const session of sessions) {
        reportCut(session);
        // The board that knew of the change has ended with the application.
        const { finished = 0 } = jobOf(session, session.undo?.jobId ?? '') ?? {};
        if (finished < performance.timeOrigin) delete session.undo;
      }
      const busy = [...active.values()].filter((run) => run.owner === owner).map(({ session }) => session.id);
      const chat = await connection.keys();
      return { owner, sessions: sessions.map(shown), busy, chat, preferences, approvals: questions.of(owner) };
    },
    async connection(owner) {
      const { board, ...rest } = await connection.look();
      if (board) await followBoards(store, owner, board);
      return { ...rest, preferences: (await store.load(owner)).preferences };
    },
    appearance: () => options.appearance(),
    async new(owner) {
      const session = await store.create(owner, await connection.boardKey());
      await remember(owner, session);
      return shown(session);
    },
    async 'begin-anew'(owner) {
      await store.beginAnew(owner);
      return done;
    },

    async send(owner, body) {
      const { text, attachments, basic, asks, email, mode } = body;
      demand(isText(text) && text.trim() !== '', 'Write a message first.');
      const session = await conversation(owner, body);
      take(session.id);
      const sent = await attachmentsOf(owner, attachments).catch((error) => {
        taken.delete(session.id);
        throw error;
      });
      const id = randomUUID();
      const run = {
        ...{ id, owner, session, requestId: id, basic: basic === true, asks: asks === true, mode },
        // What a widget asks reads mail only where the user has agreed to that.
        email: basic !== true && (asks !== true || email === true),
      };
      const permissions = { email: run.email, board: !run.basic };
      const message = { id, requestId: id, role: 'user' as const, text, time: Date.now(), permissions };
      const whole = {
        ...{ ...message, boardKey: session.boardKey },
        ...(sent.length > 0 && { attachments: sent }),
        ...(run.asks && { asks: true as const }),
      };
      session.messages.push(whole);
      session.updated = message.time;
      closeCalls(session);
      inputOf(session).push(asInput(whole));
      start(run);
      showing.showNow(owner, session);
      await remember(owner, session);
      return done;
    },
    async resume(owner, body) {
      const session = await conversation(owner, body);
      const requestId = session.pending?.requestId;
      demand(!!requestId && !active.has(session.id) && !taken.has(session.id), 'There is no unfinished work here.');
      const request = requestOf({ session, requestId });
      demand(!!request, 'There is no unfinished work here.');
      delete request.outcome;
      closeCalls(session);
      if (session.updated < performance.timeOrigin) inputOf(session).push({ role: 'developer', content: restarted });
      // Under a new id: answers to calls of the old one are remembered elsewhere.
      const basic = request.permissions?.board === false;
      const asks = request.asks === true;
      const email = request.permissions?.email !== false;
      start({ owner, session, requestId, continuationOf: requestId, basic, asks, email, mode: session.via });
      return done;
    },
    async stop(owner, body) {
      const { id } = await conversation(owner, body);
      active.get(id)?.controller.abort(new Refusal('Stopped.', 'STOPPED'));
      return done;
    },
    draft: (owner, body) => change(owner, body, (session) => (session.draft = String(body['text'] ?? ''))),
    rename: (owner, body) =>
      change(owner, body, (session) => {
        const { title } = body;
        demand(isText(title, 200) && title.trim() !== '', 'Enter a name.');
        session.title = title;
        showing.show(owner, session);
      }),
    async undo(owner, body) {
      const session = await conversation(owner, body);
      const { undo } = session;
      demand(!!undo && undo.requestId === body['requestId'], 'Use the app’s normal Undo control.');
      valueIn(await native(undo.requestId, session.boardKey, 'undo', { guard: undo.guard }));
      delete session.undo;
      // Asked for once more, it is done once more.
      const jobIds = [undo.jobId, ...(undo.earlier ?? [])];
      for (const jobId of jobIds) delete session.jobs?.[jobId]?.signature;
      const changes = jobIds.length > 1 ? `last ${jobIds.length} changes` : 'last change';
      inputOf(session).push({ role: 'developer', content: `The user has taken your ${changes} of the board back.` });
      await store.save(owner, session);
      showing.showNow(owner, session);
      return done;
    },
    async approval(owner, { id, allow, answers }) {
      await questions.answer(owner, id, { allow, answers } as UserAnswer);
      return done;
    },
    async preferences(owner, body) {
      const { preferences } = await store.load(owner);
      Object.assign(preferences, knownPreferences(body));
      await store.save(owner);
      publish(owner, 'preferences', { preferences });
      return preferences;
    },
    context: (_, { kind }) => boardAttachment(kind, options),
    clipboard: (_, body) => options.clipboard(body as Routes['clipboard']['sent']),
    surface: (owner, body) => options.surface(owner, body as Routes['surface']['sent']),
    external: async (_, { url }) => {
      await options.onOpenExternal(String(url));
      return done;
    },
    async 'video-link'(owner, { id }) {
      demand(!!videoStore, 'Video references are unavailable here.');
      return { path: await videoStore.playback(owner, id) };
    },
    'managed-allowance': (_, body) => managed.allowance(body as Routes['managed-allowance']['sent']),
    async 'codex-signin'(owner) {
      await signInToCodex(options.codex, options.onOpenExternal, (message) =>
        message ? publish(owner, 'authError', { message }) : publish(owner, 'account', done),
      );
      return done;
    },
    'email-link': () => account('email-link'),
    'email-unlink': () => account('email-unlink'),
    'dropbox-link': () => account('dropbox-link'),
    'dropbox-unlink': () => account('dropbox-unlink'),
    configure: async (_, body) => {
      await options.saveConfig(body as Routes['configure']['sent']);
      return done;
    },
  };

  return {
    active,
    isBusy: () => active.size > 0,
    work: () => ({ busy: active.size > 0, waits: questions.count() > 0 }),
    async route(owner, name, body) {
      const handler = Object.hasOwn(routes, name) ? (routes[name] as Handler<never> | undefined) : undefined;
      demand(!!handler, 'Unknown Assistant request.');
      return handler(owner, body);
    },
    async mcp(token, name, body) {
      const run = [...active.values()].find((run) => run.token === token);
      demand(!!run, 'This program may not use the tools.');
      const offered = run.basic ? [] : tools.definitions;
      if (name === 'tools') return { tools: offered };
      demand(name === 'call' && isText(body['name']), 'Unknown Assistant request.');
      const { name: tool, arguments: args = {}, requestId } = body;
      demand(!run.basic, 'This request is for text alone.');
      const call = { call_id: `${run.id}-${requestId}`, name: tool, arguments: JSON.stringify(args) };
      inputOf(run.session).push({ type: 'function_call', ...call });
      return use(run, call);
    },
    async close() {
      for (const { controller } of active.values()) controller.abort(new Error('Quillfen was closed.'));
      await Promise.all(working);
    },
  };
}

const restarted =
  'The application ended in the middle of this task. What you changed in its last seconds may not be on the board: look before you go on.';

function knownPreferences(body: Fields): Partial<Preferences> {
  const { current, approvalMode, paused, basic, provider, choices } = body;
  demand(approvalMode === undefined || isOneOf(approvalMode, ['automatic', 'ask']), 'Unknown approval mode.');
  return {
    ...(isText(current, 100) && { current }),
    ...(approvalMode && { approvalMode: approvalMode as Preferences['approvalMode'] }),
    ...(paused !== undefined && { paused: paused === true }),
    ...(basic !== undefined && { basic: basic === true }),
    ...(isText(provider, 100) && { provider }),
    ...(choices !== undefined && { choices: fields(choices) }),
  };
}
