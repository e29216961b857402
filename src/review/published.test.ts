/*
 * Runs sharedReview over one ordered list in which the early entries each fail for a different
 * reason, so that a wrong match shows by its id.
 */
import { expect, test } from 'vitest';
import { sharedReview } from './published.ts';

test('the first published, unexpired review that covers the items or groups is theirs', () => {
  const review = (
    id: string,
    sourceIds: string[],
    groupIds: string[] = [],
    more: { status?: 'revoked'; expires_at?: number } = {},
  ) => ({
    ...{ id, status: 'published' as 'published' | 'revoked', expires_at: 100, sourceIds, groupIds },
    ...more,
  });
  const reviews = [
    review('expired', ['a', 'b'], ['g'], { expires_at: 50 }),
    review('revoked', ['a', 'b'], ['g'], { status: 'revoked' }),
    review('part', ['a']),
    review('first', ['a', 'b', 'c']),
    review('second', ['a', 'b'], ['g']),
  ];
  // The clock is in milliseconds and expiry in seconds: at 60 s, 50 is over and 100 still open.
  // "part" lacks b, so "first" wins over "second" by order.
  expect(sharedReview(reviews, ['a', 'b'], [], 60_000)?.id).toBe('first');
  expect(sharedReview(reviews, [], ['g'], 60_000)?.id).toBe('second');
  // Asking for nothing must not match, though every() on an empty list is true.
  expect(sharedReview(reviews, [], [], 60_000)).toBeUndefined();
});
