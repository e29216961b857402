import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Api } from './api.ts';
import { type Line, orWithout } from './or-without.ts';
import { tooLate } from './steadily.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Answers each call after so many milliseconds. `calls` tells how each has ended. */
function service(...delays: number[]) {
  const calls: string[] = [];
  const api: Api = (_, { signal, longest = 0 } = {}) =>
    new Promise((resolve, reject) => {
      const at = calls.push('under way') - 1;
      const end = (how: string, settle: () => void) => () => {
        if (calls[at] === 'under way') calls[at] = how;
        settle();
      };
      setTimeout(
        end('answered', () => resolve(new Response('Chairs'))),
        delays[at] ?? 1e9,
      );
      setTimeout(
        end('given up', () => reject(tooLate())),
        longest,
      );
      signal!.addEventListener(
        'abort',
        end('ended', () => reject(signal!.reason)),
      );
    });
  return { api, calls };
}
/** A question that the user answers after so many milliseconds. */
function user(delay = 1e9) {
  const asked: string[] = [];
  const choose = (heard: AbortSignal) =>
    new Promise<string>((resolve) => {
      const at = asked.push('open') - 1;
      setTimeout(() => resolve('the copy'), delay);
      heard.addEventListener('abort', () => {
        asked[at] = 'taken back';
        resolve('nothing');
      });
    });
  return { asked, choose };
}
const read = (line: Line) => line(async (api) => (await api('/board')).text());

test('who is soon answered is asked nothing, also when a line has died and the next one is well', async () => {
  for (const delays of [[100], [1e9, 100]]) {
    const [{ api, calls }, { asked, choose }] = [service(...delays), user()];
    const found = orWithout(api, read, choose);
    await vi.advanceTimersByTimeAsync(60_000);
    expect([await found, asked, calls.at(-1)]).toEqual(['Chairs', [], 'answered']);
  }
});

test('a service that takes ten seconds for each answer is as slow as that, and no slower', async () => {
  const [{ api, calls }, { asked, choose }] = [service(...Array(9).fill(10_000)), user()];
  const found = orWithout(api, read, choose);
  await vi.advanceTimersByTimeAsync(10_100);
  expect([await found, calls, asked]).toEqual(['Chairs', ['answered', 'ended', 'ended'], ['taken back']]);
});

test('on a silent line the question comes within seconds, and its answer ends all calls', async () => {
  const [{ api, calls }, { asked, choose }] = [service(), user(2000)];
  const found = orWithout(api, read, choose);
  await vi.advanceTimersByTimeAsync(5000);
  expect(asked).toEqual(['open']);
  await vi.advanceTimersByTimeAsync(5000);
  expect([await found, calls]).toEqual(['the copy', ['ended', 'ended']]);
});

test('the question goes when the service answers after all, and comes again should it fall silent again', async () => {
  const [{ api }, { asked, choose }] = [service(1e9, 2000, 1e9, 1e9, 100), user()];
  const both = async (line: Line) => [await read(line), await read(line)];
  const found = orWithout(api, both, choose);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([await found, asked]).toEqual([
    ['Chairs', 'Chairs'],
    ['taken back', 'taken back'],
  ]);
});

test('who refuses is heard at once', async () => {
  const refusal = Object.assign(new Error('This board is gone.'), { status: 404 });
  await expect(orWithout(async () => Promise.reject(refusal), read, user().choose)).rejects.toBe(refusal);
});
