// The thread for one job at a time, which it answers.

import { parentPort } from 'node:worker_threads';
import { movedWith } from './board-text.ts';
import { type Jobs, jobs } from './save-jobs.ts';

/** By these the core knows what the system has said. An error loses them on its way to another thread. */
type Origin = Pick<NodeJS.ErrnoException, 'code' | 'syscall'>;

export type JobAnswer = { news: unknown } | { ok: true; value: unknown } | { ok: false; error: string; from: Origin };

/** What a job tells on its way. */
const tell = (news: unknown): void => parentPort?.postMessage({ news } satisfies JobAnswer, movedWith(news));

async function run({ job, args }: { job: keyof Jobs; args: never[] }): Promise<void> {
  try {
    const value = await (jobs[job] as (...args: unknown[]) => Promise<unknown>)(...args, tell);
    parentPort?.postMessage({ ok: true, value } satisfies JobAnswer, movedWith(value));
  } catch (error) {
    const { message, code, syscall } = error as NodeJS.ErrnoException;
    const from = syscall ? { code, syscall } : {};
    parentPort?.postMessage({ ok: false, error: message, from } satisfies JobAnswer);
  }
}

parentPort?.on('message', run);
