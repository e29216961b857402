// Answers the assistant's page.

import { randomUUID } from 'node:crypto';
import { demand, type Fields, fields, isList, isOneOf, isText } from '../../../model/reading.ts';
import { pictureForModel } from '../../core/model-pictures.ts';
import type { Accounts } from '../../core/sources/accounts.ts';
import { valueIn } from '../../native.ts';
import { Refusal } from '../../refusal.ts';
import type { UserAnswer } from '../approvals.ts';
import { type Attachment, jobOf, type Preferences, type StoredConversation } from '../conversation.ts';
import type { Routes } from '../requests.ts';
import { boardAttachment } from './board-attachments.ts';
import { requestOf } from './calls.ts';
import { createConnection } from './connection.ts';
import { asInput, closeCalls, inputOf } from './model-input.ts';
import { signInToCodex } from './models/codex.ts';
import { followBoards } from './moved-board.ts';
import type { Runtime, RuntimeOptions } from './parts.ts';
import { createQuestions } from './questions.ts';
import { createRuns } from './runs.ts';
import { createShowing } from './showing.ts';
import { shown } from './shown.ts';

/**
 * A handler gets the body just as it was sent, untyped, so each route has to read and check its
 * own fields. It may answer at once or later, since route is async and passes on either.
 */
type Handler<Name extends keyof Routes> = (
  owner: string,
  body: Partial<Record<string, unknown>>,
) => Promise<Routes[Name]['answered']> | Routes[Name]['answered'];

/**
 * Questions and showing are made first because the runs are built with both. All routes then work
 * on the same store and on the one map of active runs, which is also handed out in the returned
 * runtime, so the server sees a run as soon as it is entered there.
 */
export async function createRuntime(options: RuntimeOptions): Promise<Runtime> {
  const { store, tools, native, publish, managed, accounts, videoStore } = options;
  const questions = createQuestions(publish);
  const showing = createShowing(publish);
  const runs = createRuns(options, questions, showing);
  const { active } = runs;
  const connection = createConnection(options);

  // Whatever is not accepted as a list counts as no attachments at all, while one bad entry in a
  // list rejects the whole list. The results keep the order in which they were given.
  const attachmentsOf = (owner: string, given: unknown): Promise<Attachment[]> =>
    Promise.all(
      (isList(given, 100) ? given : []).map(async (attachment) => {
        const { kind, name, url, text } = fields(attachment);
        // A video is judged by the video store, which gets the owner too. It leaves before the
        // check of the name below, which therefore binds texts and pictures only.
        if (kind === 'video') {
          demand(!!videoStore, 'Video references are unavailable here.');
          return videoStore.validate(owner, fields(attachment));
        }
        demand(isText(name, 1000), 'Unknown attachment.');
        if (kind === 'text' && isText(text)) return { kind, name, text };
        // A picture has to come as a data URL holding PNG, JPEG or WebP in base64. The address of
        // a picture on the web does not match the pattern and is refused.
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
    // The change must be synchronous. If it throws, the save is never reached, and the one who
    // asked gets the error.
    const session = await conversation(owner, body);
    make(session);
    await store.save(owner, session);
    return done;
  }

  /** The next start shows it again. */
  async function remember(owner: string, { id }: StoredConversation): Promise<void> {
    // The preferences are changed in place and save is given only the owner, so this relies on
    // load handing out the store's own object. Nothing is written where the conversation is the
    // current one already.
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
        runs.reportCut(session);
        // The board that knew of the change has ended with the application.
        const { finished = 0 } = jobOf(session, session.undo?.jobId ?? '') ?? {};
        // An undo lasts only as long as this process: timeOrigin is the moment it started, in
        // milliseconds since 1970. A job that finished earlier loses its undo, and so does one
        // that cannot be found or has no finishing time, since it counts as finished at 0.
        if (finished < performance.timeOrigin) delete session.undo;
      }
      // The map holds the runs of all owners, so those of others have to be left out.
      const busy = [...active.values()].filter((run) => run.owner === owner).map(({ session }) => session.id);
      const chat = await connection.keys();
      return { owner, sessions: sessions.map(shown), busy, chat, preferences, approvals: questions.of(owner) };
    },
    async connection(owner) {
      // The board is kept out of the answer and goes to followBoards instead. The preferences are
      // read only once that has ended.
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

    // The message is checked first, then the conversation is taken, and only then are the
    // attachments read. Reading them waits, and another request for the same conversation could
    // come in meanwhile.
    async send(owner, body) {
      const { text, attachments, basic, asks, email, mode } = body;
      demand(isText(text) && text.trim() !== '', 'Write a message first.');
      const session = await conversation(owner, body);
      runs.take(session.id);
      // No run exists yet that could give the conversation back at its end, so a refused
      // attachment has to do it here before the error goes on.
      const sent = await attachmentsOf(owner, attachments).catch((error) => {
        runs.leave(session.id);
        throw error;
      });
      // One id names the run, the request and the user's message. A resumed run differs: it keeps
      // the request's id but is started without this one.
      const id = randomUUID();
      const run = {
        ...{ id, owner, session, requestId: id, basic: basic === true, asks: asks === true, mode },
        // What a widget asks reads mail only where the user has agreed to that.
        email: basic !== true && (asks !== true || email === true),
      };
      // These are stored with the message because resume has no other source for them. A basic
      // message gives both as false; an ordinary one gives both as true; one with asks but no
      // agreed email gives the board alone.
      const permissions = { email: run.email, board: !run.basic };
      const message = { id, requestId: id, role: 'user' as const, text, time: Date.now(), permissions };
      const whole = {
        ...{ ...message, boardKey: session.boardKey },
        ...(sent.length > 0 && { attachments: sent }),
        ...(run.asks && { asks: true as const }),
      };
      session.messages.push(whole);
      session.updated = message.time;
      // This comes before the new message joins the model's input, so that whatever concerns
      // earlier calls stands ahead of it.
      closeCalls(session);
      inputOf(session).push(asInput(whole));
      // The request is answered without waiting for the run's result. What happens from here on
      // reaches the page as events.
      runs.start(run);
      showing.showNow(owner, session);
      await remember(owner, session);
      return done;
    },
    async resume(owner, body) {
      const session = await conversation(owner, body);
      const requestId = session.pending?.requestId;
      // Both are needed: a request noted as pending, and a conversation that no run holds at the
      // moment.
      demand(!!requestId && runs.isFree(session.id), 'There is no unfinished work here.');
      const request = requestOf({ session, requestId });
      demand(!!request, 'There is no unfinished work here.');
      delete request.outcome;
      closeCalls(session);
      // A conversation last updated before this process started was cut off by a restart, so the
      // model is told to look at the board again. One that was stopped within the same process
      // goes on without this note.
      if (session.updated < performance.timeOrigin) inputOf(session).push({ role: 'developer', content: restarted });
      // Under a new id: answers to calls of the old one are remembered elsewhere.
      const basic = request.permissions?.board === false;
      const asks = request.asks === true;
      // Only a stored false takes something away. A request without stored permissions resumes
      // with mail, and by the same rule it is not basic.
      const email = request.permissions?.email !== false;
      runs.start({ owner, session, requestId, continuationOf: requestId, basic, asks, email, mode: session.via });
      return done;
    },
    async stop(owner, body) {
      const { id } = await conversation(owner, body);
      // This only gives the signal; the answer does not wait for the run to wind up. Where no run
      // is active, nothing happens and the answer is the same.
      active.get(id)?.controller.abort(new Refusal('Stopped.', 'STOPPED'));
      return done;
    },
    draft: (owner, body) => change(owner, body, (session) => (session.draft = String(body['text'] ?? ''))),
    rename: (owner, body) =>
      change(owner, body, (session) => {
        const { title } = body;
        // Being checked inside the change, a refused title leaves the stored one as it was, for
        // change does not get to its save.
        demand(isText(title, 200) && title.trim() !== '', 'Enter a name.');
        session.title = title;
        showing.show(owner, session);
      }),
    async undo(owner, body) {
      const session = await conversation(owner, body);
      const { undo } = session;
      // The id must be that of the change which can be undone now, so a page still showing an
      // older one cannot take back a later change by mistake.
      demand(!!undo && undo.requestId === body['requestId'], 'Use the app’s normal Undo control.');
      // The board comes first. If this throws, the undo entry and the signatures are still there,
      // and the user can try again.
      valueIn(await native(undo.requestId, session.boardKey, 'undo', { guard: undo.guard }));
      delete session.undo;
      // Asked for once more, it is done once more.
      const jobIds = [undo.jobId, ...(undo.earlier ?? [])];
      for (const jobId of jobIds) delete session.jobs?.[jobId]?.signature;
      // An undo may cover several jobs: one with two earlier ones makes three ids, and the model
      // reads of its "last 3 changes".
      const changes = jobIds.length > 1 ? `last ${jobIds.length} changes` : 'last change';
      // Without this the model would go on from its earlier calls as though their changes still
      // stood.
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
      // Fields that were not sent keep their values. A refused mode throws before anything is
      // assigned, and the event goes out only after the save.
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
      // The callback turns the outcome into events: a message means failure and becomes authError,
      // none means that the account has changed.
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
      // Only the table's own names count. Without hasOwn, a name such as "constructor" would be
      // found on the prototype and called.
      const handler = Object.hasOwn(routes, name) ? (routes[name] as Handler<never> | undefined) : undefined;
      demand(!!handler, 'Unknown Assistant request.');
      return handler(owner, body);
    },
    // The token tells which run is calling, so a program reaches only the conversation of its own
    // run. A basic run is offered an empty list of tools, and a call it makes all the same is
    // refused.
    async mcp(token, name, body) {
      const run = [...active.values()].find((run) => run.token === token);
      demand(!!run, 'This program may not use the tools.');
      const offered = run.basic ? [] : tools.definitions;
      if (name === 'tools') return { tools: offered };
      demand(name === 'call' && isText(body['name']), 'Unknown Assistant request.');
      const { name: tool, arguments: args = {}, requestId } = body;
      demand(!run.basic, 'This request is for text alone.');
      // The program numbers its requests by itself, so the run's id goes in front: request 7 of
      // run r1 becomes "r1-7" and does not clash with request 7 of another run.
      const call = { call_id: `${run.id}-${requestId}`, name: tool, arguments: JSON.stringify(args) };
      // The call enters the model's input before it is carried out, so the conversation holds it
      // even if carrying it out fails.
      inputOf(run.session).push({ type: 'function_call', ...call });
      return runs.use(run, call);
    },
    close: runs.close,
  };
}

const restarted =
  'The application ended in the middle of this task. What you changed in its last seconds may not be on the board: look before you go on.';

/**
 * Only the fields named here get through. An unknown approval mode is refused, whereas a current
 * or provider of the wrong kind is dropped silently. For paused and basic anything but true counts
 * as false, so the text "true" switches them off.
 */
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
