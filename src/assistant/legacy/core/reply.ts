// Makes an answer for the user of what the model has said in the end, or refuses it with a sentence for the model to correct.

import { randomUUID } from 'node:crypto';
import { requestedKinds } from '../../../imports/acquisition-policy.ts';
import { findAsset } from '../../../media/core/assets.ts';
import { demand, type Fields, isText } from '../../../model/reading.ts';
import { parseResponse } from '../../model-request.ts';
import type { Plan } from '../../plan/plan.ts';
import { type PullPlan, parsePull } from '../pull.ts';
import type { Reply } from '../requests.ts';
import { parseUploads, previewUploads } from '../uploads.ts';
import { callsIn, type Parts, type Run } from './run.ts';

/**
 * Either text or a plan. The plan of type never lets replyOf read said.plan without first telling
 * the two apart.
 */
type Said = Pick<Reply, 'skippedSources'> & ({ text: string; plan?: never } | { plan: Plan & Partial<PullPlan> });

/**
 * Compares what the user wants with what the run has done, then parses the answer and checks the
 * plan itself. The proposalId is made last, so a refused answer doesn't get one.
 */
export function replyOf(parts: Parts, run: Run, output: readonly Fields[]): Reply {
  const { activity, warnings, scan, wantsFiles, wantsWidget, permissions, results } = run;
  const calls = callsIn(output);
  demand(calls.length < 2, 'Return one proposal containing all requested uploads.');
  const hasFound = activity.some((step) => step.kind === 'search' && step.returned > 0);
  const hasRead = activity.some(({ kind }) => kind === 'read');
  const pull = calls.find(({ name }) => name === 'propose_project_imports');
  if (wantsFiles) {
    // Fails only where all of this holds: email is permitted, files are proposed, a search
    // returned something and no mail was read. Three hits and no read are refused; a search with
    // no hits passes.
    demand(
      !permissions.email || !pull || !hasFound || hasRead,
      'Read the matching emails before proposing files or declaring that no project files are available.',
    );
    // Plans already carried out count as well, so a closing text after them is accepted.
    demand(
      !!pull || results.length > 0,
      'File download request returned only text or board edits. Use propose_project_imports with real current source importIds; do not substitute notes.',
    );
  }

  const said = saidIn(run, output);
  const coverage = scan?.summary();
  // A scan without a single recorded query has nothing to report. If an account has to be
  // reconnected, that warning says more than the general sentence and is thrown instead.
  if (coverage && !coverage.queries.length)
    throw new Error(
      warnings.find(({ requiresReconnect }) => requiresReconnect)?.message ??
        'The complete email scan did not finish. Retry the search; no complete project pull can be claimed.',
    );
  // Once something has been carried out, the last answer may be plain text without a widget.
  if (wantsWidget && !results.length) requireWidget(said.plan, run.asked.prompt);
  const failed = [...(coverage?.failures ?? []), ...(coverage?.threadFailures ?? [])];
  // The proposal is spread last on purpose: its plan, with the note on a partial scan in the
  // summary, replaces the one from said.
  return {
    ...said,
    emailActivity: activity,
    retrievalWarnings: [...warnings, ...failed.map(({ message }) => ({ provider: 'gmail', message }))],
    ...(coverage && { emailCoverage: coverage }),
    ...(wantsWidget && {
      workflow: {
        kind: 'create-widget',
        message: 'Widget ready. Linked accounts will only be used when you run its button.',
      },
    }),
    ...(said.plan && proposalOf(parts, run, said.plan)),
  };
}

function saidIn(run: Run, output: readonly Fields[]): Said {
  // Looking at the first call is enough, because replyOf has refused two or more. Without a call,
  // or with one of another name, the output is parsed as an ordinary response.
  const [call] = callsIn(output);
  if (call?.name === 'propose_project_imports') {
    const { scan, inventory, wantsBrief, wantsCrew, meant } = run;
    return parsePull(call.arguments, inventory.sources, {
      ...{ allOriginals: !!scan, brief: wantsBrief, crew: wantsCrew, downloadTypes: requestedKinds(meant) },
      ...(scan && { messages: scan.messages }),
    });
  }
  if (call?.name === 'propose_dropbox_uploads') return { plan: parseUploads(call.arguments) };
  return parseResponse('openai', { output });
}

function requireWidget(plan: Plan | undefined, prompt: string): void {
  // The length is checked first because every is true for an empty list.
  demand(
    !!plan?.actions.length && plan.actions.every(({ kind }) => kind === 'widget'),
    'Create a widget proposal with its button code, not a file import or email summary.',
  );
  // Matches quillfen.request, also with spaces around the dot, and quillfen['request'] with either
  // quote, as long as both quotes are the same.
  const asks = /quillfen\s*(?:\.\s*request|\[\s*(['"])request\1\s*\])/;
  demand(
    !/gmail|dropbox|email|linked account/i.test(prompt) || plan.actions.every(({ js }) => isText(js) && asks.test(js)),
    'Create the linked-account widget button using window.quillfen.request.',
  );
}

/** What the user sees of a plan before it is carried out. */
function proposalOf({ imports }: Parts, run: Run, plan: Plan & Partial<PullPlan>): Partial<Reply> {
  const { owner, folders, context, scan } = run;
  // A file may be used by several actions; the set made of these ids below lets it appear once in
  // the preview.
  const ids = plan.actions.flatMap(({ kind, importIds }) => (kind === 'import-media' ? (importIds as string[]) : []));
  const reasons = new Map(plan.reviewSources?.map(({ importId, reason }) => [importId, reason]));
  const importPreview = imports.preview(owner, [...new Set(ids)]).map((file) => {
    const reviewReason = reasons.get(file.id);
    return { ...file, ...(reviewReason && { reviewReason }) };
  });
  // The set starts empty with each request and is filled by readDropbox, so a folder seen in an
  // earlier request has to be looked at again.
  demand(
    plan.actions.every(({ kind, folder }) => kind !== 'dropbox-upload' || folders.has(folder)),
    'Inspect the Dropbox root or list/search folders in this request before proposing uploads. Copy existing destination paths from those results; the user should not need to provide each exact location.',
  );
  // Without a scan nothing can be partial. A scan that read 40 of 52 puts "Partial scan: 40 of 52
  // emails read. " before the summary.
  const { complete, read, matched } = scan?.summary() ?? { complete: true };
  const partial = complete ? '' : `Partial scan: ${read} of ${matched} emails read. `;
  return {
    plan: { ...plan, summary: partial + plan.summary },
    ...(importPreview.length && { importPreview }),
    uploadPreview: previewUploads(plan, context, findAsset),
    proposalId: randomUUID(),
  };
}
