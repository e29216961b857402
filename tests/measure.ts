// Measuring, for the programs that `npm run bench` runs.

import type { Page } from 'playwright-core';

/** In milliseconds. What `prepare` does isn't counted. */
export function median(work: () => unknown, prepare: () => unknown = () => {}, rounds = 31): number {
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    prepare();
    const start = performance.now();
    work();
    times.push(performance.now() - start);
  }
  return middle(times);
}

export const middle = (values: readonly number[]): number => values.toSorted((a, b) => a - b)[values.length >> 1]!;

/** One line of the table: what was measured, and whether it is as it must be. If it isn't, the program will have failed. */
export function report(what: string, value: number, most: number, unit = ''): void {
  const isFast = value <= most;
  if (!isFast) process.exitCode = 1;
  const verdict = isFast ? 'ok' : 'TOO SLOW';
  console.log(`${what.padEnd(72)} ${value.toFixed(3).padStart(9)}${unit} (at most ${most}${unit}) ${verdict}`);
}

/** Processor time that the page's main thread needs for some work, in milliseconds. */
export async function effort(page: Page, work: () => Promise<void>): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const spent = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  };
  const before = await spent();
  await work();
  const after = await spent();
  // Each session that stays makes all later tasks of the page cost more.
  await devtools.detach();
  return after - before;
}

/** The longest task of the page's main thread during some work, in milliseconds of processor time. */
export async function longestTask(page: Page, work: () => Promise<unknown>): Promise<number> {
  const devtools = await page.context().browser()!.newBrowserCDPSession();
  type Event = { name: string; pid: number; tid: number; tdur?: number; args: { data?: { message?: string } } };
  const events: Event[] = [];
  devtools.on('Tracing.dataCollected', ({ value }) => void events.push(...(value as unknown as Event[])));
  const ended = new Promise((done) => devtools.once('Tracing.tracingComplete', done));
  const includedCategories = ['toplevel', 'blink.user_timing', 'disabled-by-default-devtools.timeline'];
  await devtools.send('Tracing.start', { traceConfig: { includedCategories }, transferMode: 'ReportEvents' });
  const mark = `measured ${Math.random()}`;
  await page.evaluate((name) => void performance.mark(name), mark);
  await work();
  await devtools.send('Tracing.end');
  await ended;
  await devtools.detach();
  const { pid, tid } = events.find(({ name }) => name === mark)!;
  const mine = events.filter((event) => event.pid === pid && event.tid === tid && event.tdur);
  return Math.max(...mine.map(({ tdur }) => tdur! / 1000));
}
