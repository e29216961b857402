/*
 * Checks moved and groupsOf on lists written as short text, which list reads and text writes back,
 * so that each case shows the order before and after.
 */
import { expect, test } from 'vitest';
import { groupsOf, moved } from './library-order.ts';

// 'a b/Charts' is widget a without a group and widget b in Charts.
const list = (text: string) => text.split(' ').map((part) => ({ id: part[0]!, group: part.slice(2) }));
const text = (widgets: readonly { id: string; group: string }[]) =>
  widgets.map(({ id, group }) => (group ? `${id}/${group}` : id)).join(' ');

// To the end of group X, the others are b/X, c and d: the last X is at 0, so a goes in at 1. A
// group that nobody has yet puts the widget at the end of the list. Beside itself, even the new
// group is ignored.
test.each([
  ['before another', 'a b/X c/X', ['a', 'X', { id: 'c', after: false }], 'b/X a/X c/X'],
  ['after another', 'a b/X c/X', ['a', 'X', { id: 'b', after: true }], 'b/X a/X c/X'],
  ['to the end of a group', 'a b/X c d', ['a', 'X'], 'b/X a/X c d'],
  ['out of its group', 'a b/X', ['b', ''], 'a b'],
  ['into a new group', 'a b', ['a', 'Y'], 'b a/Y'],
  ['beside itself', 'a b', ['a', 'X', { id: 'a', after: true }], 'a b'],
  ['that is gone', 'a b', ['z', 'X'], 'a b'],
] as const)('a widget moves %s', (_, before, [id, group, beside], after) => {
  expect(text(moved(list(before), id, group, beside))).toBe(after);
});

test('the ungrouped widgets come first', () => {
  expect(groupsOf(list('a/X b c/Y d/X'))).toEqual(['', 'X', 'Y']);
});
