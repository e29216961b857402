/*
 * Checks the three steps of a mention: finding the name before the caret, offering people for it,
 * and telling from the finished text who is meant.
 */
import { expect, test } from 'vitest';
import { mentioned, nameBefore, offered } from './mentions.ts';

test.each([
  ['@', ''],
  ['so @ma', 'ma'],
  ['\n@Mara Oe', 'Mara Oe'],
  ['me@ma', undefined],
  ['@a\nb', undefined],
  [`@${'a'.repeat(30)}`, 'a'.repeat(30)],
  [`@${'a'.repeat(31)}`, undefined],
])('before the caret %j: %j', (text, name) => expect(nameBefore(text, 30)).toBe(name));

/**
 * An id is the place in this list, so the two people called Matteo are 3 and 4.
 */
const people = ['Ann', 'Anna', 'Ann Lee', 'Matteo', 'Matteo', '田中', 'สมชาย'].map((name, at) => ({
  id: String(at),
  name,
}));

test('people are offered by any part of their names, and no more than eight', () => {
  expect(offered(people, 'NN').map(({ id }) => id)).toEqual(['0', '1', '2']);
  expect(offered([...people, ...people], '')).toHaveLength(8);
});

test.each([
  ['@Anna, see @Ann Lee.', [], ['1', '2']],
  ['write to a@Ann.example', [], []],
  ['@Matteo!', [], ['3', '4']],
  ['@Matteo!', ['4'], ['4']],
  ['their name was deleted', ['0'], []],
  ['@Ann, for short', ['2'], ['2', '0']],
  // Whoever is shown as mentioned is told.
  ['ask @anna', [], ['1']],
  ['明日は@田中さんに', [], ['5']],
  ['คุณ@สมชายครับ', [], ['6']],
  ['@田中x, @田中2, @Annaさん, @Annaи', [], ['1']],
])('%j with %j chosen mentions %j', (text, chosen, ids) => {
  expect(mentioned(text, people, chosen)).toEqual(ids);
});
