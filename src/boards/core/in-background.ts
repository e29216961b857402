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
  let isDone = false;
  try {
    return await onDrivesOf(files, async () => {
      const started = start(job, args);
      worker = started.worker;
      const answer = await started.answer;
      isDone = true;
      return answer;
    });
  } finally {
    if (worker && isDone && small.includes(job)) spare(worker);
    // One that still waits for its drive does nothing more when that answers again.
    else void worker?.terminate();
  }
}

function start<Job extends keyof Jobs>(job: Job, given: unknown[]): { worker: Worker; answer: Answer<Job> } {
  const args = given.filter((arg) => typeof arg !== 'function');
  const hear = given.find((arg) => typeof arg === 'function');
  const worker = nextThread(job);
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

/** They take no time and leave nothing behind, so that the next job can have their thread. */
const small: readonly (keyof Jobs)[] = ['isThere', 'fateOf', 'knownFile', 'newerCopy', 'preserveStartup'];

/**
 * A thread takes longer to start than most jobs do, and one job often follows another: to open a board takes three. So
 * with each larger job the thread for the next one starts, and goes if there is none for so many milliseconds.
 */
const patience = 30_000;
const spares = new Set<Worker>();

function nextThread(job: keyof Jobs): Worker {
  const [thread = newThread()] = spares;
  spares.delete(thread);
  if (!spares.size && !small.includes(job)) spare(newThread());
  thread.ref();
  return thread;
}

const newThread = (): Worker => new Worker(new URL('./save-worker.js', import.meta.url));

function spare(thread: Worker): void {
  spares.add(thread);
  for (const event of ['message', 'error', 'exit']) thread.removeAllListeners(event);
  const leave = () => spares.delete(thread);
  thread.on('error', leave).on('exit', leave).unref();
  setTimeout(() => leave() && thread.terminate(), patience).unref();
}
