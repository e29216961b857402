/*
 * Tests the assistant's routes and pages end to end, with a real service on one side and a
 * scripted model on the other. Before a test both are started afresh, and the test reaches them as
 * the owner Mara or the member Ilse, through pages or typed routes. The model answers "Yes."
 * unless a test has queued something with next or fails, and it records what it was asked, so
 * tests can check what left the service as well as what came back. Time comes from a shared
 * variable that tests move forward. Most tests call setUp first, since without a model calls are
 * refused.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ScriptedModel, startModel } from '../../../tests/model.ts';
import { startTestService, type TestMember, type TestService, visit } from '../../../tests/service.ts';
import { ask } from '../../cloud/core/ask.ts';
import { type Allowance, assistantRoutes, type Budget, type CallKind } from '../routes.ts';

const key = 'sk-northlight-0123456789';
/**
 * Months count from 0, so 5 is June. The day lies well inside the month, so a step of two days
 * doesn't begin a new allowance.
 */
const june = new Date(2026, 5, 10).getTime();

let model: ScriptedModel;
let service: TestService;
let mara: TestMember;
let ilse: TestMember;
let now = june;
beforeEach(async () => {
  // The service reads this variable through a closure, so assigning to it moves the service's
  // clock at once. It is put back here because some tests leave it days or weeks ahead.
  now = june;
  [model, service] = await Promise.all([startModel({ play: () => ['Yes.'] }), startTestService({ now: () => now })]);
  mara = service.member('Mara');
  ilse = service.member('Ilse');
});
afterEach(() => Promise.all([model.stop(), service.stop()]));

/** The page's text after "Save and try it", or where it leads. */
async function enter(form: Record<string, string> = {}): Promise<string> {
  // The form is spread last, so a test can replace an entry or blank it: { key: '' } enters no key
  // at all.
  const { to, text } = await visit(mara, '/assistant', { address: model.address, model: 'large-2', key, ...form });
  // A redirect has no page worth reading, so its target is returned instead. The s flag lets the
  // match run over line breaks to the end of the page.
  return to || /<main>.*/s.exec(text)![0];
}

async function setUp(form: Record<string, string> = {}): Promise<void> {
  expect(await enter(form)).toBe('/assistant?works=model');
  // Entering a model already asks it a question. That request is cleared away so that tests can
  // count from zero.
  model.requests.length = 0;
}

const status = (member: TestMember): Promise<Allowance> => ask(member, assistantRoutes.status, {});

/**
 * Turn and conversation stay the same throughout, so calls of one member are told apart by callId
 * alone. Reusing an id means repeating that call.
 */
const respond = (member: TestMember, callId: string, response: object = { input: 'Hello' }, kind: CallKind = 'main') =>
  ask(member, assistantRoutes.respond, {
    body: { callId, turnId: 'r1', conversationId: 'c1', kind, response: { ...response } },
  });

/**
 * One million microdollars are one dollar. With capabilities 3 a member may make main calls; a
 * test below shows that 1 lets only basic ones through.
 */
const everything: Budget = { monthlyMicrousd: 1_000_000, capabilities: 3 };
/**
 * The revision is fetched right before the change, because one that is out of date is refused with
 * 409.
 */
const openToAll = async (budget = everything) =>
  ask(mara, assistantRoutes.allow, { body: { ...budget, revision: (await status(mara)).settings.revision } });

test('without a model, everybody learns who can enter one', async () => {
  const sentence = 'No model is set up yet. Enter one in Home, under Assistant.';
  expect(await status(mara)).toMatchObject({ owner: true, kestleAccess: true, configured: false, missing: sentence });
  await expect(respond(mara, 'r1-1')).rejects.toMatchObject({ status: 503, message: sentence });
  await expect(respond(ilse, 'r1-1')).rejects.toThrow('No model is set up yet. Mara can enter one.');
});

test('only the owner names the model', async () => {
  expect((await visit(ilse, '/assistant', { address: model.address, model: 'm' })).status).toBe(403);
  // The refusal has to come from who asks, not from what is asked: the body itself is well formed.
  await expect(ask(ilse, assistantRoutes.allow, { body: { ...everything, revision: 1 } })).rejects.toThrow('owner');
  expect((await visit(ilse, '/account')).text).not.toContain('/assistant');
});

test('the page says what is wrong, and keeps what was entered', async () => {
  const refused = (status: number, message: string, code = ''): Promise<string> => {
    // The failure has to be queued before the form is sent, since the service asks the model while
    // it handles the form.
    model.fails(status, message, { code });
    return enter();
  };
  // Each row holds a function, not a promise, so an attempt starts only when the loop reaches it.
  // Started together, they could take each other's queued failures.
  const troubles: [() => Promise<string>, string][] = [
    [() => enter({ address: 'http://127.0.0.1:9/v1' }), 'Nobody answers here.'],
    [() => enter({ address: 'large 2' }), 'Enter the address of a model.'],
    [() => enter({ 'read basic': 'much' }), 'Enter prices as numbers.'],
    [() => enter({ key: 'sk-…6789' }), 'This is no whole key.'],
    [() => refused(404, ''), 'This address answers, but not as a model does.'],
    [() => refused(401, `Incorrect API key provided: ${key}`), 'This key was refused.'],
    [() => refused(429, 'You exceeded your current quota', 'insufficient_quota'), 'The key is right, but its account'],
    [() => refused(404, 'The model `large-2` does not exist', 'model_not_found'), 'There is no model “large-2”'],
    [() => refused(503, 'Overloaded'), 'The model is busy.'],
    [() => refused(200, 'Overloaded', 'server_error'), 'The model is busy.'],
    [() => refused(400, 'Unsupported region'), 'The model refused the first question: Unsupported region'],
  ];
  for (const [page, sentence] of troubles) {
    const text = await page();
    expect(text).toContain(sentence);
    expect(text).toContain('value="large-2"');
    // The row with status 401 has the provider repeat the whole key in its message, so this also
    // proves that such messages aren't shown as they come.
    expect(text).not.toContain(key);
  }
});

test('a key is kept where nobody can read it, and goes to no other provider', async () => {
  await setUp();
  expect((await visit(mara, '/assistant')).text).not.toContain(key);
  // SQLite may still hold recent writes in the -wal file, so looking at the main file alone could
  // miss a key stored in plain text.
  const stored = ['service.sqlite', 'service.sqlite-wal'].map((name) => readFileSync(join(service.folder, name)));
  expect(Buffer.concat(stored).includes(key)).toBe(false);

  // A blank key stands for the stored one as long as the address stays the same. With another
  // address it stays blank, or the key would be handed to a different provider.
  await enter({ key: '' });
  expect(model.requests.at(-1)?.key).toBe(key);
  const other = await startModel({ play: () => ['Yes.'] });
  await enter({ key: '', address: other.address });
  expect(other.requests.at(-1)?.key).toBe('');
  // afterEach stops only the shared model, so this second one is stopped by hand.
  await other.stop();
});

test('a slip in the address takes the model away from nobody', async () => {
  await setUp();
  // Neither failed attempt may replace what is stored. The call at the end proves it: it still
  // reaches the first model, with the first key.
  expect(await enter({ address: 'http://127.0.0.1:9/v1', key: '' })).toContain('Nobody answers here.');
  model.fails(401, 'Incorrect API key');
  expect(await enter({ key: 'sk-wrong' })).toContain('This key was refused.');
  await respond(mara, 'r1-1');
  expect(model.requests.at(-1)?.key).toBe(key);
});

test('each kind of call has its model, and nothing else of the provider', async () => {
  await setUp({ 'model basic': 'small-2' });
  const tools = [{ type: 'function', name: 'inspect_board' }, { type: 'code_interpreter' }];
  // Asks for more than a member may decide: storing, streaming and a model of its own choice. The
  // service has to overrule all three.
  const response = { input: 'Hello', instructions: 'Be brief', tools, store: true, stream: true, model: 'dearest' };
  model.next('Hi.');
  const answer = await respond(mara, 'r1-1', { ...response, previous_response_id: 'resp_9', background: true });
  expect(answer.response).toMatchObject({ status: 'completed', output: [{ content: [{ text: 'Hi.' }] }] });
  const common = { input: 'Hello', instructions: 'Be brief', store: false, stream: false, key };
  // toEqual fails on additional fields, so previous_response_id and background must be gone too.
  // Of the tools only the function is left, as code_interpreter would run at the provider.
  expect(model.requests.pop()).toEqual({ ...common, input: expect.anything(), model: 'large-2', tools: [tools[0]] });
  await respond(mara, 'r1-2', response, 'basic');
  // The basic call goes to the other model and carries no tools, although the same ones were asked
  // for.
  expect(model.requests.pop()).toEqual({ ...common, input: expect.anything(), model: 'small-2' });
});

/**
 * An address inside a private network stands for whatever a model's host could be made to fetch.
 */
const near = 'http://192.168.0.1/';
const shown = { type: 'input_image', image_url: 'data:image/png;base64,AA==' };
const said = (...content: object[]) => [{ role: 'user', content }];

test('a model is sent texts and whole pictures and files, and nothing that it would fetch', async () => {
  await setUp();
  // The address may appear as plain text or within a function's arguments, because there it is
  // only read. Pictures and files carry their whole content in data URLs.
  const input = [
    { type: 'message', role: 'user', content: [{ type: 'input_text', text: near }, shown] },
    { type: 'reasoning', summary: [{ type: 'summary_text', text: 'So' }], encrypted_content: 'x' },
    { type: 'function_call', call_id: 'c1', name: 'look', arguments: `{"url":"${near}"}` },
    { type: 'function_call_output', call_id: 'c1', output: [shown, { type: 'input_text', text: 'Oak' }] },
    { type: 'message', role: 'assistant', content: [{ type: 'output_text', text: 'Oak', annotations: [] }] },
    { role: 'user', content: 'Thanks' },
    ...said({ type: 'input_file', filename: 'a.pdf', file_data: 'data:application/pdf;base64,AA==' }),
  ];
  await respond(mara, 'r1-1', { input });
  expect(model.requests.pop()).toMatchObject({ input });

  // Tries the address in many disguises: behind a space, wrapped in an object or array, nested in
  // tool output, reasoning or instructions, and as a $ref in a schema. A check of image_url at the
  // top level alone would let many of them through.
  const refused: object[] = [
    { input: said({ type: 'input_image', image_url: near }) },
    { input: said({ type: 'input_image', image_url: ` ${near}` }) },
    { input: said({ type: 'input_image', image_url: { url: near } }) },
    { input: said({ type: 'input_image', image_url: [near] }) },
    { input: said({ type: 'image_url', image_url: { url: near } }) },
    { input: said({ type: 'image', source: { type: 'url', url: near } }) },
    { input: said({ type: 'input_file', file_url: near }) },
    { input: said({ type: 'input_file', file_data: near }) },
    { input: said({ type: 'input_audio', input_audio: { data: near } }) },
    { input: [said({ type: 'input_image', image_url: near })] },
    { input: said([shown, { type: 'input_image', image_url: near }]) },
    { input: [{ type: 'function_call_output', call_id: 'c', output: [{ type: 'input_image', image_url: near }] }] },
    { input: [{ type: 'function_call_output', call_id: 'c', output: { type: 'input_image', image_url: near } }] },
    { input: [{ type: 'reasoning', summary: [], content: [{ type: 'input_image', image_url: near }] }] },
    { input: [{ type: 'computer_call_output', call_id: 'c', output: { type: 'screenshot', image_url: near } }] },
    { input: [{ type: 'item_reference', id: 'msg_1' }] },
    { input: 'Hello', instructions: said({ type: 'input_image', image_url: near }) },
    { input: 'Hello', text: { format: { type: 'json_schema', schema: { items: { $ref: near } } } } },
    { input: 'Hello', tools: [{ type: 'function', name: 'a', parameters: { anyOf: [{ $ref: near }] } }] },
  ];
  // Every request gets its own callId, so none is taken for a repeat of another. The second
  // argument of expect prints the request that failed.
  for (const [at, request] of refused.entries())
    await expect(respond(mara, `r2-${at}`, request), JSON.stringify(request)).rejects.toMatchObject({ status: 400 });
  // Holds only because the accepted request was popped above: refusals must come before the model
  // is asked.
  expect(model.requests).toEqual([]);

  // These say nothing without what is left out.
  const left: object[] = [
    { input: said({ ...shown, file_id: 'file-1', IMAGE_URL: near }) },
    { input: [{ id: 'msg_1', role: 'user', content: 'Hello', source: { url: near } }] },
    { input: 'Hello', prompt: { id: 'p' }, conversation: 'c', reasoning: { effort: 'low', source: { url: near } } },
    {
      input: 'Hello',
      tools: [
        { type: 'mcp', server_url: near },
        { type: 'function', name: 'a', server_url: near },
      ],
    },
  ];
  for (const [at, request] of left.entries()) await respond(mara, `r3-${at}`, request);
  expect(model.requests).toHaveLength(left.length);
  // Being answered isn't enough. The text of what the model received shows that the extra fields
  // were dropped, not passed along.
  expect(JSON.stringify(model.requests)).not.toMatch(/192\.168|file-1|msg_1|"prompt"|"conversation"/);
});

test('a call is answered and paid for once, whoever hangs up', async () => {
  await setUp({ 'read main': '2.5', 'written main': '10' });
  await openToAll();
  let release = () => {};
  // The executor runs at once, so release is the real resolver from here on. Until it is called
  // the model keeps its answer back, which leaves time to hang up and repeat.
  const gate = new Promise<void>((resolve) => (release = resolve));
  model.next(async () => {
    await gate;
    return ['One.'];
  });
  const { path } = assistantRoutes.respond;
  await service.diagnose('rules', { method: 'POST', path, count: 4, effect: { hangUp: 'before' } });
  await expect(respond(ilse, 'r1-1')).rejects.toThrow();
  const hungUp = new AbortController();
  // Calls the route directly, because this request needs a signal by which it can be aborted
  // midway.
  const lost = ilse(path, {
    method: 'POST',
    signal: hungUp.signal,
    body: JSON.stringify({ callId: 'r1-1', kind: 'main', response: { input: 'Hello' } }),
  });
  // Waits until the model has been asked, so the abort hits a call that is already under way and
  // not one that never began.
  await expect.poll(() => model.requests.length).toBe(1);
  hungUp.abort();
  await expect(lost).rejects.toThrow();
  // Both repeats are sent while the model still holds back. They have to join the running call, as
  // a second request would be paid for again.
  const repeats = [respond(ilse, 'r1-1'), respond(ilse, 'r1-1')];
  release();
  const [first, second] = await Promise.all(repeats);
  expect(first).toEqual(second);
  expect(await respond(ilse, 'r1-1')).toEqual(first);
  expect(model.requests).toHaveLength(1);
  // 1000 tokens read and 100 written.
  expect(await status(ilse)).toMatchObject({ usedMicrousd: 3500, allowanceMicrousd: 1_000_000, remainingPercent: 100 });
  // It is the member's own.
  model.next('Two.');
  expect(await respond(mara, 'r1-1')).not.toEqual(first);

  now += 2 * 24 * 60 * 60 * 1000;
  await respond(ilse, 'r2-1');
  // After two days the answer is no longer kept. Its id is refused with 410 instead of being asked
  // and paid for anew.
  await expect(respond(ilse, 'r1-1')).rejects.toMatchObject({ status: 410 });
});

test('a full disk costs nobody anything', async () => {
  await setUp();
  // Replaces the getter itself, so the service sees 1000 free bytes whenever it looks. The spy is
  // taken off again before the last call.
  const disk = vi.spyOn(service.service.files, 'disk', 'get').mockReturnValue({ free: 1000, size: 1e9 });
  await expect(respond(mara, 'r1-1')).rejects.toThrow('The disk of the online service is full.');
  expect(model.requests).toEqual([]);
  disk.mockRestore();
  // The same callId works now, so the refusal wasn't recorded as that call's answer.
  await respond(mara, 'r1-1');
});

test('members get what the owner allows', async () => {
  await setUp({ 'read main': '500' });
  // Turns success into 200 and a refusal into its status, so that both can be compared as numbers.
  // An omitted kind falls back to main.
  const answered = (member: TestMember, callId: string, kind?: CallKind): Promise<number> =>
    respond(member, callId, undefined, kind).then(
      () => 200,
      ({ status }) => status,
    );
  expect(await answered(ilse, 'a')).toBe(403);
  expect((await status(ilse)).missing).toContain('Mara hasn’t opened');
  const { revision } = (await status(mara)).settings;
  const form = { dollars: '1,00', capabilities: '1', revision: String(revision) };
  // The refused amount changes nothing, so the same revision is still good for the next form.
  // There "1,00" with a comma counts as one dollar.
  expect((await visit(mara, '/assistant/members', { ...form, dollars: '21' })).text).toContain('between $0 and $20');
  expect(await visit(mara, '/assistant/members', form)).toMatchObject({ to: '/assistant' });
  expect(await answered(ilse, 'a')).toBe(403);
  expect(await answered(ilse, 'a', 'basic')).toBe(200);
  await openToAll();
  expect((await status(ilse)).missing).toBeUndefined();
  expect(await answered(ilse, 'b')).toBe(200);
  // A call reads 1000 tokens at 500 microdollars each, which is 500,000. This second one uses up
  // the million.
  expect(await answered(ilse, 'c')).toBe(200);
  expect(await status(ilse)).toMatchObject({ remainingPercent: 0, unlimited: false, members: [] });
  // What was answered stays so.
  expect(await answered(ilse, 'c')).toBe(200);
  expect(await answered(ilse, 'd')).toBe(429);
  expect(await answered(mara, 'd')).toBe(200);

  const bram = service.member('Bram');
  // Bram hasn't asked for anything yet and is refused all the same: members without a grant draw
  // on one common allowance. A grant gives him a budget of his own.
  expect(await answered(bram, 'd')).toBe(429);
  const body = { ...everything, userId: bram.id, remove: false };
  const { grants, members } = await ask(mara, assistantRoutes.allow, { body });
  expect(grants).toEqual([{ userId: bram.id, ...everything }]);
  expect(members.map(({ name }) => name)).toEqual(['Bram', 'Ilse']);
  expect(await answered(bram, 'd')).toBe(200);
  await ask(mara, assistantRoutes.allow, { body: { ...body, remove: true } });
  // Needs a new id, because "d" was answered under the grant and would be given out again.
  expect(await answered(bram, 'e')).toBe(429);

  // The allowance starts over with the calendar month, so the call refused in June goes through in
  // July.
  now = new Date(2026, 6, 1).getTime();
  expect(await answered(ilse, 'd')).toBe(200);
});

test('nobody spends more at once than there is', async () => {
  await setUp({ 'read main': '10' });
  await openToAll();
  const text = (tokens: number) => ({ input: 'word '.repeat(tokens) });
  // At 10 microdollars a token the million covers 100,000 tokens. This text alone would cost more,
  // so it is refused beforehand.
  await expect(respond(ilse, 'a', text(101_000))).rejects.toMatchObject({ status: 429 });
  let release = () => {};
  model.next(() => new Promise((resolve) => (release = () => resolve(['Yes.']))));
  const first = respond(ilse, 'b', text(60_000));
  // The first call must be at the model before the second is sent. Its 600,000 microdollars are
  // then set aside, and another 600,000 no longer fit into the million.
  await expect.poll(() => model.requests.length).toBe(1);
  await expect(respond(service.member('Bram'), 'b', text(60_000))).rejects.toMatchObject({ status: 429 });
  release();
  expect(await first).toMatchObject({ response: { status: 'completed' } });
});

test('of two changes to the allowance the later one is refused', async () => {
  const { revision } = (await status(mara)).settings;
  await openToAll();
  const late = { ...everything, revision };
  await expect(ask(mara, assistantRoutes.allow, { body: late })).rejects.toMatchObject({ status: 409 });
  // This is $20.01, one cent above the limit. openToAll fetches a current revision, so only the
  // amount can be the reason for the refusal.
  const much = { ...everything, monthlyMicrousd: 20_010_000 };
  await expect(openToAll(much)).rejects.toThrow('Enter an allowance between $0 and $20 USD.');
});

test('the provider’s troubles are told in sentences that hold no key and sign nobody out', async () => {
  await setUp();
  await openToAll();
  // The wait asked for is a hundredth of a second, short enough for the service to try again by
  // itself. With 60 seconds, further down, the member is told that the model is busy.
  model.fails(503, 'Overloaded', { headers: { 'retry-after': '0.01' } });
  expect(await respond(ilse, 'a')).toMatchObject({ response: { status: 'completed' } });

  model.fails(401, `Incorrect API key provided: ${key}`);
  const sentence = 'The model’s key was refused. Mara can look at it in Home.';
  // The provider's 401 becomes 502, because a 401 from the service would concern the member's own
  // sign-in.
  await expect(respond(ilse, 'b')).rejects.toMatchObject({ status: 502, message: sentence });
  model.fails(400, `Too long for ${key}`);
  await expect(respond(ilse, 'b')).rejects.toMatchObject({ status: 400, message: expect.not.stringContaining(key) });
  model.fails(429, 'Slow down', { headers: { 'retry-after': '60' } });
  await expect(respond(ilse, 'b')).rejects.toMatchObject({ status: 503, message: expect.stringContaining('busy') });
  // A failure isn't kept.
  expect(await respond(ilse, 'b')).toMatchObject({ response: { status: 'completed' } });
});
