/*
 * Runs the event stream against a real HTTP server on a free local port. Each test sets `answer`,
 * which the server looks up at every request, so it must be set before listening begins. `listen`
 * turns the end of a stream into a string, either 'ended' or the error's message, while
 * `keepHearing` is tested for its next try.
 */
import { createServer, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { callAt } from '../../../tests/service.ts';
import { soon } from '../../../tests/soon.ts';
import type { Api } from './api.ts';
import { hear, keepHearing } from './events.ts';

let server: Server;
let api: Api;
let answer: (response: ServerResponse) => void;
beforeAll(async () => {
  server = createServer((_, response) => answer(response)).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const { port } = server.address() as AddressInfo;
  api = callAt(`http://127.0.0.1:${port}`, '');
});
afterEach(() => vi.useRealTimers());
afterAll(() => {
  // Some tests leave their response open, and `close` alone would go on waiting for those
  // connections.
  server.closeAllConnections();
  server.close();
});

const listen = (listener: (event: object) => void) =>
  hear(api, 'account', listener, new AbortController().signal).then(
    () => 'ended',
    (error: Error) => error.message,
  );

test('two events may share a part, and one may take several', async () => {
  answer = async (response) => {
    // Byte 22 is the first half of ë and byte 23 the second, so the decoder must carry one byte
    // over. The second part then brings the rest of that event, an empty line to skip and two more
    // events.
    const bytes = Buffer.from('{"type":"a","name":"Zoë"}\n\n{"type":"b"}\n{"type":"c"}\n');
    // In the middle of the ë.
    for (const part of [bytes.subarray(0, 23), bytes.subarray(23)]) {
      response.write(part);
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    response.end();
  };
  const heard = vi.fn();
  expect(await listen(heard)).toBe('ended');
  expect(heard.mock.calls.flat()).toEqual([{ type: 'a', name: 'Zoë' }, { type: 'b' }, { type: 'c' }]);
});

test('a line without an end breaks the stream', async () => {
  // Over the limit of 65,536 with no line break, and the response stays open, so only the length
  // check can end this.
  answer = (response) => response.write('x'.repeat(70_000));
  expect(await listen(() => {})).toBe('Event too large.');
});

test('a stream that has fallen silent while the computer slept is given up', async () => {
  // Only `Date` is faked: real timers must run on for the sockets and for `soon`.
  vi.useFakeTimers({ toFake: ['Date'] });
  answer = (response) => response.write('{"type":"connected"}\n');
  const heard = vi.fn();
  const ended = listen(heard);
  await soon(() => expect(heard).toHaveBeenCalled());
  vi.setSystemTime(Date.now() + 3_600_000);
  expect(await ended).toMatch('dead');
});

test('a clock that is put right leaves nobody without news', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const end = new AbortController();
  let times = 0;
  answer = (response) => {
    times++;
    // `keepHearing` measures its pause with `performance.now()`, which stays real here. The second
    // try therefore comes about 3 seconds after the first, not an hour late.
    vi.setSystemTime(Date.now() - 3_600_000);
    response.end('{"type":"connected"}\n');
  };
  void keepHearing(api, 'account', () => {}, end.signal);
  await soon(() => expect(times).toBe(2));
  end.abort();
});
