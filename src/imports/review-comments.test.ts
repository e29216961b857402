/*
 * Follows review comments through three steps, each tested apart: lines of a row become a comment,
 * its timecode becomes seconds, and timed comments are merged into a video's notes. Refusals are
 * compared by their exact sentences, so rewording an error breaks these tests. The merge is run
 * twice, the second time on the notes of the first.
 */
import { expect, test } from 'vitest';
import { outcome } from '../../tests/example-table.ts';
import { mergeFrameComments, readComment, secondsAt } from './review-comments.ts';

test('a comment is read from the lines that its row shows', () => {
  const read = (...lines: string[]) => outcome(() => readComment({ id: 'c', lines }));
  // The author stands two lines before "#3", so "AL" is passed over. The text runs from after the
  // timecode to "Reply"; "1 reply" comes later and is dropped.
  expect(read('AL', 'Ana Lind', '2d', '#3', '00:00:10:12', 'Darker,', 'please', 'Reply', '1 reply')).toEqual({
    ...{ id: 'c', author: 'Ana Lind', timecode: '00:00:10:12', text: 'Darker,\nplease' },
  });
  // Without a "#" line there is no author to find, and the substitute name is used.
  expect(read('00:00:10:12', 'Darker', 'Reply')).toMatchObject({ author: 'Frame.io reviewer' });
  // In order: no timecode, no "Reply" after it, nothing between the two, and a text over the
  // limit.
  const cases = [
    [
      ['Ana', '2d', '#1', 'Nice', 'Reply'],
      'An untimed or unsupported comment was found; import stopped to avoid losing notes.',
    ],
    [['00:00:10:12', 'Nice', 'Answer'], 'Frame.io comment layout changed.'],
    [['00:00:10:12', 'Reply'], 'Unsupported comment content.'],
    [['00:00:10:12', 'x'.repeat(4001), 'Reply'], 'Unsupported comment content.'],
  ] as const;
  for (const [lines, sentence] of cases) expect(read(...lines)).toBe(sentence);
});

test('timecodes count all frames, whatever a second really has', () => {
  const ntsc = { numerator: 24000, denominator: 1001 };
  const pal = { numerator: 25, denominator: 1 };
  // One minute at 24000/1001 counts 60 × 24 = 1440 frames, and 1440 × 1001 / 24000 = 60.06. At 25
  // fps frames run from 0 to 24, so 01:24 is 49 / 25 = 1.96 and 01:25 is refused. The huge hour
  // passes the checks of its parts and fails only at the limit for seconds.
  const cases = [
    ['00:01:00:00', ntsc, 60.06],
    ['00:00:10:00', { numerator: 30000, denominator: 1001 }, 10.01],
    ['00:00:01:24', pal, 1.96],
    ['00:00:01:25', pal, 'Invalid comment timecode.'],
    ['00:60:00:00', pal, 'Invalid comment timecode.'],
    ['99999999:00:00:00', pal, 'Invalid comment timecode.'],
    ['00:00:01;12', pal, 'Unsupported timecode format (including drop-frame).'],
  ] as const;
  for (const [timecode, rate, seconds] of cases) {
    const found = outcome(() => secondsAt(timecode, rate));
    // Rounding removes floating-point residue, so that `toBe` can compare exactly.
    expect(typeof found === 'number' ? Number(found.toFixed(9)) : found, timecode).toBe(seconds);
  }
});

test('reading a review again changes only what is new in it', () => {
  const comment = (id: string, text: string) => ({ id, text, author: 'Ana', timecode: '', start: 1 });
  const first = mergeFrameComments({}, { fileId: 'f', comments: [comment('a', 'Darker'), comment('b', 'Longer')] }, 1);
  expect(first).toMatchObject({ changed: 2, fields: { frameio: { fileId: 'f', lastFetch: 1 } } });
  const [a, b] = first.fields.videoComments!;
  const replies = [{ id: 'r', author: 'Ben', text: 'Done', created: 2 }];
  // An id without the `frameio:` prefix matches no shared comment, so the merge must leave this
  // note alone.
  const own = { ...a!, id: 'own', text: 'Ours' };
  const item = { videoComments: [{ ...a!, resolved: true, replies }, b!, own] };
  const again = mergeFrameComments(
    item,
    { fileId: 'f', comments: [comment('a', 'Lighter'), comment('b', 'Longer')] },
    5,
  );
  expect(again.changed).toBe(1);
  // The changed note keeps its place, its replies and its first `created`, although the second
  // read is at 5.
  expect(again.fields.videoComments).toEqual([{ ...a!, text: 'Lighter', resolved: true, replies }, b, own]);
  const many = Array.from({ length: 10_001 }, (_, at) => comment(`${at}`, 'x'));
  expect(() => mergeFrameComments({}, { fileId: 'f', comments: many }, 1)).toThrow('Too many review notes.');
});
