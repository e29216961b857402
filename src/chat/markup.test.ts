/*
 * Checks the markup of messages in three steps: reading text into pieces, writing styled text with
 * marks, and both in turn. The first table compares a compact drawing of the pieces, the second
 * builds its runs by hand, and the last sends text through composeModel and composeText and
 * expects it back unchanged.
 */
import { expect, test } from 'vitest';
import type { TextRun } from '../model/scene.ts';
import { composeModel, composeText, type Piece, readMarkup } from './markup.ts';

/** Elements by their kind, in brackets; "/" is a line break. */
const shown = (pieces: readonly Piece[]): string =>
  pieces
    .map((piece) => {
      if (typeof piece === 'string') return piece;
      if (piece.kind === 'break') return '/';
      // Kinds with pieces inside are drawn recursively; links, code and blocks hold plain text.
      return `[${piece.kind} ${'inside' in piece ? shown(piece.inside) : piece.text}]`;
    })
    .join('');

// A single pair of backticks around a whole message of several lines makes a block; a third
// backtick sends it through the lines one by one. A line break is drawn after a block but not
// before it.
test.each([
  ['**a _b_ c** and ****', '[bold a [italic b] c] and ****'],
  ['one_two_three', 'one[italic two]three'],
  ['(see https://a.example/x_y_z.) ++now++', '(see [link https://a.example/x_y_z].) [underline now]'],
  ['https:// and http://[ stay', 'https:// and http://[ stay'],
  ['`**a**` ~~b~~', '[code **a**] [strike b]'],
  ['`one\ntwo`', '[block one\ntwo]'],
  ['`one\n`two`', '`one/[code two]'],
  ['a\n```ts\nlet **b**\n```  \nc', 'a[block let **b**]/c'],
  ['```\nnever closed\n\n**x**', '[block never closed\n\n**x**]'],
  ['``` ts\nno fence', '``` ts/no fence'],
  ['<b>a</b>', '<b>a</b>'],
])('%j is read as it should be', (text, pieces) => {
  expect(shown(readMarkup(text))).toBe(pieces);
});

const run = (key: 'bold' | 'italic', start: number, end: number): TextRun => ({ start, end, key, value: true });

// In the last but one case italic covers "xy" and bold only "y". Bold has to be the outer mark, so
// italic is closed after "x" and opened again inside it.
test.each([
  ['ab\ncd', [run('bold', 0, 5)], '**ab**\n**cd**'],
  ['x', [run('italic', 0, 1), run('bold', 0, 1)], '**_x_**'],
  ['xy', [run('italic', 0, 2), run('bold', 1, 2)], '_x_**_y_**'],
  ['a_b*', [], 'a_b*'],
])('%j is written with marks that nest, and end with their line', (text, textRuns, written) => {
  expect(composeText({ text, textRuns })).toBe(written);
});

test.each([
  '**a** _b_\n\n++c++ https://a.example/d_e_f',
  'see `code` and\n```js\none\n\ntwo\n```\nthen **more**',
  '`one\ntwo`',
  '**_~~all~~_**',
])('%j comes back from the editor as it was', (text) => {
  expect(composeText(composeModel(text))).toBe(text);
});
