/*
 * Checks edits that change several places of a styled text at once, and moves of one part, mostly
 * on random input. The first two tests make bold runs with formatRange, call editText or moveText,
 * and compare letters and styles before and after. Their texts hold each letter once, so that a
 * letter can be told by its place. The last test pins down one exact result.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import type { TextRun } from '../model/scene.ts';
import { editText, moveText } from './edits.ts';
import { formatRange } from './runs.ts';

/**
 * Doesn't look at the key, so it fits only lists in which every run is bold. The end is exclusive:
 * a run from 1 to 3 covers 1 and 2.
 */
const isBold = (runs: readonly TextRun[], at: number): boolean => runs.some((run) => run.start <= at && run.end > at);

test('each letter keeps the style it had through several edits at once', () => {
  // Letters of the text are told apart by their place, so that each can be found again.
  const edits = fc
    .uniqueArray(fc.nat(20), { minLength: 2, maxLength: 8 })
    .map((at) => at.toSorted((a, b) => a - b))
    .chain((at) =>
      fc.array(fc.constantFrom('', '-', '--'), { minLength: 4, maxLength: 4 }).map((put) => ({ at, put })),
    );
  const styled = fc.array(fc.tuple(fc.nat(20), fc.nat(20)), { maxLength: 4 });
  fc.assert(
    fc.property(edits, styled, ({ at, put }, stretches) => {
      const before = 'abcdefghijklmnopqrstu';
      const bold = stretches.reduce((all, [a, b]) => formatRange(all, a, b, 'bold', true), [] as readonly TextRun[]);
      // Clears the lowest bit, so an odd last offset is dropped: 5 offsets make 2 edits. As they
      // are unique and ascending, each edit takes out at least one letter and none overlaps the
      // next.
      const pairs = at.slice(0, at.length & ~1);
      const all = pairs.flatMap((start, i) => (i % 2 ? [] : [{ start, end: pairs[i + 1]!, text: put[i / 2]! }]));
      const after = editText(before, bold, all);
      for (const [i, kept] of [...before].entries()) {
        // A letter that was taken out has no place in the new text to compare.
        if (all.some((edit) => edit.start <= i && edit.end > i)) continue;
        expect(after.text[after.moved(i)]).toBe(kept);
        expect(isBold(after.runs, after.moved(i))).toBe(isBold(bold, i));
      }
    }),
  );
});

test('a part that moves takes its styles along and leaves the others', () => {
  const place = fc.nat(9);
  fc.assert(
    fc.property(place, place, place, place, place, (a, b, from, upTo, to) => {
      const text = 'abcdefghij';
      const bold = formatRange([], Math.min(a, b), Math.max(a, b), 'bold', true);
      const part = { start: Math.min(from, upTo), end: Math.max(from, upTo) };
      // Strictly inside the part there is no place to put it. Both of its edges are allowed, and
      // there the text stays the same.
      if (to > part.start && to < part.end) return;
      const moved = moveText(text, bold, part, to);
      expect(moved.text.slice(moved.start, moved.start + part.end - part.start)).toBe(text.slice(part.start, part.end));
      // The text is in alphabetical order, so sorting the result shows whether a letter was lost
      // or doubled.
      expect([...moved.text].sort()).toEqual([...text]);
      for (const [i, letter] of [...text].entries())
        if (isBold(bold, i)) expect(isBold(moved.runs, moved.text.indexOf(letter))).toBe(true);
    }),
  );
});

test('a part that is put right behind a link or a bold word stays as it was', () => {
  const link = { start: 4, end: 8, key: 'href', value: 'https://a.b/' } as const;
  const bold = { start: 4, end: 8, key: 'bold', value: true } as const;
  // Without the first 3 letters both runs lie at 1 to 5, and the part begins at 8 - 3 = 5, right
  // where they end. A run reaching to 8 would have swallowed it.
  expect(moveText('new link word', [link, bold], { start: 0, end: 3 }, 8)).toEqual({
    text: ' linknew word',
    runs: [
      { ...link, start: 1, end: 5 },
      { ...bold, start: 1, end: 5 },
    ],
    start: 5,
  });
});
