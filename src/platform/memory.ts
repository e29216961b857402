// How much memory the application's processes use together.

import { readFile } from 'node:fs/promises';
import type { Devtools } from './devtools.ts';
import { runProgram } from './program.ts';

const page = 4096;

export async function usedMemory(devtools: Devtools): Promise<number> {
  const { processInfo } = await devtools.send('SystemInfo.getProcessInfo');
  const own = process.memoryUsage.rss();
  const sizes = await sizesOf(processInfo.map(({ id }) => id));
  return [...sizes.values()].reduce((sum, size) => sum + size, own);
}

/** In bytes, by the processes' ids. One may have ended meanwhile. */
export async function sizesOf(ids: readonly number[]): Promise<ReadonlyMap<number, number>> {
  if (process.platform === 'linux') {
    // The second number of "statm" is what the process has in memory, in pages.
    const each = ids.map(async (id) => {
      const text = await readFile(`/proc/${id}/statm`, 'utf8').catch(() => '0 0');
      return [id, Number(text.split(' ')[1]) * page] as const;
    });
    return new Map(await Promise.all(each));
  }
  if (process.platform === 'darwin') {
    const { output } = await runProgram('/bin/ps', ['-o', 'pid=,rss=', '-p', ids.join(',')]);
    const lines = output.toString().trim().split('\n');
    return new Map(lines.map((line) => line.trim().split(/\s+/).map(Number)).map(([id, size]) => [id!, size! * 1024]));
  }
  const { output } = await runProgram('tasklist', ['/FO', 'CSV', '/NH']);
  const lines = output.toString().split('\n');
  const all = lines
    .map((line) => line.split('","'))
    .map((fields) => [Number(fields[1]), kilobytes(fields[4])] as const);
  return new Map(all.filter(([id]) => ids.includes(id)));
}

const kilobytes = (text = ''): number => Number(text.replace(/\D/g, '')) * 1024;
