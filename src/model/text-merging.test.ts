/*
 * Checks how changes of several writers to one text are merged, on fixed cases first and then with
 * fast-check on random texts and orders of typing. In the typing tests each writer keeps a text of
 * their own that never takes in the other's words, and every step is merged from it into the
 * shared `text`. So each change is made on an outdated state, and the end must still hold what
 * both have written. The last test follows a style through such a change.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { mergeText, runsAfter } from './text-merging.ts';

// After the title come the text both had, mine, theirs and the merged one. A correction that both
// make counts once ("teh" to "the"), while new words that both add count for each of them: "Oak?
// Yes. Yes."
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
  ['one takes away what the other goes on with', 'Oak and ash', 'Oak', 'Oak and ash?', 'Oak and ash?'],
  ['one rewrites what the other goes on with', 'ash', 'oak', 'ash tree', 'oak tree'],
  ['both rewrite the same', 'ash', 'elm', 'pine', 'elm pine'],
  ['a price', 'Price: 1200 €', 'Price: 1350 €', 'Price: 1400 €', 'Price: 1350 1400 €'],
  ['whole sentences', 'Plan for Monday', 'Meeting at Noon', 'Lunch with Ilse', 'Meeting at Noon Lunch with Ilse'],
  ['without blanks between words', '今日は会議です', '明日は会議です', '今日は休みです', '明日は休みです'],
  ['both go on behind the same word', 'Call Ilse', 'Call Ilse.', 'Call Ilse, before nine', 'Call Ilse, before nine.'],
  ['or the other way round', 'Call Ilse', 'Call Ilse, before nine', 'Call Ilse.', 'Call Ilse, before nine.'],
  ['or with letters of it', 'two oak', 'two oaks', 'two oak, one elm', 'two oaks, one elm'],
  ['both correct the same', 'teh ash', 'the ash', 'the ash', 'the ash'],
  ['both add what a word lacks', 'th ash', 'the ash', 'the ash', 'the ash'],
  ['both say the same', 'Oak?', 'Oak? Yes.', 'Oak? Yes.', 'Oak? Yes. Yes.'],
  ['letters of two halves', 'so 😀', 'so 😁', 'so 😀 😂', 'so 😁 😂'],
])('%s', (_, had, mine, theirs, both) => expect(mergeText(had, mine, theirs, false)).toBe(both));

test('an undo takes back one’s own words, and nothing that somebody has rewritten', () => {
  // The undo takes away units 4 to 9, " Ash."; " Elm." was put in at 9, right behind them, and so
  // isn't part of what goes.
  expect(mergeText('Oak? Ash.', 'Oak?', 'Oak? Ash. Elm.', true)).toBe('Oak? Elm.');
  // "Elm! " was put in amid the removed stretch and brings its blank along, which `trim` takes off
  // the end.
  expect(mergeText('Oak. Ash.', 'Oak.', 'Oak. Elm! Ash.', true).trim()).toBe('Oak. Elm!');
  // Without the undo both words would stay, as "elm oak".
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
    // Once a writer's words are used up, `next` equals `had` and the merge gives back `text` as it
    // is, so surplus turns do no harm.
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
    // Either sentence may come first; the length shows that no letter or blank was lost or
    // doubled.
    expect(text).toHaveLength('Oak? Mara says this. Ilse would rather have that.'.length);
  };
  fc.assert(fc.property(order, write));
});

test('two who correct the same price, letter by letter, both get theirs', () => {
  // For "1350" these are 120, 12, 1, 13, 135, 1350: deleted down to the first digit, then typed
  // anew.
  const steps = (price: string): string[] => [
    ...['120', '12', '1'],
    ...[...price.slice(1)].map((_, at) => price.slice(0, at + 2)),
  ];
  const write = (turns: readonly boolean[]): void => {
    let text = 'Price: 1200 € each';
    const writers = ['1350', '1400'].map((price) => ({ next: steps(price), had: text }));
    // The 12 turns at the end alternate, six for each writer, which is enough for all six steps
    // even if the random turns are none.
    for (const turn of [...turns, ...Array.from({ length: 12 }, (_, at) => at % 2 > 0)]) {
      const writer = writers[Number(turn)]!;
      const price = writer.next.shift();
      if (!price) continue;
      const mine = `Price: ${price} € each`;
      text = mergeText(writer.had, mine, text, false);
      writer.had = mine;
    }
    expect(text).toMatch(/^Price: (1350 1400|1400 1350) € each$/);
  };
  fc.assert(fc.property(fc.array(fc.boolean(), { maxLength: 12 }), write));
});

test('nobody’s words vanish, whatever others do to the same text', () => {
  const text = (names: string) =>
    fc.array(fc.constantFrom(...names, 'oak', 'ash', 'elm'), { maxLength: 8 }).map((words) => words.join(' '));
  fc.assert(
    fc.property(text(''), text('MNO'), text('XYZ'), (had, mine, theirs) => {
      const merged = mergeText(had, mine, theirs, false).split(' ');
      // The text both had holds no capitals, so each one was put in by a writer. Split at blanks,
      // it must stand as a word of its own, not stuck to another.
      for (const word of `${mine} ${theirs}`.match(/[A-Z]/g) ?? []) expect(merged).toContain(word);
    }),
  );
});

test('long texts that repeat themselves are given up, and all words are there', () => {
  // Each text has about 2 million units. At 10 steps a unit that exceeds the 8 million of
  // `begunWork`, so both versions count as rewritten and stand side by side.
  const long = (word: string): string => `${word} ab `.repeat(400_000);
  const merged = mergeText(long('x'), `Oak ${long('y')}`, `${long('z')} Elm`, false);
  expect([merged.includes('Oak'), merged.includes('Elm')]).toEqual([true, true]);
});

test('two who begin with the same words at the same place keep all that they say', () => {
  const said = [
    'The legs look good to me.',
    'The legs are too thin.',
    'The legs.',
    'I think oak is fine.',
    'I think the ash in it is bad.',
    'Then take oak.',
  ];
  const pairs = fc.shuffledSubarray(said, { minLength: 2, maxLength: 2 });
  const turns = fc.array(fc.tuple(fc.boolean(), fc.integer({ min: 1, max: 9 })), { maxLength: 40 });
  const write = (both: readonly string[], typed: readonly (readonly [boolean, number])[], after: string): void => {
    const before = 'Oak? ';
    let text = before + after;
    const count = [0, 0];
    // The last two entries let each writer finish: `slice` stops at the end of the words, however
    // many letters are asked for.
    const all = [...typed, ...both.flatMap(({ length }, who) => [[who === 1, length] as const])];
    for (const [turn, letters] of all) {
      const who = Number(turn);
      const [had, mine] = [count[who]!, count[who]! + letters].map((end) => both[who]!.slice(0, end));
      // `before` has 5 units, so the stretch covers just what this writer has typed so far, and
      // `writtenOn` can look for it in the shared text.
      text = mergeText(before + had + after, before + mine + after, text, false, [5, 5 + had!.length]);
      count[who] = mine!.length;
    }
    for (const words of both) expect(text).toContain(words);
  };
  fc.assert(fc.property(pairs, turns, fc.constantFrom('', '\nElm.'), write));
});

test('styles stay with their words', () => {
  const bold = { key: 'bold', value: true } as const;
  // The emoji and its blank add 3 units before the run, "or" and a blank 3 more: 4 becomes 10. The
  // question mark comes in at the run's end and stays unstyled.
  expect(runsAfter([{ ...bold, start: 4, end: 7 }], 'Oak ash', '😀 Oak or ash?')).toEqual([
    { ...bold, start: 10, end: 13 },
  ]);
});
