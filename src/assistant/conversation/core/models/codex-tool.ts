// The Codex tool as a child process: one JSON message a line, in both directions.

import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { type Fields, fields, readJson } from '../../../../model/reading.ts';
import { proxyEnvironment } from '../../../../platform/network.ts';
import type { CodexRequest } from '../../approvals.ts';
import { resolveCodex } from './codex-executable.ts';

export type CodexOptions = {
  /** Its path, or "codex" to have it found. */
  executable: string;
  cwd: string;
  /** What runs `script`, which gives it the assistant's tools. */
  node: string;
  script: string;
  /** Where that finds them, and what it shows there. */
  bridge: string;
  token: string;
  onEvent(event: { method: string; params?: Fields }): void;
  onRequest(request: CodexRequest & { id: number }): void;
};

/** The same for every request. */
export type CodexSetting = Pick<CodexOptions, 'executable' | 'cwd' | 'node' | 'script' | 'bridge'>;

/**
 * A call of `rpc` that still waits for its answer. Whoever settles it also takes it out of the map
 * and stops its timer.
 */
type Pending = { resolve(result: Fields): void; reject(error: Error): void; timer: NodeJS.Timeout };

/** In milliseconds. */
const longest = 120_000;
const disconnected = (): Error => new Error('Assistant disconnected.');

export class Codex {
  readonly #options: CodexOptions;
  /**
   * By the id of the call. The key is unknown because the id of an answer comes straight out of
   * parsed JSON.
   */
  readonly #pending = new Map<unknown, Pending>();
  #child?: ChildProcessWithoutNullStreams;
  #last = 0;
  #isClosed = false;

  constructor(options: CodexOptions) {
    this.#options = options;
  }

  async start(): Promise<this> {
    const { executable, cwd, token, onEvent, onRequest } = this.#options;
    // The token goes by the environment: every program of the computer can read command lines.
    const env = { ...process.env, ...(await proxyEnvironment()), QUILLFEN_TOKEN: token };
    // `close` may have been called during the wait above, when there was no child to kill yet.
    // Without this check a process would start that nobody ends.
    if (this.#isClosed) throw disconnected();
    const child = spawn(resolveCodex({ executable }), commandLine(this.#options), { cwd, env, windowsHide: true });
    this.#child = child;
    // Nobody reads the error output, but it has to be drained: once the pipe were full, the tool
    // would block on writing to it.
    child.stderr.resume();
    // What is written to a tool that has just ended: its exit says it all.
    child.stdin.on('error', () => {});
    // A program that can't be started reports it here. Without a listener Node would throw the
    // error as uncaught; with it, the waiting `initialize` is rejected.
    child.on('error', (error) => this.fail(error));
    // This also comes after `close`. The pending calls are already rejected by then, so `fail`
    // finds none, but the event is still sent.
    child.on('exit', () => {
      this.fail(
        new Error('Codex disconnected. Completed edits are preserved. Reconnect to continue this conversation.'),
      );
      onEvent({ method: 'backend/disconnected' });
    });
    // A method without an id is an event, a method with an id is a request that wants an answer,
    // and a message without a method answers one of our calls. An answer that comes after its call
    // has timed out finds no entry and is dropped.
    createInterface({ input: child.stdout }).on('line', (line) => {
      const message = fields(readJson(line));
      const { id, method, error, result } = message;
      if (method) return id === undefined ? onEvent(message as never) : onRequest(message as never);
      const call = this.#pending.get(id);
      this.#pending.delete(id);
      clearTimeout(call?.timer);
      if (error) call?.reject(new Error(String(fields(error)['message'])));
      else call?.resolve(fields(result));
    });
    // The handshake has a fixed order: `initialize` must be answered before `initialized` is sent,
    // and other calls come after both. So callers wait for `start` before they use `rpc`.
    await this.rpc('initialize', {
      clientInfo: { name: 'quillfen_assistant', title: 'Quillfen Assistant', version: '1.0.0' },
      capabilities: { experimentalApi: true, mcpServerOpenaiFormElicitation: true },
    });
    this.send({ method: 'initialized' });
    return this;
  }

  /**
   * Ids count up from 1 and are not used twice by the same client. The promise settles by an
   * answer, by `fail`, or after 120 seconds by the timer.
   */
  rpc(method: string, params: object): Promise<Fields> {
    const id = ++this.#last;
    return new Promise((resolve, reject) => {
      const giveUp = () => {
        this.#pending.delete(id);
        reject(new Error(`${method} timed out. Inspect completed work before retrying.`));
      };
      this.#pending.set(id, { resolve, reject, timer: setTimeout(giveUp, longest) });
      // `send` throws when there is no process to write to. The entry and its timer are then
      // removed at once, or the timer would run on for two minutes for a call that was never sent.
      try {
        this.send({ id, method, params });
      } catch (error) {
        clearTimeout(this.#pending.get(id)?.timer);
        this.#pending.delete(id);
        reject(error);
      }
    });
  }

  send(message: object): void {
    if (!this.#child?.stdin.writable) throw new Error('Codex is not connected.');
    // The line break ends the message. `JSON.stringify` escapes those within texts, so a message
    // can't fall apart into two lines.
    this.#child.stdin.write(`${JSON.stringify(message)}\n`);
  }

  reply(id: number, result: object): void {
    this.send({ id, result });
  }

  /** For what we can't answer: without an answer the tool waits for ever. */
  refuse(id: number): void {
    this.send({ id, error: { code: -32601, message: 'Unsupported request.' } });
  }

  /**
   * Rejects all that waits and empties the map, so a second call does nothing: after `close`, the
   * exit of the process rejects nobody again.
   */
  fail(error: Error): void {
    for (const { reject, timer } of this.#pending.values()) {
      clearTimeout(timer);
      reject(error);
    }
    this.#pending.clear();
  }

  close(): void {
    // Set before anything else, for a `start` that is still waiting and has no child yet.
    this.#isClosed = true;
    this.fail(disconnected());
    this.#child?.kill();
  }
}

/**
 * Each setting becomes a pair, `-c` and its text, with the subcommand last. For the token only the
 * name of its variable is given here, while its value travels in the environment that `start`
 * builds.
 */
export function commandLine({ node, script, bridge }: Pick<CodexOptions, 'node' | 'script' | 'bridge'>): string[] {
  const quillfen = {
    ...{ command: node, args: [script], env: { QUILLFEN_BRIDGE: bridge }, env_vars: ['QUILLFEN_TOKEN'] },
    ...{ required: true, default_tools_approval_mode: 'approve' },
  };
  const settings = [
    `mcp_servers=${toml({ quillfen })}`,
    'features.shell_tool=false',
    'features.apply_patch_freeform=false',
    'web_search="disabled"',
  ];
  return [...settings.flatMap((setting) => ['-c', setting]), 'app-server'];
}

/** On one line, and without blanks. */
export function toml(value: unknown): string {
  // Texts, numbers and booleans are written as in JSON, tables with `=` in place of the colon: `{
  // a: ['x', 1] }` becomes `{"a"=["x",1]}`.
  if (Array.isArray(value)) return `[${value.map(toml).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  const entries = Object.entries(value).map(([key, entry]) => `${JSON.stringify(key)}=${toml(entry)}`);
  return `{${entries.join(',')}}`;
}
