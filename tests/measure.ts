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

/** One line of the table: what was measured, and whether it is as it must be. */
export function report(what: string, value: number, most: number, unit = ''): void {
  const verdict = value <= most ? 'ok' : 'TOO SLOW';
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
  return (await spent()) - before;
}
