import assert from 'node:assert/strict';
import { test } from 'vitest';
import { validateScene } from '../../model/scene-validation.ts';
import { readBoard, writeBoard } from './board-text.ts';
import { readWithoutPoints } from './points-text.ts';

const point = '{"x":-12.5,"y":3e-7}';
const long = Array(100).fill(point).join();
const drawing = (points: string, more = ''): string =>
  `{"id":"a","type":"pen","width":3,"color":"#fff","points":${points}${more}}`;
const board = (drawings: string, more = ''): string =>
  `{"version":1,"items":[],"annotations":[${drawings}]${more},"groups":[],"layers":[]}`;

const sound: Record<string, string> = {
  'long strokes among others': board([drawing(`[${long}]`), drawing(`[${point}]`), drawing(`[${long}]`)].join()),
  'points with more than their place': board(drawing(`[${long},{"x":1,"y":2,"pressure":1},${long}]`)),
  'points written by another program': board(drawing(`[${long}, {"x": 1, "y": 2}]`)),
  'a drawing that has its points twice': board(drawing(`[${long}]`, `,"points":[${point}]`)),
  'such a list that no drawing has': board(drawing(`[${long}]`), `,"points":[${long}]`),
  'a text that reads like one': board(drawing(`[${long}]`, `,"text":${JSON.stringify(`"points":[${long}]`)}`)),
  'letters of all kinds': board(drawing(`[${long}]`, ',"text":"Größe 🖌"')),
};

test.each(Object.entries(sound))('%s are the same when they are written again', (_, text) => {
  const read = readWithoutPoints(Buffer.from(text));
  assert.deepEqual(readBoard(writeBoard(validateScene(read))), JSON.parse(text));
});

test('what is no number is refused as ever', () => {
  const all = ['01', '1.', '.5', '+1', '1e', '--1', '', '1e999', `${'9'.repeat(400)}`, '"1"', 'null', '1 2'];
  for (const number of all) {
    const text = board(drawing(`[${long},{"x":1,"y":${number}},${long}]`));
    assert.throws(() => validateScene(readWithoutPoints(Buffer.from(text))), number);
  }
});
