// Runs one job in a thread of its own.

import { Worker } from 'node:worker_threads';
import { onDrivesOf } from '../../core/drives.ts';
import { movedWith } from './board-text.ts';
import type { Jobs } from './save-jobs.ts';
import type { JobAnswer } from './save-worker.ts';

type Answer<Job extends keyof Jobs> = Promise<Awaited<ReturnType<Jobs[Job]>>>;

/**
 * Fails when a drive stops answering that one of the `files` lies on. A board's text among the arguments moves to the
 * thread: the caller no longer has it afterwards. A function among them hears what the job tells on its way.
 */
export async function inBackground<Job extends keyof Jobs>(
  files: string[],
  job: Job,
  ...args: Parameters<Jobs[Job]>
): Answer<Job> {
  let worker: Worker | undefined;
  try {
    return await onDrivesOf(files, () => {
      const started = start(job, args);
      worker = started.worker;
      return started.answer;
    });
  } finally {
    // One that still waits for its drive does nothing more when that answers again.
    void worker?.terminate();
  }
}

function start<Job extends keyof Jobs>(job: Job, given: unknown[]): { worker: Worker; answer: Answer<Job> } {
  const args = given.filter((arg) => typeof arg !== 'function');
  const hear = given.find((arg) => typeof arg === 'function');
  const worker = nextThread();
  const answer = new Promise((resolve, reject) => {
    worker.on('message', (message: JobAnswer) => {
      if ('news' in message) hear?.(message.news);
      else if (message.ok) resolve(message.value);
      else reject(Object.assign(new Error(message.error), message.from));
    });
    worker.on('error', reject);
    worker.on('exit', () => reject(new Error('Background save stopped.')));
  });
  worker.postMessage({ job, args }, movedWith(...args));
  return { worker, answer: answer as Answer<Job> };
}

/**
 * A thread takes longer to start than most jobs do, and one job often follows another: to open a board takes three. So
 * with each job the thread for the next one starts, and goes if there is none for so many milliseconds.
 */
const patience = 30_000;
let spare: Worker | undefined;

function nextThread(): Worker {
  const thread = spare ?? newThread();
  spare = newThread();
  spare.unref();
  thread.ref();
  return thread;
}

function newThread(): Worker {
  const thread = new Worker(new URL('./save-worker.js', import.meta.url));
  const leave = (): void => {
    if (spare === thread) spare = undefined;
  };
  thread.on('error', leave).on('exit', leave);
  setTimeout(() => {
    if (spare === thread) void thread.terminate();
    leave();
  }, patience).unref();
  return thread;
}
