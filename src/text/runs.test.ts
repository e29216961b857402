/*
 * Checks what becomes of style runs when a style is set over a stretch and when the text under
 * them is edited. Tables of cases use a shorthand that `runs` turns into arrays and `text` turns
 * back, so a whole result, its order included, compares as one string. Two property tests then
 * feed random texts and steps to the same functions.
 */
import fc from 'fast-check';
import { describe, expect, test } from 'vitest';
import type { TextRun } from '../model/scene.ts';
import { changedPart, formatRange, type RunKey, shiftRuns } from './runs.ts';

// 'b0-5 i2-7': bold over [0, 5), italic over [2, 7). A capital letter sets the style to false.
const letters = { b: 'bold', i: 'italic', u: 'underline', s: 'strike' } as const;
/**
 * The order in the string becomes the order of the array, which counts, as a later run wins.
 * 'B5-10' gives bold = false over [5, 10), an empty string no runs.
 */
const runs = (text: string): TextRun[] =>
  [...text.matchAll(/(\w)(\d+)-(\d+)/g)].map(
    ([, letter, start, end]) =>
      ({
        start: Number(start),
        end: Number(end),
        key: letters[letter!.toLowerCase() as keyof typeof letters],
        value: letter === letter!.toLowerCase(),
      }) as TextRun,
  );
const text = (all: readonly TextRun[]): string =>
  all.map(({ key, value, start, end }) => `${value ? key[0] : key[0]!.toUpperCase()}${start}-${end}`).join(' ');

describe('setting a style', () => {
  // In the first case the old run is cut to b0-5 and b10-20, and the new b5-10 comes last. It
  // joins b0-5, but b10-20 stays apart, as a run joins only an earlier one that ends where it
  // starts.
  const cases = [
    // name, runs, the stretch, its style, runs after
    ['inside a run of the same value splits it', 'b0-20', 5, 10, 'bold', true, 'b0-10 b10-20'],
    ['cuts what stood there', 'b0-20', 5, 10, 'bold', false, 'b0-5 b10-20 B5-10'],
    ['leaves other styles alone', 'i0-20', 5, 10, 'bold', true, 'i0-20 b5-10'],
    ['joins a run that ends there', 'b0-5', 5, 10, 'bold', true, 'b0-10'],
    ['over nothing changes nothing', 'b0-5', 7, 7, 'bold', true, 'b0-5'],
    ['knows no alignment of a part', 'b0-5', 0, 3, 'textAlign', true, 'b0-5'],
    ['stops where runs must end', '', 99_990, 120_000, 'bold', true, 'b99990-100000'],
    ['past that place does nothing', 'b0-5', 100_000, 100_001, 'bold', true, 'b0-5'],
  ] as const;
  for (const [name, before, start, end, key, value, after] of cases)
    test(name, () => expect(text(formatRange(runs(before), start, end, key, value))).toBe(after));

  test('keeps the newest 2000 runs', () => {
    // The gaps keep these runs from joining. One more makes 2001, so the oldest, at 0, is dropped
    // and the list begins at 3.
    const many = Array.from(
      { length: 2000 },
      (_, i) => ({ start: i * 3, end: i * 3 + 1, key: 'bold', value: true }) as const,
    );
    const after = formatRange(many, 9000, 9001, 'italic', true);
    expect([after.length, after[0]!.start, after.at(-1)!.key]).toEqual([2000, 3, 'italic']);
  });
});

describe('runs follow an edit', () => {
  // Without the caret, 'hello' to 'helllo' reads as an l put in at 4. The caret at 4 says it went
  // in at 3, which moves b3-5 to b4-6 and stretches b0-3 to b0-4.
  const cases = [
    // name, runs, text before, text after, the caret, runs after
    ['typing at the end of a run joins it', 'b0-2', 'ab c', 'abx c', undefined, 'b0-3'],
    ['typing at its start does not', 'b1-3', 'abc', 'axbc', undefined, 'b2-4'],
    ['a doubled letter typed before a run stays out of it', 'b3-5', 'hello', 'helllo', 4, 'b4-6'],
    ['a doubled letter typed behind a run joins it', 'b0-3', 'hello', 'helllo', 4, 'b0-4'],
    ['what was deleted takes its run along', 'b1-2 i0-3', 'abc', 'ac', undefined, 'i0-2'],
    ['a caret that fits no edit is ignored', 'b0-1', 'abc', 'abcd', 1, 'b0-1'],
  ] as const;
  for (const [name, before, from, to, caret, after] of cases)
    test(name, () => expect(text(shiftRuns(runs(before), from, to, caret))).toBe(after));

  test('an emoji is never cut in half', () => {
    // These two share their first half, the next two their second: once the start has to step
    // back, once the end has to move on.
    expect(changedPart('a😀', 'a😁')).toEqual({ start: 1, end: 3, length: 2 });
    expect(changedPart('a\u{1f600}b', 'a\u{1fa00}b')).toEqual({ start: 1, end: 3, length: 2 });
  });
});

/**
 * So few letters make repeats frequent, and with them edits that the texts alone leave ambiguous.
 */
const letter = fc.constantFrom('a', 'b', '\n');
const word = fc.string({ unit: letter, maxLength: 12 });

test('the changed part, put in place, always gives the new text', () => {
  fc.assert(
    fc.property(word, word, fc.option(fc.nat(12), { nil: undefined }), (before, after, caret) => {
      const { start, end, length } = changedPart(before, after, caret);
      expect(before.slice(0, start) + after.slice(start, start + length) + before.slice(end)).toBe(after);
    }),
  );
});

test('whatever is styled and edited stays within the limits of a scene', () => {
  const key = fc.constantFrom<RunKey>('bold', 'italic');
  const step = fc.record({
    key,
    start: fc.nat(130_000),
    end: fc.nat(130_000),
    value: fc.boolean(),
    grow: fc.nat(30_000),
  });
  fc.assert(
    fc.property(fc.array(step, { maxLength: 6 }), (steps) => {
      let all: readonly TextRun[] = [];
      for (const { key, start, end, value, grow } of steps) {
        all = formatRange(all, start, end, key, value);
        // Typing before the 'a' pushes the runs towards the limit, where they are cut short or
        // dropped.
        all = shiftRuns(all, 'a', `${'b'.repeat(grow)}a`);
        for (const run of all) expect(run.start >= 0 && run.start <= run.end && run.end <= 100_000).toBe(true);
      }
    }),
  );
});
