// How much memory the application's processes use together.

import { readFile } from 'node:fs/promises';
import type { Devtools } from './devtools.ts';
import { runProgram } from './program.ts';

const page = 4096;

export async function usedMemory(devtools: Devtools): Promise<number> {
  const { processInfo } = await devtools.send('SystemInfo.getProcessInfo');
  const own = process.memoryUsage.rss();
  return own + (await sizes(processInfo.map(({ id }) => id)));
}

export async function sizes(ids: number[]): Promise<number> {
  if (process.platform === 'linux') {
    // The second number of "statm" is what the process has in memory, in pages. One may have ended meanwhile.
    const each = ids.map((id) => readFile(`/proc/${id}/statm`, 'utf8').catch(() => '0 0'));
    return (await Promise.all(each)).reduce((sum, text) => sum + Number(text.split(' ')[1]) * page, 0);
  }
  if (process.platform === 'darwin') {
    const { output } = await runProgram('/bin/ps', ['-o', 'rss=', '-p', ids.join(',')]);
    return output
      .toString()
      .split('\n')
      .reduce((sum, line) => sum + Number(line) * 1024, 0);
  }
  const { output } = await runProgram('tasklist', ['/FO', 'CSV', '/NH']);
  const lines = output
    .toString()
    .split('\n')
    .map((line) => line.split('","'));
  return lines
    .filter(([, id]) => ids.includes(Number(id)))
    .reduce((sum, fields) => sum + Number(fields[4]?.replace(/\D/g, '')) * 1024, 0);
}
