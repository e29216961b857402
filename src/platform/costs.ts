// What a file or a widget of somebody else's may use up: the process in which it is shown is watched, and ended.

import { setTimeout as wait } from 'node:timers/promises';
import pLimit from 'p-limit';
import type { Devtools } from './devtools.ts';
import { sizesOf } from './memory.ts';

export type Costs = {
  /** In bytes. */
  memory: number;
  /** In milliseconds of the processor's time, as of now. */
  effort(): number;
};

/** What of it was used up, if that has ended the work, and not a computer that is busy with something else. */
export const usedUp = (error: unknown): keyof Costs | undefined => (error as { usedUp?: keyof Costs })?.usedUp;

/** How often a process is looked at, in milliseconds. What grows fastest takes 150 MB meanwhile. */
const pace = 100;

/** How long a busy browser may take to name its processes, in milliseconds. */
const patience = 15_000;

export type FrameProcess = { url: string; processId: number };

export type Watch = ReturnType<typeof watchOver>;

export function watchOver(devtools: Devtools) {
  /** There is one such record at a time. */
  const inTurn = pLimit(1);
  let hear: (events: { [name: string]: unknown }[]) => void = () => {};
  let ended: () => void = () => {};
  devtools.on('Tracing.dataCollected', ({ value }) => hear(value));
  devtools.on('Tracing.tracingComplete', () => ended());

  /** The browser tells which process shows a frame nowhere but at the start of its records. */
  async function look(session: string): Promise<FrameProcess[]> {
    const frames: FrameProcess[] = [];
    hear = (events) => {
      const start = events.find(({ name }) => name === 'TracingStartedInBrowser');
      if (start) frames.push(...(start['args'] as { data: { frames: FrameProcess[] } }).data.frames);
    };
    const isDone = new Promise<void>((resolve) => (ended = resolve));
    const traceConfig = { includedCategories: ['disabled-by-default-devtools.timeline'], excludedCategories: ['*'] };
    await devtools.send('Tracing.start', { transferMode: 'ReportEvents', traceConfig }, session, patience);
    await devtools.send('Tracing.end', undefined, session, patience);
    await Promise.race([isDone, wait(patience, undefined, { ref: false })]);
    return frames;
  }

  /** Nothing if the process is no more. */
  const effortOf = async (id: number): Promise<number | undefined> => {
    const { processInfo } = await devtools.send('SystemInfo.getProcessInfo');
    const known = processInfo.find((each) => each.id === id);
    return known && known.cpuTime * 1000;
  };

  return {
    effortOf,

    /** The process of each frame in a page, the page's own first. */
    processes: (session: string): Promise<FrameProcess[]> => inTurn(() => look(session)),

    /** Ends the process once the work has cost too much; the work then fails. */
    async within<Done>(id: number, { memory, effort }: Costs, work: () => Promise<Done>): Promise<Done> {
      const before = (await effortOf(id)) ?? 0;
      let isDone = false;
      const ending = (async () => {
        while (!isDone) {
          await wait(pace, undefined, { ref: false });
          const spent = await effortOf(id);
          // The browser itself ends what wants more memory than it has.
          const isFull = spent === undefined || ((await sizesOf([id])).get(id) ?? 0) > memory;
          if (isDone || !(isFull || spent - before > effort())) continue;
          end(id);
          const usedUp = isFull ? 'memory' : 'effort';
          throw Object.assign(new Error('It uses up too much of the computer.'), { usedUp });
        }
      })();
      const done = work();
      try {
        // Whoever stops watching because of trouble of its own leaves the work alone.
        return await Promise.race([done, ending.then(() => done)]);
      } finally {
        isDone = true;
      }
    },
  };
}

/** A page that hangs doesn't hear that it is to close. */
export function end(id: number): void {
  try {
    process.kill(id, 'SIGKILL');
  } catch {
    // It has ended by itself.
  }
}
