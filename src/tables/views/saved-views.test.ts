/*
 * Checks how a submitted list of views is merged with the stored one for the member `ana`, and how
 * stored views from elsewhere are read. Many cases set Ana against views that Ben owns. `merged`
 * turns a result or a refusal into one string, so a single table of cases covers both.
 */
import { expect, test } from 'vitest';
import { mergeViews, storedViews } from './saved-views.ts';

const view = (id: string, part: object = {}) => ({
  id,
  name: `View ${id}`,
  description: '',
  scope: 'team',
  locked: false,
  config: { hidden: ['a'] },
  ...part,
});
/**
 * The owner is added last, so no `part` can replace it.
 */
const bens = (id: string, part: object = {}) => ({ ...view(id, part), ownerId: 'ben' });
const private_ = { scope: 'personal' };

/** The ids and owners that come out when Ana submits a list, or the refusal. */
function merged(stored: unknown, submitted: unknown): string {
  try {
    // An empty result gives an empty string, distinct from a refusal, which starts with its
    // status.
    return mergeViews(stored, submitted, 'ana')
      .map(({ id, ownerId }) => `${id}:${ownerId}`)
      .join(' ');
  } catch (error) {
    const { status, message } = error as Error & { status: number };
    return `${status} ${message}`;
  }
}

test('members change what is theirs or open to them, and nothing else', () => {
  const invalid = '400 Invalid saved view.';
  const locked = '403 Only the view creator can change its lock or a locked configuration.';
  // Ana submits fifty; Ben's private view is kept beside them and makes 51, which is refused.
  const fifty = Array.from({ length: 50 }, (_, id) => view(`${id}`));
  // A private view is refused with 403 though its config is invalid too, so access has to be
  // checked before content. An owner that Ana submits is ignored for a new view.
  const cases: [string, unknown, unknown, string][] = [
    ['nothing submitted', [bens('b')], undefined, 'b:ben'],
    ['a new view belongs to its maker', [], [view('a', { ownerId: 'ben' })], 'a:ana'],
    ['an open view keeps its owner', [bens('b')], [view('b', { name: 'New', config: {} })], 'b:ben'],
    ['an open view left out is deleted', [bens('b')], [], ''],
    ['a private view left out stays, at the end', [bens('b', private_)], [view('a')], 'a:ana b:ben'],
    ['a locked view left out', [bens('b', { locked: true })], [], '403 Only the creator can delete this locked view.'],
    ['a locked view as it was', [bens('b', { locked: true })], [view('b', { locked: true })], 'b:ben'],
    ['a locked view edited', [bens('b', { locked: true })], [view('b', { locked: true, description: 'x' })], locked],
    ['locking another’s view', [bens('b')], [view('b', { locked: true })], locked],
    ['hiding another’s view', [bens('b')], [view('b', private_)], locked],
    ['another’s private view', [bens('b', private_)], [view('b', { config: 5 })], '403 This is a private view.'],
    ['two views with one id', [], [view('a'), view('a')], invalid],
    ['a name of spaces', [], [view('a', { name: '  ' })], invalid],
    ['an unknown setting', [], [view('a', { config: { zoom: 1 } })], invalid],
    ['a width as text', [], [view('a', { config: { widths: { a: '30' } } })], invalid],
    ['a filter without a field', [], [view('a', { config: { workflow: { filters: [{}] } } })], invalid],
    ['51 with the private one', [bens('b', private_)], fifty, invalid],
  ];
  for (const [name, stored, submitted, expected] of cases) expect(merged(stored, submitted), name).toBe(expected);
  // The merged name is trimmed, not just tested for being blank.
  expect(mergeViews([], [view('a', { name: ' Mine ' })], 'ana')[0]!.name).toBe('Mine');
});

test('what a table from elsewhere calls views is read with care', () => {
  expect(storedViews('views')).toEqual([]);
  // Entries without a usable id are dropped, and a view without an owner gets an empty one instead
  // of being lost.
  expect(storedViews([null, { id: 5 }, view('a')])).toEqual([{ ...view('a'), ownerId: '' }]);
});
