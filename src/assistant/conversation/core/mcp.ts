// Gives the assistant's tools to the Codex tool, as an MCP server on standard input and output. It decides nothing: every
// listing and every call goes on to the application. It runs as a program of its own, so it imports nothing of ours.

import { request } from 'node:http';
import { createInterface } from 'node:readline';

type Message = { id?: number | string; method?: string; params?: Record<string, unknown> };

const { QUILLFEN_BRIDGE = 'http://127.0.0.1', QUILLFEN_TOKEN = '' } = process.env;
const app = URL.canParse(QUILLFEN_BRIDGE) ? new URL(QUILLFEN_BRIDGE) : undefined;
if (app?.protocol !== 'http:' || app.hostname !== '127.0.0.1') {
  console.error('Invalid local Assistant bridge.');
  process.exit(1);
}

const methods = new Map<string, (params: Record<string, unknown>, id: unknown) => unknown>([
  [
    'initialize',
    ({ protocolVersion = '2025-11-25' }) => ({
      protocolVersion,
      capabilities: { tools: {} },
      serverInfo: { name: 'Quillfen', version: '1.0.0' },
    }),
  ],
  ['ping', () => ({})],
  ['tools/list', () => ask('tools', {})],
  ['tools/call', (params, requestId) => ask('call', { ...params, requestId })],
]);

/** Not by `fetch`, which gives up after five minutes: imports and questions to the user take longer. */
const ask = (route: string, body: object) =>
  new Promise((resolve, reject) => {
    const headers = { Authorization: `Bearer ${QUILLFEN_TOKEN}`, 'Content-Type': 'application/json' };
    const call = request(new URL(`/mcp/${route}`, app), { method: 'POST', headers }, async (response) => {
      try {
        const answer = JSON.parse(Buffer.concat(await response.toArray()).toString());
        if (response.statusCode === 200) resolve(answer);
        else reject(new Error(answer.error || 'The app connection failed.'));
      } catch (error) {
        reject(error);
      }
    });
    call.on('error', reject).end(JSON.stringify(body));
  });

async function answer({ id, method = '', params }: Message) {
  const run = methods.get(method);
  if (!run) return { error: { code: -32601, message: 'Unsupported MCP method.' } };
  try {
    return { result: await run(params ?? {}, id) };
  } catch (error) {
    return { error: { code: -32603, message: (error as Error).message } };
  }
}

function read(line: string): Message | undefined {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}

// Answers leave as they are ready: several calls may be under way.
createInterface({ input: process.stdin }).on('line', async (line) => {
  const message = read(line);
  if (message?.id === undefined) return;
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id: message.id, ...(await answer(message)) })}\n`);
});
