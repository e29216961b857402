// One call of a tool: asked for, allowed, carried out once, and written down before and after.

import { isolated } from '../../../model/isolated.ts';
import { demand, type Fields, fields, isList, isObject, isText, readJson } from '../../../model/reading.ts';
import { fingerprint, sha256 } from '../../core/fingerprint.ts';
import { toolResult } from '../../core/model-context.ts';
import { registerReplay } from '../../core/receipts.ts';
import { actionRow } from '../../plan/actions.ts';
import { listed, titleOf } from '../../plan/title.ts';
import { validatePlan } from '../../plan/validation.ts';
import { Refusal } from '../../refusal.ts';
import { type Agreed, consentFor, isOpenSite, siteOf, siteQuestion } from '../consent.ts';
import { type Job, jobsOf, type StoredConversation, type ToolResult } from '../conversation.ts';
import { assertDestination, assertNarrowPlan, narrowTools } from '../guards.ts';
import { stepText } from '../steps.ts';
import { isTool, toolRow } from '../tool-rows.ts';
import { addOutput, type Call, failed } from './model-input.ts';
import type { ActiveRun, RuntimeOptions } from './parts.ts';
import type { Questions } from './questions.ts';
import { noteTold } from './seen.ts';
import type { Showing } from './showing.ts';
import { openBoardNow } from './tools/conversation.ts';
import { isRequest } from './tools/tool.ts';

export function createCalls({ store, tools, native }: RuntimeOptions, { show, write }: Showing, { ask }: Questions) {
  /** One after the other: the board carries out a call for the run's current one. */
  const use = (run: ActiveRun, call: Call): Promise<ToolResult> => {
    const result = run.calls.then(() => carryOut(run, call));
    run.calls = result.catch(() => {});
    return result;
  };

  async function carryOut(run: ActiveRun, { call_id: id, name, arguments: given }: Call): Promise<ToolResult> {
    const { owner, session, requestId, boardKey } = run;
    const args = readJson(given || '{}');
    const isChange = !tools.readOnly.has(name);
    const signature = fingerprint(name, args);
    const earlier = mayRepeat(name, args)
      ? undefined
      : jobsOf(session).findLast(
          (job) => job.signature === signature && job.requestId === requestId && job.status !== 'failed',
        );
    const answer = (result: ToolResult) => {
      addOutput(session, id, result);
      return result;
    };
    // Before the name is looked up anywhere, or shown to the user.
    if (!isTool(name)) return answer(failed({ message: 'Unknown Quillfen tool.' }));
    if (isChange && earlier?.status === 'completed' && !isUncertain(earlier)) {
      const { content } = registerReplay(session, earlier, id, requestId).result!;
      return answer({ content: [{ type: 'text', text: notAgain }, ...content] });
    }
    if (run.controller.signal.aborted)
      return answer(failed({ message: 'The user stopped the work before this call.' }));

    const job: Job = { id, name, status: 'awaiting', boardKey, requestId, started: Date.now(), signature };
    job.fingerprint = sha256(JSON.stringify(args) ?? '');
    session.jobs ??= {};
    session.jobs[id] = job;
    const message = write(run, { role: 'tool', text: stepText(name, fields(args)), status: 'running' });
    const end = (status: 'completed' | 'failed' | 'interrupted', result: ToolResult) => {
      Object.assign(job, { status, result, finished: Date.now() });
      const said = result.content.map((part) => (part.type === 'text' ? part.text : '')).join('\n');
      noteTold(run, said);
      Object.assign(message, { status, result: said });
      show(owner, session);
      return answer(toolResult(name, args, result));
    };
    try {
      demand(isObject(args), 'The arguments of this call are no JSON object. Call the tool again with valid ones.');
      if (run.narrow) await stayNarrow(run, name, args);
      await tools.check(run, name, args);
      await (isChange ? allow(run, name, args, signature, earlier) : requireConsent(run, name, args));
      job.status = 'running';
      // Before it begins: after a crash we must know that it may have been carried out.
      if (isChange) await store.save(owner, session);
      run.callId = id;
      delete run.look;
      const value = await tools.execute(run, name, args);
      run.allowed?.delete(signature);
      return end('completed', asResult(await keepGuard(run, id, value)));
    } catch (error) {
      const { status, code, message: reason, isUnknown } = fields(error);
      if (code !== 'STALE_TARGET') run.allowed?.delete(signature);
      // Whoever has no Gmail is signed in all the same.
      const errorStatus = toolRow(name)?.source ? undefined : status;
      Object.assign(message, { errorStatus, errorCode: run.controller.signal.aborted ? 'STOPPED' : code });
      if (isChange || code === 'NARROW_SCOPE')
        run.nativeFailure = { message: String(reason), callId: id, ...(isText(code) && { code }) };
      // A change that didn't answer in time may have been made all the same.
      return end(isUnknown ? 'interrupted' : 'failed', failed(error));
    } finally {
      // Nobody waits for it: a long history takes a while, and whoever ends the request saves once more.
      store.save(owner, session).catch(() => {});
    }
  }

  async function stayNarrow(run: ActiveRun, name: string, args: Fields): Promise<void> {
    if (!narrowTools.has(name)) throw new Refusal('This tool needs the main model.', 'NARROW_SCOPE');
    if (name === 'edit_board') assertNarrowPlan(args['plan'], await tools.inspect(run, { only: 'tables' }));
  }

  /** Refuses a change, or lets it through: perhaps the user has to say so. */
  async function allow(
    run: ActiveRun,
    name: string,
    args: Fields,
    signature: string,
    earlier: Job | undefined,
  ): Promise<void> {
    if (earlier && isUncertain(earlier) && !hasLookedSince(run.session, earlier))
      throw new Refusal(
        'This very call was begun before, and may have been carried out. Look at the board; call again only if it was not.',
        'UNCERTAIN',
      );
    const { approvalMode, paused } = (await store.load(run.owner)).preferences;
    if (paused) throw new Refusal('The user has paused changes by the assistant.', 'PAUSED');
    if (run.boardChangePending && toolRow(name)?.ofBoard)
      throw new Refusal(
        'Another board is open than the one that this conversation is about. If the user has asked for the open one, call use_current_board first; otherwise ask which board is meant.',
        'BOARD_AUTHORIZATION_REQUIRED',
      );
    const plan = fields(args['plan']);
    const { actions } = plan;
    if (name === 'edit_board' && isList(actions))
      assertDestination({ actions: actions.map(fields) }, requestOf(run)?.text);
    if (approvalMode !== 'ask' && !run.asks) return requireConsent(run, name, args);
    if (run.allowed?.has(signature)) return;
    const known = consentFor(name, toolRow(name)?.source, args, run.session.jobs)?.question;
    await confirm(run, name, known ?? (await titleFor(run, name, plan)), args);
    run.allowed = (run.allowed ?? new Set()).add(signature);
  }

  async function titleFor(run: ActiveRun, name: string, plan: Fields): Promise<string> {
    if (name !== 'edit_board') return toolRow(name)!.asks!;
    const { actions } = validatePlan(plan);
    return titleOf(actions, (await tools.inspect(run)).data);
  }

  /** An upload says which files it takes. */
  async function withFiles(run: ActiveRun, question: string, { assetIds }: Fields): Promise<string> {
    if (!isList(assetIds)) return question;
    const { items } = (await tools.inspect(run)).data;
    const chosen = (isList(items) ? items.map(fields) : []).filter(({ assetId }) => assetIds.includes(assetId));
    const names = [...new Set(chosen.map(({ name }) => `“${isolated(String(name))}”`))];
    return names.length ? question.replace('these files', () => listed(names)) : question;
  }

  async function confirm(run: ActiveRun, name: string, question: string, args: Fields): Promise<void> {
    const title = await withFiles(run, question, args);
    const { authorizationMessageId: _, ...shown } = args;
    const details = { _meta: { tool_params: shown } };
    const { ofBoard, asks } = toolRow(name) ?? {};
    const board = ofBoard && asks ? run.boardName : undefined;
    const card = { kind: 'permissions', title, details, ...(board !== undefined && { board }) } as const;
    const isAllowed = await ask(run, card, async ({ allow }) => {
      if (allow === true && board !== undefined) await requireItsBoard(run, board);
      return allow === true;
    });
    if (isAllowed) return;
    const request = requestOf(run);
    if (request) request.outcome = 'declined';
    throw new Refusal('The user declined this.', 'DECLINED');
  }

  /** The user may have gone elsewhere since he was asked. The question waits until he comes back. */
  async function requireItsBoard(run: ActiveRun, name: string): Promise<void> {
    try {
      await tools.inspect(run, { only: 'name' });
    } catch (error) {
      if ((await openBoardNow(native, run)).boardKey === run.boardKey) throw error;
      throw new Error(`This is for the board “${isolated(name)}”. Open it first, then allow this.`);
    }
  }

  /** What the user has said yes to, by conversation. */
  const agreed = new Map<string, Agreed>();
  const agreedIn = ({ id }: StoredConversation): Agreed => {
    const yes = agreed.get(id) ?? new Map();
    agreed.set(id, yes);
    return yes;
  };

  async function requireConsent(run: ActiveRun, name: string, args: Fields): Promise<void> {
    const { session } = run;
    const yes = agreedIn(session);
    const own = writtenIn(session);
    const written = run.asks ? [...own, requestOf(run)!.text] : own;
    const consent = consentFor(name, toolRow(name)?.source, args, session.jobs, written, yes);
    // Without a message of the user's, it is refused anyway.
    if (!consent || (name === 'open_board' && !isRequest(run, args['authorizationMessageId']))) return;
    await confirm(run, name, consent.question, args);
    if (consent.about !== undefined) yes.set(consent.about, own.length);
  }

  /** Of each site the user is asked once, and once more where a later request comes back to one that he has refused. */
  async function follow(run: ActiveRun, links: readonly string[]): Promise<readonly string[]> {
    const { session, refusedSites } = run;
    const written = writtenIn(session);
    const yes = agreedIn(session);
    const isOpen = (link: string): boolean => isOpenSite(siteOf(link), written, yes);
    const sites = [...new Set(links.filter((link) => !isOpen(link)).map(siteOf))].filter(
      (site) => !refusedSites.has(site),
    );
    if (sites.length) {
      const details = { _meta: { tool_params: { sites } } };
      // Files may be on their way to the board, which aren't late while he thinks.
      native.pause(run.id);
      const isAllowed = await ask(
        run,
        { kind: 'permissions', title: siteQuestion(sites), details },
        ({ allow }) => allow === true,
      ).finally(() => native.resume(run.id));
      for (const site of sites)
        if (isAllowed) yes.set(site, written.length);
        else refusedSites.add(site);
    }
    return links.filter(isOpen);
  }

  /** The board lets the last changes of one request be taken back, by one guard, and no others. */
  async function keepGuard(run: ActiveRun, jobId: string, value: unknown): Promise<unknown> {
    const { undoGuard: guard, ...receipt } = fields(value);
    if (!isText(guard)) return value;
    const { undo } = run.session;
    const earlier = undo?.guard === guard ? [undo.jobId, ...(undo.earlier ?? [])] : [];
    for (const other of (await store.load(run.owner)).sessions) {
      if (!other.undo) continue;
      delete other.undo;
      show(run.owner, other);
      void store.save(run.owner, other).catch(() => {});
    }
    if (guard) run.session.undo = { requestId: run.requestId, guard, jobId, earlier };
    return receipt;
  }

  return { use, follow };
}

const notAgain =
  'Nothing was made or changed this time: this very call was carried out before in this request, and below is its receipt from then. If the user wants several equal things, put all that are missing into one plan.';

/** Whoever sets a title to A, to B and to A again wants A. What makes something, a model may also repeat by mistake. */
function mayRepeat(name: string, args: unknown): boolean {
  const { actions } = fields(fields(args)['plan']);
  return (
    name === 'open_board' || (isList(actions) && actions.every((each) => actionRow(String(fields(each)['kind']))?.sets))
  );
}

/** Before the application was started anew, the board may have ended a little earlier than the conversation. */
const isUncertain = ({ status, finished = 0 }: Job): boolean =>
  status === 'interrupted' || (status === 'completed' && finished < performance.timeOrigin);

const hasLookedSince = (session: StoredConversation, { finished = 0 }: Job): boolean =>
  jobsOf(session).some(
    ({ name, status, started = 0 }) =>
      toolRow(name)?.looks && status === 'completed' && started >= Math.max(finished, performance.timeOrigin),
  );

/** What the user has written himself: a widget's requests aren't his words. */
const writtenIn = ({ messages }: StoredConversation): string[] =>
  messages.flatMap(({ role, asks, text }) => (role === 'user' && !asks ? text : []));

export const requestOf = ({ session, requestId }: { session: StoredConversation; requestId: string }) =>
  session.messages.find(({ id }) => id === requestId);

const asResult = (value: unknown): ToolResult =>
  isList(fields(value)['content'])
    ? (value as ToolResult)
    : { content: [{ type: 'text', text: JSON.stringify(value ?? null) }] };
