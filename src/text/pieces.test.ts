/*
 * Checks, on plain records without a page, how runs cut a text into pieces, where each piece leads
 * and which style a selection reports.
 */
import { expect, test } from 'vitest';
import type { TextRun } from '../model/scene.ts';
import { pieces, styleValue } from './pieces.ts';

const bold = (start: number, end: number, value = true): TextRun => ({ start, end, key: 'bold', value });

test('a text is cut where its look changes, and the later of two runs wins', () => {
  // Neither 9 nor 20 lies within the six letters, so the cuts left are 0, 2 and 4.
  const record = { text: 'abcdef', textRuns: [bold(0, 4), bold(2, 9, false), bold(20, 30)] };
  expect(pieces(record).map(({ text, look }) => [text, look.bold])).toEqual([
    ['ab', true],
    ['cd', false],
    ['ef', false],
  ]);
});

test('an address that is half bold leads to the whole of it; one given by a run goes before it', () => {
  const text = 'to https://a.b/c';
  const url = 'https://a.b/c';
  // The bold ends at 13, inside the address that starts at 3: its text is split, its url is not.
  expect(pieces({ text, textRuns: [bold(0, 13)] }).map((piece) => [piece.text, piece.url])).toEqual([
    ['to ', null],
    ['https://a.', url],
    ['b/c', url],
  ]);
  const given = { start: 3, end: 16, key: 'href', value: 'https://x.y/' } as const;
  expect(pieces({ text, textRuns: [given] }).at(-1)).toMatchObject({ url: 'https://x.y/', bare: false });
});

test('the style at the selection is the one that all its parts share', () => {
  const record = { text: 'abcd', bold: false, textRuns: [bold(0, 2)] };
  // 1-3 meets true at 1 and the record's own false at 2, so it has no single value.
  const cases = [
    [0, 2, true],
    [2, 4, false],
    [1, 3, undefined],
    [2, 2, true], // the letter before the caret
    [3, 3, false],
    [0, 0, true],
  ] as const;
  for (const [start, end, value] of cases)
    expect(styleValue(record, start, end, 'bold'), `${start}-${end}`).toBe(value);
  // An empty text has no letter to ask, so the record's own style answers.
  expect(styleValue({ text: '', bold: true }, 0, 0, 'bold')).toBe(true);
});
