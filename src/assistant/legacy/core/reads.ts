// Answers what the model only wants to look at: the board, mails, documents and folders. What can't be read is told to the
// model as such, and the request goes on.

import { sentence } from '../../../bridge/bridge.ts';
import type { Api } from '../../../cloud/core/api.ts';
import { demand, type Fields, fields, isList } from '../../../model/reading.ts';
import { queryBoard } from '../../board-query.ts';
import { capabilities } from '../../capabilities.ts';
import { dropboxTools, lookIntoDropbox } from '../../core/sources/dropbox.ts';
import { deferred, retryBoardSearch } from '../instructions.ts';
import { dropboxRead, gmailRead, type Read } from '../read-failure.ts';
import { type Call, callsIn, inspect, outputOf, type Parts, type Run } from './run.ts';
import { searched } from './set-up.ts';

/**
 * Counted over the whole request and over all reading tools together: the 80th read still passes,
 * the 81st ends in the reader's limit sentence.
 */
const most = 80;

type Reader = {
  /** Said when the request has read too much. */
  readonly limit: string;
  /**
   * What this resolves to is written as JSON into the call's output. A rejection instead ends
   * answerReads before anything is added to the input.
   */
  read(parts: Parts, run: Run, call: Call): Promise<unknown>;
};

/**
 * Throws where the model wrote invalid JSON. Called inside orFailure, that too becomes an answer
 * the model can correct.
 */
const argumentsOf = (call: Call): Fields => fields(JSON.parse(call.arguments));

const readers: Readonly<Record<string, Reader>> = {
  read_project_document: {
    limit: 'Document-read limit reached.',
    read: async (_, { sources }, call) => orFailure(async () => sources.read(argumentsOf(call))),
  },
  list_app_capabilities: {
    limit: 'App inspection limit reached.',
    read: async (_, { context }) => capabilities(context),
  },
  query_board: {
    limit: 'Board search limit reached. Narrow the search.',
    read: (parts, run, call) =>
      orFailure(async () => {
        // Live plans may have changed the board since the context was taken, so it is fetched
        // again before the query.
        if (run.isLive) await inspect(parts, run);
        return queryBoard(run.context, argumentsOf(call));
      }, retryBoardSearch),
  },
};

const limit = 'This request reached its email-read limit. Narrow your search.';
const mailNames = ['search_email', 'read_email'];
const dropboxNames: readonly string[] = dropboxTools.map(({ name }) => name);

/**
 * Undefined means the call is no read. The capabilities count as one only in a live request. As
 * the name comes from the model, hasOwn keeps a name like "toString" from finding something
 * inherited.
 */
function readerOf({ name }: Call, { isLive }: Run): Reader | undefined {
  if (mailNames.includes(name)) return { limit, read: readMail };
  if (dropboxNames.includes(name)) return { limit, read: readDropbox };
  return name === 'list_app_capabilities' && !isLive
    ? undefined
    : Object.hasOwn(readers, name)
      ? readers[name]
      : undefined;
}

async function orFailure(work: () => Promise<unknown>, instruction?: string): Promise<unknown> {
  try {
    // The await is needed: a promise returned bare would reject outside this try.
    return await work();
  } catch (error) {
    return { ok: false, error: sentence(error), ...(instruction && { instruction }) };
  }
}

/** Answers false where the model doesn't want to look at anything. */
export async function answerReads(parts: Parts, run: Run, output: readonly Fields[]): Promise<boolean> {
  const calls = callsIn(output);
  // Without a single read nothing has been touched, so the caller can treat the same output as a
  // final answer. With one, every call is answered here: next to a read_email, a
  // propose_project_imports is told it was not executed.
  if (!calls.some((call) => readerOf(call, run))) return false;
  const answers: Fields[] = [];
  for (const call of calls) {
    const reader = readerOf(call, run);
    // No model takes a call without its output.
    if (!reader) answers.push(outputOf(call, { executed: false, message: deferred }));
    else {
      // Counts before reading, so a read that fails is counted as well.
      demand(++run.reads <= most, reader.limit);
      answers.push(outputOf(call, await reader.read(parts, run, call)));
    }
  }
  // The calls go in ahead of their outputs, and both only once the loop is through; an error on
  // the way leaves the input as it was.
  run.input.push(...output, ...answers);
  return true;
}

/**
 * With a scan, searches and reads go through it, and its callbacks from scanFor record the
 * activity and fill the inventory. The lines after the scan's return do the same for single mails,
 * so a step is not recorded twice.
 */
async function readMail({ imports }: Parts, run: Run, call: Call): Promise<unknown> {
  const { permissions, scan, mail, owner, wantsFiles, inventory, activity, sources } = run;
  demand(permissions.email, 'Email access was not enabled for this request.');
  const args = argumentsOf(call);
  const isSearch = call.name === 'search_email';
  const found = await gmailRead(
    async (name, args) => {
      if (!scan) return mail(name, args);
      return isSearch ? scan.search(args as { query: string }) : scan.read(String(args['id']));
    },
    call.name,
    args,
  );
  if (!found.ok) return warned(run, found);
  const { value } = found;
  if (scan) return sources.present(value, { full: !isSearch });
  if (isSearch) {
    activity.push(searched(String(args['query']), value));
    return value;
  }
  const message = imports.decorate(owner, value);
  if (wantsFiles) inventory.add(message);
  activity.push({ kind: 'read', id: String(args['id']) });
  return sources.present(message, { full: true });
}

async function readDropbox({ api, imports }: Parts, run: Run, call: Call): Promise<unknown> {
  const { permissions, folders, owner, wantsFiles, inventory } = run;
  demand(permissions.dropbox, 'Link Dropbox first.');
  const args = argumentsOf(call);
  const found = await dropboxRead(lookInto(api), call.name, args);
  if (!found.ok) return warned(run, found);
  const { entries, folders: named, failures } = found.value;
  // The answer names a folder that isn't there as well as one that is.
  const missing = listOf(failures).map(({ path }) => path);
  const inside = listOf(entries).flatMap(({ kind, path }) => (kind === 'folder' ? path : []));
  // These are the folders proposalOf accepts for uploads. Asked for "/A", with a folder "/A/B"
  // inside and a failure at "/A/C", the set gains "/A" and "/A/B" but not "/A/C".
  for (const path of [args['path'], ...inside, ...(isList(named) ? named : [])])
    if (!missing.includes(path)) folders.add(path);
  // The folders are noted before this, since uploads need them even where no files are to be
  // brought.
  if (!wantsFiles || !entries) return found.value;
  const listing = imports.dropbox(owner, found.value);
  inventory.add(listing);
  return listing;
}

const lookInto = (api: Api) => async (name: string, args: Fields) => ({ ...(await lookIntoDropbox(api, name, args)) });

const listOf = (value: unknown): readonly Fields[] => (isList(value) ? value.map(fields) : []);

/**
 * One failure goes two ways: to the user among the reply's warnings, and back to the model as the
 * output of its call.
 */
function warned({ warnings }: Run, failed: Extract<Read, { ok: false }>): Read {
  warnings.push(failed.error);
  return failed;
}
