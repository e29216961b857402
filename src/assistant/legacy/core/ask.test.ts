import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Api } from '../../../cloud/core/api.ts';
import { type Fields, fields } from '../../../model/reading.ts';
import { fileStore, userSecrets } from '../../../platform/secrets.ts';
import type { ImportService } from '../../imported.ts';
import type { Native } from '../../native.ts';
import type { Ask } from '../requests.ts';
import { answerRequest } from './ask.ts';
import { type ConversationStore, conversationStore } from './store.ts';

let folder: string;
let store: ConversationStore;
/** What the model says next, and what it was sent. */
let script: (Fields[] | ((signal: AbortSignal) => Promise<Fields[]>))[];
let sent: Fields[];
/** What the board was asked to do, and how it answers. */
let executed: unknown[];
let refuses: boolean;
/**
 * Filled in by `ask`, so `stop.now()` aborts the request that was started last.
 */
const stop = { now: () => {} };

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'ask-'));
  store = conversationStore(join(folder, 'kept'), userSecrets(fileStore(join(folder, 'key'))));
  // `refuses` has to go back to false, since one test leaves it true.
  [script, sent, executed, refuses] = [[], [], [], false];
});
afterEach(() => rm(folder, { recursive: true }));

const items = [{ id: 'i1', assetId: 'a1', name: 'Lamp.png' }];
/**
 * A function that also has methods, as the code under test both calls the board and pauses or
 * resumes it.
 */
const native = Object.assign(
  async (_: string, boardKey: string, operation: string, args: Fields) => {
    if (operation === 'inspect') return { ok: true, value: { boardKey, revision: 1, data: { items } } };
    // Recorded before the answer is chosen, so refused plans are in the list too.
    executed.push(args['plan']);
    return refuses ? { ok: false, error: 'Locked.' } : { ok: true, value: { executed: true, result: 'Created.' } };
  },
  { touch: () => {}, pause: () => {}, resume: () => {} },
) as unknown as Native;

/** Everything is linked. In Dropbox there is one folder, "/Lamps". */
const api: Api = async (route, { body } = {}) => {
  // One body serves for the other routes: it says that an account is linked and that a mail search
  // found nothing.
  if (!String(route).endsWith('/files')) return Response.json({ linked: true, messages: [], estimate: 0 });
  const { path } = JSON.parse(String(body));
  // Any other path fails with status 409, which is how the tests get a folder that does not exist.
  if (path !== '/Lamps') throw Object.assign(new Error('path/not_found/'), { status: 409 });
  return Response.json({ entries: [], cursor: null });
};

function ask(prompt: string, more: Partial<Ask> = {}) {
  const controller = new AbortController();
  stop.now = () => controller.abort();
  const asked = { conversationId: 'stairs', prompt, board: true, email: false, live: true, boardKey: 'stairs' };
  // Takes the place of fetch. The body is parsed from its JSON, so `sent` holds the input as it
  // was in that pass, untouched by what is added later.
  const play: typeof fetch = async (_, init) => {
    sent.push(JSON.parse(String(init!.body)));
    // Once the script is used up, the model just says "Nothing more.", so a request that goes on
    // longer than planned still comes to an end.
    const next = script.shift() ?? [say('Nothing more.')];
    return Response.json({ output: typeof next === 'function' ? await next(init!.signal!) : next });
  };
  return answerRequest(
    { native, api, store, fetch: play, imports: { preview: () => [] } as unknown as ImportService, progress: () => {} },
    {
      ...{ id: 'run', asked: { ...asked, preview: false, ...more }, signal: controller.signal },
      model: { provider: 'openai', key: 'sk-key', model: 'large' },
      getOwner: async () => 'mara',
    },
  );
}

let last = 0;
const say = (text: string): Fields => ({
  type: 'message',
  role: 'assistant',
  content: [{ type: 'output_text', text }],
});
/**
 * Each call made here gets an id of its own, so two equal plans differ by call id and must be
 * recognised by their content.
 */
const call = (name: string, args: object): Fields => ({
  ...{ type: 'function_call', call_id: `c${++last}`, name, arguments: JSON.stringify(args) },
});
const note = { summary: 'A note', actions: [{ kind: 'note', text: 'Brass' }] };
const propose = (plan: object = note) => call('propose_canvas_actions', plan);
/** What the model was told last. */
const told = (): Fields => {
  // The answer to a call stands in `output`, a correction without a call in `content`. Both are
  // JSON.
  const { output, content } = fields((sent.at(-1)!['input'] as Fields[]).at(-1));
  return JSON.parse(String(output ?? content));
};
const failure = (error: unknown) => fields(fields(error)['failure']);
const turns = async () => (await store.transcript('mara', 'stairs', {})).turns;

// Three passes: the first plan is carried out, the second is recognised and only answered, the
// text ends the request. The store is written to after the plan and again at the end, yet one turn
// results, as both carry the same run id.
test('a plan that comes twice is carried out once', async () => {
  script.push([propose()], [propose()], [say('There it is.')]);
  const reply = await ask('Add a note');
  expect(reply).toMatchObject({ text: 'There it is.', executionResults: [{ result: 'Created.' }] });
  expect(executed).toEqual([note]);
  expect(told()).toMatchObject({ ok: true, value: { alreadyExecuted: true } });
  expect(await turns()).toMatchObject([{ answer: 'There it is.', outcome: 'Created.' }]);
});

test('the model may correct what was refused, and not without end', async () => {
  const wrong = propose({ summary: 'A hole', actions: [{ kind: 'dig' }] });
  script.push([wrong], [propose()], [say('Done.')]);
  expect(await ask('Add a note')).toMatchObject({ text: 'Done.' });
  // A live request allows four corrections, so the fifth wrong plan ends it. The empty script
  // afterwards shows that all five were asked for.
  script.push([wrong], [wrong], [wrong], [wrong], [wrong]);
  await expect(ask('Add a note')).rejects.toMatchObject({ failure: { details: 'Unsupported AI action.' } });
  expect(script).toEqual([]);

  // Now the plans are valid but the board refuses them. That is counted apart from corrections,
  // and the fourth refusal ends the request with the board's last error.
  refuses = true;
  for (let at = 0; at < 4; at++) script.push([propose({ ...note, actions: [{ kind: 'note', text: `${at}` }] })]);
  const error = await ask('Add a note').catch((error) => error);
  expect(failure(error)['details']).toBe('Several native attempts could not complete. Locked.');
});

test('stopped in the middle, it says what was done, and the conversation knows it', async () => {
  script.push([propose()], async (signal) => {
    // Aborts while the second answer is awaited, after the first plan has been carried out.
    // Whatever error follows is then reported as 'stopped'.
    stop.now();
    signal.throwIfAborted();
    return [];
  });
  const error = await ask('Add a note').catch((error) => error);
  expect(failure(error)).toMatchObject({ code: 'stopped', completed: ['Created.'] });
  const [turn] = await turns();
  expect(turn!.answer).toMatch(/^Completed before this request stopped: Created\.\nI could not finish this request\./);
});

// `live` is still true here; `preview` overrides it, so the plan comes back with an id and the
// board is left alone.
test('a preview is only proposed', async () => {
  script.push([propose()]);
  expect(await ask('Preview a note', { preview: true })).toMatchObject({ plan: note, proposalId: expect.any(String) });
  expect(executed).toEqual([]);
});

test('with Gmail it has to search first, and files are brought, not described', async () => {
  script.push([say('Your inbox is empty.')]);
  const error = await ask('What is new in my inbox?', { email: true }).catch((error) => error);
  // No search was made and no Gmail warning was noted, so the general message is used.
  expect(failure(error)['details']).toBe('The Assistant did not search Gmail. Please retry.');
  expect(sent[0]!['tool_choice']).toMatchObject({ name: 'search_email' });

  // The search is done this time, but a text is no answer to a wish for files. The correction goes
  // back as a user message, and the next pass is forced to the import tool.
  script.push([call('search_email', { query: 'lamp', pageToken: null })], [say('Here are some links.')]);
  await ask('Download the PDFs from my emails', { email: true }).catch(() => {});
  expect(told()).toMatchObject({ error: expect.stringContaining('returned only text'), sourceDecisions: {} });
  expect(sent.at(-1)!['tool_choice']).toMatchObject({ name: 'propose_project_imports' });
});

test('nothing is uploaded to a folder that the model has made up', async () => {
  const upload = (folder: string) =>
    call('propose_dropbox_uploads', { summary: 'Lamps', uploads: [{ assetIds: ['a1'], folder }] });
  // Looking at a folder is not enough: the listing of "/Chairs" failed, so it does not count as
  // known.
  script.push([call('inspect_dropbox_root', { path: '/Chairs' })], [upload('/Chairs')]);
  await ask('Send the lamp to Dropbox').catch(() => {});
  expect(told()['error']).toMatch(/^Inspect the Dropbox root/);

  script.push([call('inspect_dropbox_root', { path: '/Lamps' })], [upload('/Lamps')]);
  await ask('Send the lamp to Dropbox').catch(() => {});
  // The folder is known. What is missing is the file, which nobody has on this computer.
  expect(told()['error']).toBe('An upload original is unavailable on this computer.');
});

test('it can’t look around for ever', async () => {
  // Nine passes with ten searches each stay well below the 24 passes allowed, so it must be the
  // limit on searches that ends the request.
  for (let at = 0; at < 9; at++)
    script.push(Array.from({ length: 10 }, () => call('query_board', { collection: 'items' })));
  const error = await ask('How many lamps are there?').catch((error) => error);
  expect(failure(error)['details']).toBe('Board search limit reached. Narrow the search.');
});
