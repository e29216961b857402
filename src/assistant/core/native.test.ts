/*
 * Drives nativeRequests on a fake clock, with a window whose answers are held back until the test
 * gives them. Imports and a plain action run against that clock while the run is touched, paused
 * and resumed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { HostWindow } from '../../platform/host.ts';
import { nativeRequests } from './native.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const minutes = 60_000;
const plan = (kind: string) => ({ callId: '1', plan: { summary: '', actions: [{ kind }] } });

test('an import has time while it gets on, and as long as the user looks at its files', async () => {
  const answers: ((answer: unknown) => void)[] = [];
  const window = { isOpen: () => true, ask: () => new Promise((resolve) => answers.push(resolve)) };
  const native = nativeRequests(() => window as unknown as HostWindow);
  const late = /did not respond in time/;

  // The expectation is attached before the clock moves, so the rejection finds a handler.
  const quiet = expect(native('run', 'board', 'execute', plan('import-media'))).rejects.toThrow(late);
  await vi.advanceTimersByTimeAsync(3 * minutes);
  await quiet;

  const asked = native('run', 'board', 'execute', plan('import-media'));
  const other = expect(native('run', 'board', 'execute', plan('note'))).rejects.toThrow(late);
  // A touch every two minutes keeps the import within its three minutes of silence. The note is no
  // transfer, so touches pass it by.
  for (let passed = 0; passed < 10; passed += 2) {
    native.touch('run');
    await vi.advanceTimersByTimeAsync(2 * minutes);
  }
  await other;
  native.pause('run');
  await vi.advanceTimersByTimeAsync(30 * minutes);
  native.resume('run');
  // Ten minutes before the pause and eight after it make 18 of the 20 allowed; the 30 in between
  // don't count.
  for (let passed = 0; passed < 8; passed += 2) {
    native.touch('run');
    await vi.advanceTimersByTimeAsync(2 * minutes);
  }
  // Index 0 belongs to the first import, which was given up.
  answers[1]!({ ok: true, value: 'Done.' });
  expect(await asked).toEqual({ ok: true, value: 'Done.' });
});
