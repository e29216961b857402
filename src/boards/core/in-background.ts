// Runs one job in a thread of its own.

import { Worker } from 'node:worker_threads';
import { movedWith } from './board-text.ts';
import type { Jobs } from './save-jobs.ts';
import type { JobAnswer } from './save-worker.ts';

/** A board's text among the arguments moves to the thread: the caller no longer has it afterwards. */
export function inBackground<Job extends keyof Jobs>(job: Job, ...args: Parameters<Jobs[Job]>): ReturnType<Jobs[Job]> {
  const answer = new Promise((resolve, reject) => {
    const worker = new Worker(new URL('./save-worker.js', import.meta.url), {
      workerData: { job, args },
      transferList: movedWith(...args),
    });
    worker.on('message', (message: JobAnswer) =>
      message.ok ? resolve(message.value) : reject(new Error(message.error)),
    );
    worker.on('error', reject);
    worker.on('exit', () => reject(new Error('Background save stopped.')));
  });
  return answer as ReturnType<Jobs[Job]>;
}
