/*
 * Holds the rules for review comments to account: their order, which of them a filter lets
 * through, the label for who sees them, initials, and the limits on a new one. Each test builds
 * plain objects in memory and compares ids or strings, so nothing has to be set up or put away.
 */
import { expect, test } from 'vitest';
import type { ReviewComment } from '../model/scene.ts';
import { authorInitials, type NoteFilter, newComment, shownComments, visibility } from './comments.ts';

/**
 * Neither shared nor reviewOrigin is set here, so a bare comment runs through the fallbacks for
 * both.
 */
const comment = (id: string, fields: Partial<ReviewComment> = {}): ReviewComment => ({
  ...{ id, author: 'Ana', text: id, start: 0, created: 0, resolved: false },
  ...fields,
});

test('comments stand in the order of their times, then of their writing', () => {
  const all = [
    comment('c', { start: 4 }),
    comment('b', { start: 2, created: 9 }),
    comment('a', { start: 2, created: 5 }),
  ];
  expect(shownComments(all, 'all', false).map(({ id }) => id)).toEqual(['a', 'b', 'c']);
});

test.each<[NoteFilter, string[]]>([
  ['all', ['mine', 'internal', 'guest', 'review-7', 'hidden guest']],
  ['client', ['guest', 'review-7']],
  ['internal', ['internal', 'hidden guest']],
])('the filter "%s" lets through %j', (filter, shown) => {
  // A comment without an origin is judged by its id: 'review-7' counts as a guest's. All stand at
  // the same time, so the stable sort keeps the order of this list.
  const all = [
    comment('mine', { reviewOrigin: 'app' }),
    comment('internal', { shared: false }),
    comment('guest', { reviewOrigin: 'guest' }),
    comment('review-7'),
    comment('hidden guest', { reviewOrigin: 'guest', shared: false }),
    comment('done', { resolved: true }),
  ];
  expect(shownComments(all, filter, false).map(({ id }) => id)).toEqual(shown);
});

test('who may see a comment stands on its card', () => {
  // The third case shows that shared: false outweighs the guest's origin.
  const fields: Partial<ReviewComment>[] = [{}, { reviewOrigin: 'guest' }, { reviewOrigin: 'guest', shared: false }];
  expect(fields.map((each) => visibility(comment('a', each)))).toEqual(['Shared', 'Client', 'Internal']);
});

test.each([
  ['ana maria lima', 'AM'],
  ['  zoë', 'Z'],
  ['   ', 'Y'],
])('"%s" is shown as %s', (name, letters) => {
  expect(authorInitials(name)).toBe(letters);
});

test('a new comment fits into a board, whoever wrote it', () => {
  const draft = { start: 1, end: null, shared: true };
  // The author has 178 characters after trimming and is cut to 80; the text has 5000 and is cut to
  // 4000.
  const long = newComment({ author: ' A '.repeat(60), text: ` ${'x'.repeat(5000)}`, ...draft }, 'a', 7);
  expect([long.author.length, long.text.length]).toEqual([80, 4000]);
  expect(newComment({ author: '  ', text: 'b', ...draft }, 'a', 7)).toMatchObject({
    author: 'You',
    text: 'b',
    created: 7,
  });
});
