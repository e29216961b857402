// Plays the Codex tool, by the messages that the real one sends: it starts the server that its command line names, calls
// one tool there, and says what came of it.
//
//   const tool = await playCodex({ call: ['edit_board', { plan }], say: 'Done.' });
//   startApp({ env: { QUILLFEN_CODEX_PATH: tool.path } });

import { chmod, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * It travels into the program as JSON, so `args` may hold only what survives that: functions and
 * undefined members would drop out.
 */
type Play = { call: [tool: string, args: object]; say: string };

export async function playCodex(play: Play): Promise<{ path: string }> {
  const path = join(await mkdtemp(join(tmpdir(), 'codex-')), 'codex');
  // The template turns `run` into its source text, so its body may use nothing from this module's
  // scope. What it needs comes in as the JSON of the play and as `require`.
  await writeFile(path, `#!${process.execPath}\n(${run})(${JSON.stringify(play)}, require);\n`);
  await chmod(path, 0o755);
  return { path };
}

/** Its text is the program. */
function run({ call: [name, args], say }: Play, load: NodeJS.Require): void {
  const { spawn } = load('node:child_process') as typeof import('node:child_process');
  const { createInterface } = load('node:readline') as typeof import('node:readline');
  const send = (message: object) => process.stdout.write(`${JSON.stringify(message)}\n`);
  const params = { threadId: 'thread', itemId: 'message' };

  const turn = async () => {
    const setting = process.argv.find((arg) => arg.startsWith('mcp_servers='))!;
    // The setting must name command, one argument and bridge in just this order and spelling.
    // Otherwise `exec` gives null and the turn fails here.
    const [, command, script, bridge] =
      /"command"="([^"]+)","args"=\["([^"]+)"\],"env"={"QUILLFEN_BRIDGE"="([^"]+)"}/.exec(setting)!;
    const server = spawn(command!, [script!], { env: { ...process.env, QUILLFEN_BRIDGE: bridge } });
    const answers = createInterface({ input: server.stdout })[Symbol.asyncIterator]();
    // An answer is whatever line comes next, whatever its id, so calls must follow one another and
    // never overlap.
    const ask = async (id: number, method: string, params: object) => {
      server.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id, method, params })}\n`);
      return JSON.parse((await answers.next()).value as string);
    };
    await ask(1, 'initialize', {});
    const { tools } = (await ask(2, 'tools/list', {})).result;
    const { result, error } = await ask(3, 'tools/call', { name, arguments: args });
    const text = error || result.isError ? JSON.stringify(error ?? result) : `${say} (${tools.length} tools)`;
    // The text goes out in pieces of at most five characters, line breaks included: “Done. (3
    // tools)” becomes “Done.”, “ (3 t” and “ools)”.
    for (const delta of text.match(/.{1,5}/gs) ?? [])
      send({ method: 'item/agentMessage/delta', params: { ...params, delta } });
    send({ method: 'item/completed', params: { ...params, item: { type: 'agentMessage', id: 'message', text } } });
    send({ method: 'turn/completed', params: { ...params, turn: { status: 'completed' } } });
    server.kill();
  };

  const results: Record<string, object> = {
    'config/read': { config: { mcp_servers: { quillfen: {}, own: {} } } },
    'thread/start': { thread: { id: 'thread' } },
  };
  createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method } = JSON.parse(line);
    // Messages without an id get no answer, and unknown methods get an empty result. The answer to
    // `turn/start` is written before the turn sends anything.
    if (id !== undefined) send({ id, result: results[method] ?? {} });
    if (method === 'turn/start') void turn();
  });
}
