// The thread for one job: answers, and ends.

import { parentPort, workerData } from 'node:worker_threads';
import { movedWith } from './board-text.ts';
import { type Jobs, jobs } from './save-jobs.ts';

export type JobAnswer = { news: unknown } | { ok: true; value: unknown } | { ok: false; error: string };

/** What a job tells on its way. */
const tell = (news: unknown): void => parentPort?.postMessage({ news } satisfies JobAnswer);

async function run({ job, args }: { job: keyof Jobs; args: never[] }): Promise<void> {
  try {
    const value = await (jobs[job] as (...args: unknown[]) => Promise<unknown>)(...args, tell);
    parentPort?.postMessage({ ok: true, value } satisfies JobAnswer, movedWith(value));
  } catch (error) {
    parentPort?.postMessage({ ok: false, error: (error as Error).message } satisfies JobAnswer);
  }
}

void run(workerData);
