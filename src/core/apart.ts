// Programs of ours that go on when the application has ended.

import { spawn } from 'node:child_process';
import { closeSync, openSync, readFileSync } from 'node:fs';

type Apart = {
  /** The Node.js that runs it, if not our own. */
  node?: string | undefined;
  program: string;
  args: readonly string[];
  folder: string;
  /** Beside our own. */
  env?: NodeJS.ProcessEnv;
  /** Gets all that it prints. */
  log: string;
  /** Keeps what earlier runs have printed. */
  appends?: boolean;
};

/** Answers, once it has ended again, what it has said last: the reason if it couldn't start. */
export function startApart({
  node = process.execPath,
  program,
  args,
  folder,
  env,
  log,
  appends,
}: Apart): () => string | undefined {
  const output = openSync(log, appends ? 'a' : 'w', 0o600);
  const started = spawn(node, [program, ...args], {
    cwd: folder,
    env: { ...process.env, ...env },
    detached: true,
    stdio: ['ignore', output, output],
    windowsHide: true,
  });
  closeSync(output);
  started.unref();
  let isOver = false;
  for (const end of ['exit', 'error']) started.once(end, () => (isOver = true));
  return () => (isOver ? (readFileSync(log, 'utf8').trim().split('\n').at(-1) ?? '') : undefined);
}
