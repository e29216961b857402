import fc from 'fast-check';
import { expect, test } from 'vitest';
import { mergeText, runsAfter } from './text-merging.ts';

test.each([
  ['both go on at the end', 'Oak?', 'Oak? Ash.', 'Oak? Elm.', 'Oak? Ash. Elm.'],
  ['at both ends', 'Oak', 'Oak!', 'An Oak', 'An Oak!'],
  [
    'between what another has changed at two places',
    'one two three',
    'one two, three',
    'One two three.',
    'One two, three.',
  ],
  ['one takes away what the other leaves', 'Oak and ash', 'Oak', 'Oak and ash?', 'Oak?'],
  ['one rewrites what the other goes on with', 'ash', 'oak', 'ash tree', 'oak tree'],
  ['both rewrite the same', 'ash', 'elm', 'pine', 'elmpine'],
  ['both correct the same', 'teh ash', 'the ash', 'the ash', 'the ash'],
  ['letters of two halves', 'so 😀', 'so 😁', 'so 😀 😂', 'so 😁 😂'],
])('%s', (_, had, mine, theirs, both) => expect(mergeText(had, mine, theirs, false)).toBe(both));

test('an undo takes back one’s own words, and nothing that somebody has rewritten', () => {
  expect(mergeText('Oak? Ash.', 'Oak?', 'Oak? Ash. Elm.', true)).toBe('Oak? Elm.');
  expect(mergeText('Oak. Ash.', 'Oak.', 'Oak. Elm! Ash.', true).trim()).toBe('Oak.Elm!');
  expect(mergeText('ash', 'elm', 'oak', true)).toBe('oak');
});

test('two who write at the same place, letter by letter, keep their words whole', () => {
  const order = fc.array(fc.boolean(), { maxLength: 60 });
  const write = (turns: readonly boolean[]): void => {
    let text = 'Oak?';
    const writers = [' Mara says this.', ' Ilse would rather have that.'].map((words) => ({
      words: [...words],
      had: text,
    }));
    const type = (who: number): void => {
      const writer = writers[who]!;
      const next = writer.had + (writer.words.shift() ?? '');
      text = mergeText(writer.had, next, text, false);
      writer.had = next;
    };
    for (const turn of turns) type(Number(turn));
    while (writers.some(({ words }) => words.length)) for (const who of [0, 1]) type(who);
    expect(text).toContain('Mara says this.');
    expect(text).toContain('Ilse would rather have that.');
    expect(text).toHaveLength('Oak? Mara says this. Ilse would rather have that.'.length);
  };
  fc.assert(fc.property(order, write));
});

test('two who begin alike at the same place keep their words whole, a few letters at a time', () => {
  const said = [
    'I think oak is fine.',
    'I like the ash in it.',
    'It has to be cheaper.',
    'This one is too thin.',
    'Then take oak.',
  ];
  const letters = fc.array(fc.integer({ min: 7, max: 9 }), { minLength: 10, maxLength: 10 });
  const write = (both: readonly string[], speeds: readonly number[]): void => {
    let text = 'Oak?';
    const had = [text, text];
    for (const [turn, speed] of speeds.entries()) {
      const who = turn % 2;
      const next = `Oak? ${both[who]}`.slice(0, had[who]!.length + speed);
      text = mergeText(had[who]!, next, text, false);
      had[who] = next;
    }
    for (const words of both) expect(text).toContain(words);
  };
  fc.assert(fc.property(fc.shuffledSubarray(said, { minLength: 2, maxLength: 2 }), letters, write));
});

test('styles stay with their words', () => {
  const bold = { key: 'bold', value: true } as const;
  expect(runsAfter([{ ...bold, start: 4, end: 7 }], 'Oak ash', '😀 Oak or ash?')).toEqual([
    { ...bold, start: 10, end: 13 },
  ]);
});
