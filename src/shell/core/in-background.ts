// Runs one job of the save worker in a thread of its own.

import { Worker } from 'node:worker_threads';
import type { JobAnswer, Jobs } from './save-worker.ts';

/** A board's text among the arguments changes threads: the caller no longer has it afterwards. */
export function inBackground<Job extends keyof Jobs>(job: Job, ...args: Parameters<Jobs[Job]>): ReturnType<Jobs[Job]> {
  const texts = args.flatMap((arg) => [arg, (arg as { scene?: unknown } | undefined)?.scene]);
  const transferList = texts.flatMap((text) => (text instanceof Uint8Array ? [text.buffer as ArrayBuffer] : []));
  const answer = new Promise((resolve, reject) => {
    const worker = new Worker(new URL('./save-worker.js', import.meta.url), {
      workerData: { job, args },
      transferList,
    });
    worker.on('message', (message: JobAnswer) =>
      message.ok ? resolve(message.value) : reject(new Error(message.error)),
    );
    worker.on('error', reject);
    worker.on('exit', () => reject(new Error('Background save stopped.')));
  });
  return answer as ReturnType<Jobs[Job]>;
}
