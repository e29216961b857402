import { expect, test } from 'vitest';
import { type ProgramOptions, runProgram } from './program.ts';

const limit = 20_000;
const stopped = `${process.execPath} was stopped.`;

// what becomes of it, the program, how it runs, its code or failure
test.each<[string, string, ProgramOptions, unknown]>([
  ['fails', 'process.exit(3)', { limit }, 3],
  ['takes too long', 'setInterval(() => {}, 1000)', { limit: 200 }, [stopped, 'ETIMEDOUT']],
  ['says too much', 'setInterval(() => console.log("more"), 10)', { limit, most: 10 }, [stopped, undefined]],
  ['is ended by somebody else', 'process.kill(process.pid)', { limit }, [stopped, undefined]],
])('a program that %s', async (_, script, options, end) => {
  const run = runProgram(process.execPath, ['-e', script], options);
  expect(
    await run.then(
      ({ code }) => code,
      ({ message, code }) => [message, code],
    ),
  ).toEqual(end);
});
