/*
 * Checks how pages of messages are joined, with each page written as a short text of numbers. The
 * helper `page` turns such text into a page and `read` turns the result back, so a case shows both
 * the order and whether earlier messages remain.
 */
import { expect, test } from 'vitest';
import { extended, refreshed } from './message-pages.ts';
import type { Message, MessagePage } from './messages.ts';

/** "…3 4": the messages 3 and 4, and there are earlier ones. */
function page(text: string): MessagePage {
  // Without the filter an empty text would become one message numbered 0.
  const numbers = text.replace('…', '').split(' ').filter(Boolean);
  const messages = numbers.map((seq) => ({ id: seq, seq: Number(seq) }) as Message);
  return { messages, hasMore: text.startsWith('…') };
}
const read = ({ messages, hasMore }: MessagePage): string =>
  `${hasMore ? '…' : ''}${messages.map(({ seq }) => seq).join(' ')}`;

// The gap from 3 to 5 counts as a hole only when the newest page says there are earlier messages.
test.each([
  ['new messages follow', '…1 2 3', '…2 3 4', '…1 2 3 4'],
  ['the first ones are kept', '1 2 3', '…3 4 5', '1 2 3 4 5'],
  ['between them some may be missing', '1 2 3', '…5 6 7', '…5 6 7'],
  ['the service has nothing older, so nothing is missing', '1 2 3', '5 6 7', '1 2 3 5 6 7'],
  ['nothing was loaded', '', '…5 6', '…5 6'],
  ['all messages have gone', '1 2', '', ''],
])('%s', (_, loaded, newest, expected) => expect(read(refreshed(page(loaded), page(newest)))).toBe(expected));

test('earlier messages come in front, each once', () => {
  expect(read(extended(page('…4 5'), page('…2 3 4')))).toBe('…2 3 4 5');
  expect(read(extended(page('…4 5'), page('1 2 3')))).toBe('1 2 3 4 5');
});
