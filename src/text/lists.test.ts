/*
 * Checks what Enter does in plain lines and lists, and how whole lines get markers. The cases are
 * strings with the selection marked in them, which read turns into offsets. lineBreak and
 * listLines only answer which edits to make, so the tests apply these themselves.
 */
import { describe, expect, test } from 'vitest';
import { lineBreak, listLines } from './lists.ts';

// '|' is the caret, or stands at both ends of the selection.
function read(marked: string): { text: string; start: number; end: number } {
  const [before = '', inside = '', after] = marked.split('|');
  // With a single mark the second piece is the text behind the caret, not a selection: 'ab|c'
  // gives 2 to 2, while 'a|b|c' gives 1 to 2.
  const selected = after === undefined ? '' : inside;
  return { text: before + inside + (after ?? ''), start: before.length, end: before.length + selected.length };
}

describe('Enter', () => {
  const cases = [
    ['breaks a plain line', 'ab|c', 'ab\n|c'],
    ['replaces the selection', 'a|b|c', 'a\n|c'],
    ['goes on with the next number', '1. a\n2. b|', '1. a\n2. b\n3. |'],
    ['splits an item', '• a|b\n• c', '• a\n• |b\n• c'],
    ['behind the marker of an item with text begins another', '• |a', '• \n• |a'],
    ['on an empty item ends the list', '• a\n• |\nb', '• a\n|\nb'],
    ['on the first line too', '1. |', '|'],
    ['before a marker is plain', '|1. a', '\n|1. a'],
  ] as const;
  for (const [name, before, after] of cases)
    test(name, () => {
      const { text, start, end } = read(before);
      const edit = lineBreak(text, start, end);
      // The caret belongs behind the text put in. On an empty item that text is empty and replaces
      // the marker, so the caret ends at the start of the line.
      expect(`${text.slice(0, edit.start)}${edit.text}|${text.slice(edit.end)}`).toBe(after);
    });
});

describe('making a list', () => {
  // In the last case the selection ends at 2, right behind the line break, so only the line of the
  // first letter gets a number.
  const cases = [
    ['numbers whole lines', 'x\na|a\nb|b\ny', true, 'x\n1. aa\n2. bb\ny'],
    ['replaces other markers', '|7. a\n• b|', false, '• a\n• b'],
    ['leaves the line below the selection alone', '|a\n|b', true, '1. a\nb'],
  ] as const;
  for (const [name, before, numbered, after] of cases)
    test(name, () => {
      const { text, start, end } = read(before);
      const { edits } = listLines(text, start, end, numbered);
      // All edits hold offsets of the old text, so the last is applied first. From the front, the
      // first '1. ' would push the later places 3 further.
      const lines = edits.reduceRight((now, edit) => now.slice(0, edit.start) + edit.text + now.slice(edit.end), text);
      expect(lines).toBe(after);
    });
});
