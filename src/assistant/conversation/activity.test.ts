/*
 * Checks how messages fold into entries, with both sides written as short strings: `conversation`
 * turns lines into messages, and `laidOut` joins the keys of the resulting entries. An activity
 * reads `r1(1,2)`, with the ids of its steps, then `…` while it is worked on and `!` if something
 * failed.
 */
import { expect, test } from 'vitest';
import { activityEntries } from './activity.ts';
import type { Message } from './conversation.ts';

/** `user r1` and `tool r1 failed` are messages; their ids are their places. */
const conversation = (...lines: string[]): Message[] =>
  lines.map((line, at) => {
    const [role, requestId, status] = line.split(' ');
    // A `-` leaves `requestId` out altogether, and a line of two words leaves `status` undefined.
    return { id: String(at), role, text: '', ...(requestId !== '-' && { requestId }), status } as Message;
  });
const laidOut = (messages: Message[], working?: boolean): string =>
  activityEntries(messages, working)
    .map((entry) =>
      entry.kind === 'activity'
        ? `${entry.key}(${entry.steps.map(({ id }) => id)})${entry.working ? '…' : ''}${entry.failed ? '!' : ''}`
        : entry.key,
    )
    .join(' ');

test.each([
  [
    'steps stand under their request, and what failed also by itself',
    'user r1, tool r1, tool r1 failed, assistant r1',
    '0 r1(1,2)! error-2 3',
  ],
  ['a request without steps has no activity', 'user r1, assistant r1', '0 1'],
  ['a step that is told later joins its own request', 'user r1, user r2, tool r1', '0 r1(2) 1'],
  ['steps of no request stand by themselves', 'tool -, tool -, user r1', 'legacy-0(0,1) 2'],
  ['an error marks what it ended', 'user r1, tool r1, error r1', '0 r1(1)! 2'],
])('%s', (_, lines, expected) => expect(laidOut(conversation(...lines.split(', ')))).toBe(expected));

test('what the user has stopped in the middle of a step is told once', () => {
  const [request, step, error] = conversation('user r1', 'tool r1 failed', 'error r1');
  // Without the `errorCode`, `error-1` would stand between the activity and message 2.
  expect(laidOut([request!, { ...step!, errorCode: 'STOPPED' }, error!])).toBe('0 r1(1)! 2');
});

// Neither request has steps: the activity of r1 is dropped, while r2 stays as the current one,
// hence the empty `()`.
test('the last request shows that it is being worked on, before there is any step', () =>
  expect(laidOut(conversation('user r1', 'assistant r1', 'user r2'), true)).toBe('0 1 2 r2()…'));
