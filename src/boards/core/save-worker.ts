// The thread for one job: answers with one message, and ends.

import { parentPort, workerData } from 'node:worker_threads';
import { movedWith } from './board-text.ts';
import { type Jobs, jobs } from './save-jobs.ts';

export type JobAnswer = { ok: true; value: unknown } | { ok: false; error: string };

async function run({ job, args }: { job: keyof Jobs; args: never[] }): Promise<void> {
  try {
    const value = await (jobs[job] as (...args: never[]) => Promise<unknown>)(...args);
    parentPort?.postMessage({ ok: true, value } satisfies JobAnswer, movedWith(value));
  } catch (error) {
    parentPort?.postMessage({ ok: false, error: (error as Error).message } satisfies JobAnswer);
  }
}

void run(workerData);
