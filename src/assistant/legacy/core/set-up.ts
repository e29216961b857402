// Decides what the model gets for a request: which tools, which rules, and what of the past.

import type { Api } from '../../../cloud/core/api.ts';
import { ask } from '../../../cloud/core/ask.ts';
import { type Fields, fields, isList } from '../../../model/reading.ts';
import { boardQueryTool, sampledContext } from '../../board-query.ts';
import { capabilitiesTool } from '../../capabilities.ts';
import { documentTool, sourceContext } from '../../core/sources/context.ts';
import { dropboxTools } from '../../core/sources/dropbox.ts';
import { mailTools, readMail, readThread, searchMail } from '../../core/sources/mail.ts';
import { buildRequest } from '../../model-request.ts';
import { sourceRoutes } from '../../routes.ts';
import * as rules from '../instructions.ts';
import { createsWidget, previousPrompt, requestIntent } from '../intent.ts';
import { sourceInventory } from '../inventory.ts';
import { listed, mailGuard } from '../mail-guard.ts';
import { type MailScan, mailScan } from '../mail-scan.ts';
import { pullTool, wholePullTool } from '../pull-tool.ts';
import type { Execute } from '../read-failure.ts';
import { route } from '../task.ts';
import { uploadTool } from '../uploads.ts';
import type { Begun, Parts, Run } from './run.ts';

/**
 * Settles the route and the rights first, as the tools, the readable past and the kind of pull
 * depend on them. Rules and tools are gathered along the way and joined at the end.
 */
export async function setUp(parts: Parts, begun: Begun): Promise<Run> {
  const { api, store, progress } = parts;
  const { asked, owner, isLive, context, model } = begun;
  const { prompt, conversationId, board } = asked;
  const task = await store.task(owner, conversationId, { email: asked.email, board, dropbox: true });
  const way = route(prompt, task);
  const wantsWidget = createsWidget(prompt);
  // The user's consent to email isn't enough: a request about the board, a conversational one or
  // one for a widget gets no mail tools.
  const hasMail = asked.email && !way.board && !way.conversational && !wantsWidget;

  // Input and tools are taken out of the request. The tools are put back once complete; the input
  // is kept apart in the run because it grows with every round of reads.
  const {
    input: content,
    tools: first,
    ...request
  } = buildRequest('openai', model.model, prompt, sampledContext(context));
  const tools: unknown[] = [...(first ?? [])];
  const texts = [String(request.instructions), rules.continuity(task)];
  // Keeps a rule and the tools it speaks of together, so the model isn't given one without the
  // other.
  const give = (rule: string, ...more: readonly unknown[]): void => {
    texts.push(rule);
    tools.push(...more);
  };
  if (isLive) give(rules.liveLoop, capabilitiesTool);
  if (context['items']) give(rules.boardSearch, boardQueryTool);
  if (wantsWidget) {
    give(rules.widgetPiece);
    progress({ stage: 'Building widget - email and files are not being read yet' });
  }
  if (hasMail) {
    // Missing Gmail ends the request here, before permissions is set on begun. Missing Dropbox
    // only leaves out its rule and tools.
    if (!(await ask(api, sourceRoutes.mail, {})).linked) throw new Error('Link Gmail first.');
    give(rules.mailPiece, ...mailTools);
  }
  const dropbox = !wantsWidget && way.dropbox && (await isDropboxLinked(api));
  if (dropbox) give(rules.dropboxPiece, ...dropboxTools);

  // What this request really uses, which may be less than the user allowed. The past is read with
  // these rights, and readMail and readDropbox check them again.
  const permissions = { email: hasMail, board, dropbox };
  begun.permissions = permissions;
  const prior = await store.read(owner, conversationId, permissions);
  // Needs the past, so it can't move above store.read: the intent is judged from the prompt
  // together with what came before.
  const wantsFiles = (hasMail || dropbox) && requestIntent(prompt, prior) === 'import-files';
  const meant = previousPrompt(prompt, prior);
  // Takes a mail request for files and a word such as "all" or "every". "Download all files" is
  // whole, "finally download the plan" is not, as the word must stand alone. With Dropbox alone a
  // request is not whole.
  const isWhole = wantsFiles && hasMail && /\b(?:all|entire|everything|every|whole)\b/i.test(meant);
  const wantsBrief = isWhole && asksForBrief(meant);
  const wantsCrew = /\b(?:crew|contacts|team list)\b/i.test(meant);

  give(rules.currentTools);
  if (wantsFiles)
    give(
      rules.filePiece,
      ...(hasMail ? [documentTool] : []),
      isWhole ? wholePullTool({ needsBrief: wantsBrief, needsCrew: wantsCrew }) : pullTool,
    );
  const items = isList(context['items']) ? context['items'].map(fields) : [];
  // Uploading takes something on the board that has an asset; without one the tool would have
  // nothing to send.
  if (dropbox && items.some(({ assetId }) => assetId)) give(rules.uploadPiece, uploadTool);
  if (isWhole) give([rules.localTime(), rules.wholePull, ...(wantsBrief ? [rules.briefPiece] : [])].join(' '));

  // Extends begun itself instead of copying it, so whoever holds begun sees the run's results,
  // context and permissions change.
  const run: Run = Object.assign(begun, {
    permissions,
    request: {
      ...request,
      tools,
      instructions: texts.join(' '),
      ...(isWhole && { max_output_tokens: 12_000 }),
    },
    input: [...prior, { role: 'user', content }],
    ...{ meant, wantsWidget, wantsFiles, wantsBrief, wantsCrew },
    ...{ inventory: sourceInventory(), sources: sourceContext(), mail: mailGuard(mailOf(api)) },
    ...{ activity: [], warnings: [], folders: new Set(), failures: [], done: new Map() },
    ...{ reads: 0, repairs: 0, mustPropose: false },
  });
  // Comes last because scanFor takes the inventory, the mail access and the lists from the
  // finished run.
  if (isWhole) run.scan = scanFor(parts, run);
  return run;
}

/**
 * A verb followed within 100 characters by brief, overview or scope, as in "give me a short
 * overview", or one of the fixed phrases, which need no verb.
 */
const asksForBrief = (prompt: string): boolean =>
  /\b(?:give|summari[sz]e|create|build|prepare|provide)\b[\s\S]{0,100}?\b(?:brief|overview|scope)\b|project overview|project brief|whole shebang|my responsibilities/i.test(
    prompt,
  );

/**
 * A failed question counts as not linked, so trouble with Dropbox doesn't stop a request that may
 * not need it.
 */
const isDropboxLinked = (api: Api): Promise<boolean> =>
  ask(api, sourceRoutes.dropbox, {}).then(
    ({ linked }) => linked === true,
    () => false,
  );

/**
 * Any name other than the two listed reads a thread.
 */
const mailOf =
  (api: Api): Execute =>
  (name, args) =>
    name === 'search_email'
      ? searchMail(api, args)
      : name === 'read_email'
        ? readMail(api, args)
        : readThread(api, args);

/** Reads a message for the model: with import ids, and with what its documents say. */
function scanFor({ imports, native, progress }: Parts, run: Run): MailScan {
  // These are the run's own lists, not copies: what the callbacks push shows up in the reply.
  const { id, owner, activity, warnings, inventory, mail } = run;
  const seen = new Set<string>();
  return mailScan({
    execute: mail,
    async decorate(message) {
      // Decorated first, then inspected, and the inventory gets the result of both.
      const found = await imports.inspectDocuments(owner, imports.decorate(owner, message), { seen });
      inventory.add(found);
      const failed = found['documentWarnings'];
      // Documents that could not be read don't stop the scan; each becomes a warning that begins
      // with the document's name.
      for (const { name, message } of isList(failed) ? failed.map(fields) : [])
        warnings.push({ provider: 'document', message: `${name}: ${message}` });
      return found;
    },
    onRead: (message) => activity.push({ kind: 'read', id: String(message['id']) }),
    onSearch: (query, page) => activity.push(searched(query, page)),
    progress(news) {
      native.touch(id);
      progress(news);
    },
  });
}

/**
 * Counts what this page lists, and replyOf takes more than 0 as a find. An estimate that is
 * missing or no number becomes 0.
 */
export const searched = (query: string, page: Fields) => ({
  ...{ kind: 'search' as const, query },
  returned: listed(page).length,
  estimate: Number(page['estimate']) || 0,
});
