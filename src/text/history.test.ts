/*
 * Checks that undo steps restore text, runs and styles, that a second textHistory call on the same
 * record finds them, and that their number is limited. The records are plain objects, changed
 * directly between the calls.
 */
import { expect, test } from 'vitest';
import { textHistory } from './history.ts';
import type { StyledText } from './runs.ts';

/**
 * Makes one step per letter: remember takes the state before the change, keep the one after it.
 * Without keep, the next textHistory call would see a foreign change and start with no steps.
 */
function type(record: StyledText, letters: string): void {
  const history = textHistory(record);
  for (const letter of letters) {
    history.remember(null);
    record.text += letter;
    history.keep();
  }
}

test('steps bring back text, runs and styles, and take away styles that were not there', () => {
  const record: StyledText = { text: 'a', textRuns: [{ start: 0, end: 1, key: 'bold', value: true }] };
  const before = structuredClone(record);
  const history = textHistory(record);
  history.remember({ start: 1, end: 1 });
  // The remembered state has no textAlign, so undo must delete that key, and redo must bring it
  // back.
  Object.assign(record, { text: 'b', textRuns: [], textAlign: 'center' });
  const after = structuredClone(record);
  expect(history.travel('undo', null)).toEqual({ range: { start: 1, end: 1 } });
  expect(record).toEqual(before);
  history.travel('redo', null);
  expect(record).toEqual(after);
});

test('an editor that opens again finds its steps, unless something else changed the text', () => {
  const record = { text: '' };
  type(record, 'ab');
  expect(textHistory(record).travel('undo', null)).toBeDefined();
  expect(record.text).toBe('a');
  record.text = 'other';
  expect(textHistory(record).travel('undo', null)).toBeUndefined();
});

test('the newest hundred steps are kept', () => {
  const record = { text: '' };
  type(record, 'x'.repeat(120));
  const history = textHistory(record);
  // travel answers undefined once no step is left. Of 120 states, with 0 to 119 letters, the last
  // hundred remain, so the oldest has 20.
  while (history.travel('undo', null));
  expect(record.text).toHaveLength(20);
});
