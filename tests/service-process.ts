// The online service as a team runs it, in a process of its own, for measurements. The folder comes from
// `startTestService`, whose members are known here as well.

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { Api } from '../src/cloud/core/api.ts';
import { builtApp } from './build.ts';
import { callAt, type TestMember } from './service.ts';

/**
 * What is really in use, in megabytes; processor time, in seconds; and for how many milliseconds nobody was answered at
 * most since the last time that this was asked.
 */
export type ServiceState = { memory: number; cpu: number; longestWait: number };

const teller = `data:text/javascript,
import { monitorEventLoopDelay } from 'node:perf_hooks';
const delay = monitorEventLoopDelay({ resolution: 1 });
delay.enable();
const spent = (since) => {
  const { user, system } = process.cpuUsage(since);
  return (user + system) / 1e6;
};
let asked = 0;
process.on('message', () => {
  const longestWait = delay.max / 1e6;
  const before = process.cpuUsage();
  gc();
  asked += spent(before);
  process.send({ memory: process.memoryUsage().heapUsed / 2 ** 20, cpu: spent() - asked, longestWait });
  setImmediate(() => delay.reset());
});`;

export type ServiceProcess = {
  readonly process: ChildProcess;
  api(member: TestMember): Api;
  readonly origin: string;
  state(): Promise<ServiceState>;
  stop(): Promise<void>;
};

export async function runService(folder: string, ...flags: string[]): Promise<ServiceProcess> {
  const main = join(await builtApp(), 'service/main.js');
  const service = spawn(
    process.execPath,
    ['--expose-gc', ...flags, '--import', teller.replaceAll('\n', ' '), main, '--folder', folder, '--port', '0'],
    { stdio: ['ignore', 'pipe', 'inherit', 'ipc'] },
  );
  const [started] = await once(service.stdout!, 'data');
  const [origin] = /http:[^\s,]+/.exec(String(started))!;
  return {
    process: service,
    origin,
    api: ({ token }) => callAt(origin!, token),
    async state() {
      service.send('state');
      const [state] = await once(service, 'message');
      return state;
    },
    async stop() {
      if (service.exitCode !== null || service.signalCode !== null) return;
      service.disconnect();
      service.kill();
      await once(service, 'exit');
    },
  };
}
