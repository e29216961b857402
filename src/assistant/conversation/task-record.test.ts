/*
 * Checks when `refresh` adds a task record to a model's input and which requests that record
 * holds. Conversations are built in memory, and the records are read back as JSON from the second
 * line of each message.
 */
import { expect, test } from 'vitest';
import type { Conversation, Message, Run } from './conversation.ts';
import type { ModelInput } from './model-input.ts';
import { refresh, taskRecordLine } from './task-record.ts';

const message = (id: string, text: string, changes: Partial<Message> = {}): Message => {
  return { id, role: 'user', text, boardKey: 'b', ...changes };
};
const talk = (...messages: Message[]): Conversation => ({ boardKey: 'b', messages });
/**
 * `started: 0` fixes the record's time at the beginning of 1970. Without `email`, the request that
 * was permitted to read mail stays out.
 */
const run: Run = { id: 'r1', started: 0, boardKey: 'b', boardName: 'Film', board: true };

/** The records in the input, the last one last. */
const records = (input: ModelInput) => input.map(({ content }) => JSON.parse(String(content).split('\n')[1]!));

test('a request is told once, and anew when what it may use has changed', () => {
  const conversation = talk(message('1', 'Sort them.'), message('2', 'See my mail.', { permissions: { email: true } }));
  const once = refresh([], conversation, run);
  // `toBe` asks for the same array: nothing is copied when the last record still holds.
  expect(refresh(once, conversation, run)).toBe(once);
  expect(conversation.taskState).toEqual({ version: 1, requestIds: ['1'], latestRequestId: '1', boardKey: 'b' });
  expect(String(once[0]!['content'])).toMatch(`${taskRecordLine}\n{`);
  expect(records(once)[0]).toMatchObject({
    currentTime: '1970-01-01T00:00:00.000Z',
    requests: [{ id: '1', boardKey: 'b', text: 'Sort them.' }],
    otherRequests: [],
    totalRequests: 1,
    currentBoardName: 'Film',
    needsBoardAuthorization: false,
  });
  const withMail = refresh(once, conversation, { ...run, email: true });
  expect(records(withMail)[1].requests).toHaveLength(2);
  // Back as it was, the record that is true must be the last one.
  expect(refresh(withMail, conversation, run)).toHaveLength(3);
});

// The budget is 48,000 bytes and each text takes 1,000, so 48 fit: request 0 and the newest 47,
// 103 to 149. Of the 102 left over, the last 100 are listed, 3 to 102.
test('the first request and the newest are told word for word, as far as there is room', () => {
  const many = Array.from({ length: 150 }, (_, index) => message(`${index}`, 'x'.repeat(1000)));
  const [told] = records(refresh([], talk(...many), run));
  const ids = (list: { id: string }[]) => list.map(({ id }) => Number(id));
  expect(ids(told.requests)).toEqual([0, ...Array.from({ length: 47 }, (_, index) => index + 103)]);
  expect(ids(told.otherRequests)).toEqual(Array.from({ length: 100 }, (_, index) => index + 3));

  // Each é takes two bytes in UTF-8, so 60,000 bytes exceed the budget; the first request is
  // passed over and the smaller one still fits.
  const long = talk(message('a', 'é'.repeat(30_000)), message('b', 'Go on.'));
  const [{ requests, otherRequests }] = records(refresh([], long, run));
  expect(requests).toEqual([{ id: 'b', boardKey: 'b', text: 'Go on.' }]);
  expect(otherRequests).toEqual([{ id: 'a', characters: 30_000, preview: 'é'.repeat(100) }]);
});
