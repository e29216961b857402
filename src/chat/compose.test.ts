/*
 * Checks both directions between markup and styled runs: how runs are written, and that markup
 * survives the way through the editor's model unchanged.
 */
import { expect, test } from 'vitest';
import type { TextRun } from '../model/scene.ts';
import { composeModel, composeText } from './compose.ts';

const run = (key: 'bold' | 'italic', start: number, end: number): TextRun => ({ start, end, key, value: true });

// In the third case bold lies outside italic, so italic has to close after x and open again within
// bold.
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
  'see `code` and\n```\none\n\ntwo\n```\nthen **more**',
  '```\n**one**\n```',
  '**_~~all~~_**',
])('%j comes back from the editor as it was', (text) => {
  expect(composeText(composeModel(text))).toBe(text);
});
