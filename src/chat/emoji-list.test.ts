/*
 * Checks the emoji list against the real data and the picker's rows made from it: search, skin
 * tones, recent ones and the workspace's own. Two helpers carry the tests: one fills in a wish
 * that leaves everything out, the other collects the emoji between a heading and the next.
 */
import { expect, test } from 'vitest';
import { allEmoji, type Emoji, mostRecent, ofWorkspace, type Row, rowsOf, type Wish } from './emoji-list.ts';

const rows = (wish: Partial<Wish>, all: readonly Emoji[] = allEmoji): Row[] =>
  rowsOf(all, { query: '', tone: 0, recent: [], ...wish });
const under = (category: string, all: Row[]): string[] => {
  // A heading that is missing gives 0 here. The first row is a heading itself, so the stretch is
  // then empty.
  const from = all.indexOf(category as never) + 1;
  const to = all.findIndex((row, at) => at >= from && typeof row === 'string');
  return all
    .slice(from, to < 0 ? undefined : to)
    .flatMap((row) => (typeof row === 'string' ? [] : row.map((each) => each.emoji)));
};

test('every emoji is one that systems know, in every tone', () => {
  const withSequences = 'v';
  // RGI_Emoji matches sequences of several code points, which regular expressions allow only with
  // the "v" flag.
  const known = new RegExp('^\\p{RGI_Emoji}$', withSequences);
  expect(allEmoji.filter(({ emoji }) => !known.test(emoji)).map(({ emoji, name }) => `${emoji} ${name}`)).toEqual([]);
  expect(allEmoji.length).toBeGreaterThan(3000);
});

test('a search looks into names, and finds an emoji itself', () => {
  const found = rows({ query: ' CAT ' });
  expect(under('Nature', found)).toContain('🐈');
  expect(under('Faces', found)).toContain('😺');
  // Headings without emoji are left out, so one match gives two rows.
  expect(rows({ query: '🐈' })).toEqual(['Nature', [expect.objectContaining({ emoji: '🐈' })]]);
  expect(rows({ query: 'no such thing' })).toEqual([]);
});

test('people come without a tone and in the chosen one', () => {
  const people = under('People', rows({ tone: 3 }));
  expect(people).toEqual(expect.arrayContaining(['👋', '👋🏽']));
  expect(people).not.toContain('👋🏻');
});

test('the recent ones come first, newest first, and the workspace’s own last', () => {
  const all = [...allEmoji, ofWorkspace({ name: 'kiln' })];
  // The dark hand is missing from the recent ones because tone 1 is chosen, and the kiln because
  // the workspace's own stand only under their heading.
  const found = rows({ tone: 1, recent: ['👋🏻', ':custom_kiln:', '👋🏿', '🔥'] }, all);
  expect(under('Recent', found)).toEqual(['👋🏻', '🔥']);
  expect(found.slice(-2)).toEqual(['Custom', [ofWorkspace({ name: 'kiln' })]]);
});

test('forty are remembered, each once', () => {
  const forty = Array.from({ length: 40 }, (_, i) => String(i));
  // With the new one there are 41, so the last, "39", drops out.
  expect(mostRecent(forty, 'new')).toEqual(['new', ...forty.slice(0, 39)]);
  expect(mostRecent(forty, '7').filter((each) => each === '7')).toEqual(['7']);
});
