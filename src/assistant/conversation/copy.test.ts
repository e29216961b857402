/*
 * Pins what the user reads when a request or a step fails. Plain failures go through `errorCopy`,
 * which the table compares whole, text and details together; `settled` then works on its output.
 * Steps go through `toolError`, which first picks a sentence from the result or the error code and
 * lets `errorCopy` word it.
 */
import { expect, test } from 'vitest';
import { errorCopy, type Failure, settled, toolError } from './copy.ts';

test('a failure is one sentence that helps, and details for who wants them', () => {
  // Failure, text, details. Details stay empty only if the message equals the text and there is
  // neither code nor status; a pending hint alone makes them differ, so the last case repeats its
  // message below.
  const cases: [Failure, string, string][] = [
    [{}, 'No error details were returned.', ''],
    [{ message: 'The board is full.\r\nat line 3' }, 'The board is full.', 'The board is full.\r\nat line 3'],
    [
      { message: 'No access.', status: 403, code: 'DENIED' },
      'No access. Check access and the Assistant allowance in Settings.',
      'No access.\nCode: DENIED\nHTTP status: 403',
    ],
    [{ message: 'Unauthorized.', status: 401 }, 'Sign in again to continue.', 'Unauthorized.\nHTTP status: 401'],
    [
      { kind: 'stopped', pending: true },
      'Stopped. Use Resume when you’re ready to continue.',
      'No error details were returned.',
    ],
    [
      { kind: 'limit', status: 429, message: 'Too much.' },
      'This request reached its safety limit. Try again; if it keeps failing, reopen Assistant.',
      'Too much.\nHTTP status: 429',
    ],
    [
      { message: 'The board is full.', pending: true },
      'The board is full. Use Resume to continue the unfinished work.',
      'The board is full.',
    ],
  ];
  for (const [failure, text, details] of cases) expect(errorCopy(failure)).toEqual({ text, details });
  // `settled` cuts by pattern, so a new wording of the Resume hint has to keep matching it.
  for (const failure of [{ kind: 'stopped' }, { status: 429 }, { kind: 'limit' }, {}] as Failure[])
    expect(settled(errorCopy({ ...failure, pending: true })).text).not.toContain('Resume');
});

test('a failed step says the sentence that its tool gave', () => {
  const result = '{"error":"Choose a timestamp within the reference video."}';
  expect(toolError({ text: 'frame', result })).toEqual({
    text: 'Choose a timestamp within the reference video.',
    details: result,
  });
  // Without JSON there is no `error` field, so the result itself becomes the message, ahead of
  // `text`.
  expect(toolError({ text: 'frame', result: 'No frame.' })).toEqual({ text: 'No frame.', details: '' });
  for (const error of [
    'The arguments of this call are no JSON object. Call the tool again with valid ones.',
    'Choose current board object IDs and their collection.',
    'Fitting boundaries requires groupIds only.',
    'Apply table changes separately.',
  ])
    expect(toolError({ result: JSON.stringify({ error }) }).text).toMatch('Kestle looks for another way.');
  // Only what precedes the first colon is tested, so an object's name such as Lamp can't get the
  // sentence replaced.
  for (const error of [
    'This board is view only.',
    'An object or its containing group/layer is locked: Lamp',
    'Up to 40 columns are supported.',
  ])
    expect(toolError({ result: JSON.stringify({ error }) }).text).toBe(error);
  // A known code wins over the sentence, and the details keep the raw result.
  const forModel = '{"error":"Call use_current_board first."}';
  expect(toolError({ result: forModel, errorCode: 'BOARD_AUTHORIZATION_REQUIRED' })).toEqual({
    text: expect.stringContaining('Say which board you mean'),
    details: `${forModel}\nCode: BOARD_AUTHORIZATION_REQUIRED`,
  });
  expect(toolError({ text: 'The step was interrupted.' }).text).toBe('The step was interrupted.');
});
