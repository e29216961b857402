/*
 * Checks the names and numbers that the chat shows: conversations, unread counts, days and file
 * sizes. Each group calls one function with plain values, and the days are built in local time so
 * that the result doesn't depend on the time zone.
 */
import { expect, test } from 'vitest';
import { chatDayLabel, conversationName, fileSize, unreadFor } from './naming.ts';

/**
 * The last one has no name of any sort and is left out of a group's name.
 */
const members = [
  { id: 'me', name: 'Noor' },
  { id: 'a', name: 'Ilse' },
  { id: 'b', displayName: 'Matteo' },
  { id: 'c' },
];

test.each([
  [{ id: '1', name: 'Kiln' }, 'Kiln'],
  [{ id: '1', name: '' }, 'Board'],
  [{ id: '1', kind: 'direct', name: 'Ilse' }, 'Ilse'],
  [{ id: '1', kind: 'group', name: ' Kiln crew ', members }, 'Kiln crew'],
  [{ id: '1', kind: 'group', name: ' ', members }, 'Ilse, Matteo'],
  [{ id: '1', kind: 'group', members: [members[0]!] }, 'Group message'],
] as const)('%j is called %s', (conversation, name) => expect(conversationName(conversation, 'me')).toBe(name));

test('what is shown counts as read', () => {
  const all = [
    { id: '1', kind: 'direct', unread: 3 },
    { id: '2', kind: 'group', unread: 120 },
    { id: '3', kind: 'direct', unread: -4 },
    { id: '4', unread: 7 },
    { id: '5', kind: 'direct', unread: 'many' },
  ] as const;
  // For the first sum the open conversation is left out, while -4 and "many" count as 0, which
  // leaves 120. With nothing open it is 3 + 120.
  expect([unreadFor(all, 'direct', '1'), unreadFor(all, 'direct', undefined), unreadFor(all, 'board', '1')]).toEqual([
    120, 123, 7,
  ]);
});

test('days by the calendar of this computer', () => {
  // The first of a month, just after midnight.
  const now = new Date(2026, 2, 1, 0, 10).getTime();
  // Twenty minutes before 00:10 on 1 March is still 28 February; 25 hours before is 27 February.
  // Only the year is compared there, since the rest follows the locale.
  const minute = 60_000;
  expect(chatDayLabel(now, now)).toBe('Today');
  expect(chatDayLabel(now - 20 * minute, now)).toBe('Yesterday');
  expect(chatDayLabel(now - 25 * 60 * minute, now)).toMatch(/2026/);
  expect(chatDayLabel('never', now)).toBe('Date unavailable');
});

test.each([
  [900, '900 B'],
  [1536, '2 KB'],
  [1024 ** 2, '1.0 MB'],
  [2.5 * 1024 ** 3, '2.5 GB'],
])('%d bytes are %s', (bytes, text) => expect(fileSize(bytes)).toBe(text));
