/*
 * Pins down how `read` serves a conversation, as pages of messages or as one message in stretches.
 * Both work on the same fixture and hand back `nextOffset`, which is the next call's offset, or
 * null at the end.
 */
import { expect, test } from 'vitest';
import type { Conversation, Run } from './conversation.ts';
import { read } from './transcript.ts';

/**
 * Of these 63 messages a run without `email` can read 61: the tool's row is dropped for its role,
 * `mail` for its permission.
 */
const conversation: Conversation = {
  boardKey: 'b',
  messages: [
    ...Array.from({ length: 60 }, (_, index) => ({ id: `${index}`, role: 'user' as const, text: `Request ${index}` })),
    { id: 'tool', role: 'tool', text: 'query_board' },
    { id: 'mail', role: 'assistant', text: 'From your mail', permissions: { email: true } },
    { id: 'long', role: 'assistant', text: 'abc'.repeat(5000) },
  ],
};
const run: Run = { id: 'r', started: 0, boardKey: 'b' };

test('the conversation is read in pages', () => {
  // Limits are clamped to 1 to 50. From offset 30 a page of 50 would reach 80, past the 61, so
  // nothing follows.
  const cases: [object, string, string, number | null][] = [
    // arguments, first and last message, where to go on
    [{}, '0', '29', 30],
    [{ limit: 500, offset: '30' }, '30', 'long', null],
    [{ limit: 500 }, '0', '49', 50],
    [{ limit: -1, offset: -5 }, '0', '0', 1],
  ];
  for (const [args, first, last, next] of cases) {
    const { messages = [], nextOffset } = read(conversation, run, { ...args });
    expect([messages[0]?.id, messages.at(-1)?.id, nextOffset], JSON.stringify(args)).toEqual([first, last, next]);
  }
});

test('a long message is read in stretches, and a hidden one not at all', () => {
  const start = read(conversation, run, { messageId: 'long' });
  // 12,000 characters are the longest stretch, which leaves 3,000 for the second call.
  expect(start).toMatchObject({ characters: 15_000, nextOffset: 12_000 });
  const rest = read(conversation, run, { messageId: 'long', offset: start.nextOffset });
  expect(`${start.text}${rest.text}`).toBe('abc'.repeat(5000));
  expect(rest.nextOffset).toBe(null);
  expect(() => read(conversation, run, { messageId: 'mail' })).toThrow(
    'That message is unavailable with the current conversation permissions.',
  );
  expect(read(conversation, { ...run, email: true }, { messageId: 'mail' }).text).toBe('From your mail');
});
