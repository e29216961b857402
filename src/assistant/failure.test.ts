/*
 * Checks how describeFailure sorts errors, words its advice and removes keys. A table of inputs
 * pins down which class wins, with neighbours such as "blocked" beside "locked" that must not be
 * confused. Two tests look at the service named and the hint for transfers, and the last combines
 * fixed samples with random text around a random key.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { describeFailure } from './failure.ts';

test('a failure is known by its words, those of the board first', () => {
  const cases: [unknown, string][] = [
    ['Stopped', 'stopped'],
    ['Stopped at noon', 'request_failed'],
    [new Error('A group member is missing or locked.'), 'locked'],
    ['The request was blocked by the network.', 'service_unavailable'],
    [{ message: 'Denied.', status: 401, provider: 'ai' }, 'ai_auth'],
    [{ message: 'Denied.', status: 401 }, 'request_failed'],
    ['The model\nwas not found.', 'model_unavailable'],
    ['Google answered 403.', 'gmail_connection'],
    ['ENOENT: no such file', 'original_unavailable'],
    ['path/not_found/..', 'dropbox_folder'],
    ['No widget code came back.', 'widget_creation'],
    ['Wait for the current Assistant operation.', 'busy'],
    [new DOMException('', 'TimeoutError'), 'service_unavailable'],
    [undefined, 'request_failed'],
    [Object.create(null), 'request_failed'],
  ];
  // The code also serves as the message of the assertion, so a failing row can be told from the
  // others.
  for (const [error, code] of cases) expect(describeFailure(error).code, code).toBe(code);
});

test('the service that limits requests is named', () => {
  const failure = describeFailure({ message: 'Dropbox says no.', status: 429 }, { provider: 'Claude' });
  expect(failure.title).toBe('Dropbox paused this request');
  // The text names Dropbox here too, but `provider: 'ai'` outranks the words, so the advice speaks
  // of Claude.
  const ofModel = describeFailure({ message: 'Dropbox tool.', status: 429, provider: 'ai' }, { provider: 'Claude' });
  expect(ofModel.next).toBe('Wait and retry. If it continues, check Claude usage and billing.');
});

test('an interrupted transfer points to its report', () => {
  expect(describeFailure('Broken.', { operation: 'import-media' })).toEqual({
    code: 'request_failed',
    title: 'Assistant could not finish',
    message: 'The request stopped before it could finish.',
    next: 'Try again. If it keeps failing, try one task at a time. Check the import or transfer report for any files already completed before retrying.',
    action: 'retry',
    operation: 'import-media',
    details: 'Broken.',
  });
});

test('no key or token is shown', () => {
  const cases = [
    ['"Authorization: Bearer abc.def-1" refused', '"Authorization: [redacted]" refused'],
    ['GET /cb?state=1&code=4%2F0&scope=mail failed', 'GET /cb?state=1&code=[redacted]&scope=mail failed'],
    ["key 'sk-proj-0123456789/x' unknown", "key '[redacted]' unknown"],
  ];
  for (const [text, details] of cases) expect(describeFailure(text).details).toBe(details);
  // Without spaces, quotes or `&`, so both patterns of the redaction take the key to its end.
  const secret = fc.stringMatching(/^[\w-]{12,40}$/);
  const around = fc.constantFrom(
    (key: string) => `Bearer ${key}`,
    (key: string) => `https://a.b/?token=${key}`,
  );
  // The text in front may run to 2000 characters, so the key can lie before, across or after the
  // cut at 1200.
  fc.assert(
    fc.property(fc.string({ maxLength: 2000 }), secret, around, (text, key, write) => {
      const { details } = describeFailure(`${text} ${write(key)} ${text}`);
      return details.length <= 1200 && !details.includes(key);
    }),
  );
});
