// Runs one of the system's own small programs. Whatever comes from outside goes in as an argument or on standard
// input, never into a command's text.

import { type ChildProcess, spawn } from 'node:child_process';

export type Ended = { code: number | null; output: Buffer; errors: string };
export type ProgramOptions = {
  input?: string;
  /** Milliseconds; a file dialog has none. */
  limit?: number;
  /** Bytes of output that are read at most. */
  most?: number;
  started?: (program: ChildProcess) => void;
};

/**
 * Fails when the program can't be started or is stopped, with the code ETIMEDOUT if it took too long. What it ends with
 * is up to the caller.
 */
export function runProgram(
  command: string,
  args: string[],
  { input, limit, most = 64 * 1024 * 1024, started }: ProgramOptions = {},
): Promise<Ended> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { windowsHide: true, ...(limit && { timeout: limit, killSignal: 'SIGKILL' }) });
    const output: Buffer[] = [];
    let size = 0;
    let errors = '';
    child.once('error', reject);
    child.stdout.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size <= most) output.push(chunk);
      else child.kill('SIGKILL');
    });
    child.stderr.on('data', (chunk: Buffer) => (errors += chunk.toString().slice(0, 1000)));
    child.once('close', (code, signal) => {
      if (!signal) return resolve({ code, output: Buffer.concat(output), errors });
      const late = child.killed && size <= most;
      reject(Object.assign(new Error(`${command} was stopped.`), late && { code: 'ETIMEDOUT' }));
    });
    // A program that ends without reading its input is no failure of ours.
    child.stdin.on('error', () => {});
    child.stdin.end(input);
    started?.(child);
  });
}

/** PowerShell with a fixed script: no banner, no profile, no questions. */
export const powershell = (script: string, options?: ProgramOptions): Promise<Ended> =>
  runProgram(
    'powershell.exe',
    ['-NoLogo', '-NoProfile', '-NonInteractive', '-STA', '-Command', `${utf8}${script}`],
    options,
  );

/** Without this the console's own code page breaks every name that isn't plain English. */
const utf8 = '[Console]::InputEncoding = [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false; ';
