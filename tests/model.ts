// A model on this computer, which answers what a test says, in the forms in which providers speak: Responses, whole or
// as a stream, and Messages. It refuses what they refuse (model-refusals.ts).
//
//   const model = await startModel();
//   model.next('Let me look.', call('inspect_board'));   the next answer: words and calls of tools
//   model.next('Three pictures.');                       and the one after it
//   model.next(async ({ input }) => { await gate; return [`${input.length} messages`]; });
//   model.fails(429, 'Too many requests', { headers: { 'retry-after': '2' } });
//   model.fails(200, 'Overloaded', { code: 'server_error' });   begins to answer, and fails then
//   model.breaksOff('Half of an ans');                   loses the connection after these words
//   model.requests                                       what it was asked, and with which key
//   model.refusals                                       what it has refused by itself
//   await model.stop();
//
// `model.address` is what an owner enters on the page "Assistant"; any key and any model's name will do. What several
// conversations ask at once is best answered by `startModel({ play: (request) => … })`, which speaks when nothing else
// is prepared. `node scripts/model.mjs` starts one for trying the application by hand (tests/model-by-hand.ts).

import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { refusalOf } from './model-refusals.ts';

type Item = { type?: string; [field: string]: unknown };
/** Words, or an item of the Responses interface as it stands. */
export type Part = string | Item;
export type ModelRequest = {
  /** What it came with: `Authorization` without "Bearer", or `x-api-key`. */
  key: string;
  model: string;
  /** Of the Messages interface: its `messages`. */
  input: Item[];
  tools?: { name: string }[];
  [field: string]: unknown;
};
type Play = (request: ModelRequest) => readonly Part[] | Promise<readonly Part[]>;
type Answer = (request: ModelRequest, response: ServerResponse) => void | Promise<void>;

export type ScriptedModel = Awaited<ReturnType<typeof startModel>>;

/** `port` is any free one, if none is named. */
export async function startModel({ play, port = 0 }: { play?: Play; port?: number } = {}) {
  const requests: ModelRequest[] = [];
  const refusals: string[] = [];
  const prepared: Answer[] = [];
  const usage = { input_tokens: 1000, output_tokens: 100, total_tokens: 1100 };

  const fail = (response: ServerResponse, status: number, error: object, headers = {}): void => {
    const failed = status === 200 && { status: 'failed', output: [] };
    response.writeHead(status, { 'Content-Type': 'application/json', ...headers });
    response.end(JSON.stringify({ ...failed, error }));
  };
  const plays =
    (script: Play): Answer =>
    async (request, response) => {
      const items = (await script(request)).map((part) => (typeof part === 'string' ? message(part) : part));
      if (request['messages']) response.end(JSON.stringify(asMessage(request, items, usage)));
      else if (request['stream']) await stream(response, items, usage);
      else response.end(JSON.stringify({ ...finished(request, items), usage }));
    };
  const unprepared: Answer = (_, response) =>
    fail(response, 500, { message: 'The test has prepared no more answers.' });

  const server = createServer(async (request, response) => {
    const { authorization = '', 'x-api-key': apiKey } = request.headers;
    const key = String(apiKey ?? authorization.replace('Bearer ', ''));
    const [what] = /[^/]*$/.exec(request.url!)!;
    if (what === 'models')
      return void response.end(JSON.stringify({ data: [{ id: 'scripted', display_name: 'Scripted' }] }));
    if (request.method !== 'POST' || !['responses', 'messages'].includes(what))
      return fail(response, 404, { message: `Nothing is at ${request.url}.` });
    const body = JSON.parse(Buffer.concat(await request.toArray()).toString());
    const input =
      body.messages ?? (typeof body.input === 'string' ? [{ role: 'user', content: body.input }] : body.input);
    const asked: ModelRequest = { ...body, input, key };
    requests.push(asked);
    const refusal = refusalOf(body);
    if (refusal) refusals.push(refusal);
    if (refusal) return fail(response, 400, { message: refusal, type: 'invalid_request_error' });
    const answer = prepared.shift() ?? (play ? plays(play) : unprepared);
    response.setHeader('Content-Type', 'application/json');
    try {
      await answer(asked, response);
    } catch (error) {
      fail(response, 500, { message: String(error) });
    }
  });
  await new Promise<void>((done) => server.listen(port, '127.0.0.1', done));

  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    ...{ requests, refusals },
    /** What each answer says that it took; tests may change it. */
    usage,
    next(...answer: readonly Part[] | readonly [Play]): void {
      const [first] = answer;
      prepared.push(plays(typeof first === 'function' ? first : () => answer as readonly Part[]));
    },
    fails(
      status: number,
      message: string,
      { code, headers }: { code?: string; headers?: Record<string, string> } = {},
    ) {
      prepared.push((_, response) => fail(response, status, { message, code, type: code }, headers));
    },
    breaksOff(words = ''): void {
      prepared.push(async ({ stream: isStream }, response) => {
        if (isStream) await stream(response, [message(words)], usage, true);
        else response.writeHead(200, { 'Content-Length': 1000 }).write('{');
        response.destroy();
      });
    },
    async stop(): Promise<void> {
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    },
  };
}

let last = 0;

/** A call of a tool; arguments that are a text go out as they are, such as broken JSON. */
export const call = (name: string, args: object | string = {}): Item => ({
  type: 'function_call',
  id: `fc_${++last}`,
  call_id: `call_${last}`,
  status: 'completed',
  name,
  arguments: typeof args === 'string' ? args : JSON.stringify(args),
});

const message = (text: string): Item => ({
  type: 'message',
  id: `msg_${++last}`,
  role: 'assistant',
  status: 'completed',
  content: [{ type: 'output_text', text, annotations: [] }],
});

const finished = ({ model }: Partial<ModelRequest>, output: readonly Item[]) => ({
  id: `resp_${++last}`,
  object: 'response',
  status: 'completed',
  model,
  output,
});

type Usage = { input_tokens: number; output_tokens: number };

function asMessage({ model }: ModelRequest, items: readonly Item[], usage: Usage) {
  const content = items.flatMap(({ type, content, call_id, name, arguments: args }): Item[] =>
    type === 'function_call'
      ? [{ type: 'tool_use', id: call_id, name, input: typeof args === 'string' ? recordIn(args) : args }]
      : ((Array.isArray(content) ? content : []) as { text: string }[]).map(({ text }) => ({ type: 'text', text })),
  );
  const stop_reason = content.some(({ type }) => type === 'tool_use') ? 'tool_use' : 'end_turn';
  return { id: `msg_${++last}`, type: 'message', role: 'assistant', model, content, stop_reason, usage };
}

function recordIn(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** Some letters at a time. */
async function stream(response: ServerResponse, items: readonly Item[], usage: Usage, isHalf = false): Promise<void> {
  const send = (type: string, event: object) =>
    response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...event })}\n\n`);
  response.writeHead(200, { 'Content-Type': 'text/event-stream' });
  send('response.created', { response: { ...finished({}, []), status: 'in_progress' } });
  for (const [output_index, item] of items.entries()) {
    const texts = (Array.isArray(item['content']) ? item['content'] : []) as { text: string }[];
    send('response.output_item.added', {
      output_index,
      item: { ...item, ...(item['content'] ? { content: [] } : {}) },
    });
    for (const [content_index, { text }] of texts.entries())
      for (const delta of text.match(/.{1,8}/gs) ?? []) {
        send('response.output_text.delta', { output_index, content_index, item_id: item['id'], delta });
        await wait(5);
      }
    if (isHalf) return;
    send('response.output_item.done', { output_index, item });
  }
  send('response.completed', { response: { ...finished({}, items), usage } });
  response.end();
}
