/*
 * Checks the two functions behind a row of reactions. `stableReactions` keeps its order in an
 * array that the caller holds from call to call, while `toggleReaction` works out a new row and
 * leaves the one it was given as it was.
 */
import { expect, test } from 'vitest';
import type { Reaction } from './messages.ts';
import { reactedBy, stableReactions, toggleReaction } from './reactions.ts';

const reaction = (emoji: string, people: string[], mine = false): Reaction => ({
  ...{ emoji, count: people.length, mine },
  people: JSON.stringify(people),
});
const read = (reactions: readonly Reaction[]): string =>
  reactions.map((each) => `${each.emoji}${each.count}${each.mine ? '*' : ''} ${reactedBy(each)}`).join(' | ');

test('reactions keep their places, and a new one goes last', () => {
  // All four calls share this array, so what each one drops or appends decides the places in the
  // next.
  const order: string[] = [];
  const [up, heart, fire] = [reaction('👍', ['Ann']), reaction('❤', ['Ann']), reaction('🔥', ['Ann'])];
  stableReactions([up, heart], order);
  expect(stableReactions([fire, heart, up], order).map(({ emoji }) => emoji)).toEqual(['👍', '❤', '🔥']);
  // One that has gone and comes back is a new one.
  stableReactions([heart, fire], order);
  expect(stableReactions([up, heart, fire], order).map(({ emoji }) => emoji)).toEqual(['❤', '🔥', '👍']);
});

test('a reaction is given, and taken back', () => {
  // A count as text and names that can't be read: '2' becomes 2 + 1 = 3, and Bo is then the only
  // name.
  const start = [reaction('👍', ['Ann']), { ...reaction('❤', []), count: '2' as never, people: 'unreadable' }];
  const given = toggleReaction(start, '❤', 'Bo');
  expect([given.remove, read(given.reactions)]).toEqual([false, '👍1 Ann | ❤3* Bo']);
  const back = toggleReaction([reaction('👍', ['Bo'], true)], '👍', 'Bo');
  expect(back).toEqual({ remove: true, reactions: [] });
  expect(read(start)).toBe('👍1 Ann | ❤2 ');
});
