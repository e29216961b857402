/*
 * Sends foreign boards through the check and then through the reading that mends them, in the
 * order in which the two depend on each other. The check has to let the odd values pass, or it
 * would throw before there is anything to mend.
 */
import { expect, test } from 'vitest';
import { board, drawing, group, item } from '../../tests/small-scene.ts';
import { readValues } from './reading-values.ts';
import type { Scene } from './scene.ts';
import { validateScene } from './scene-validation.ts';

test('a board whose fields hold something else than they should can be read', () => {
  // Not even a text can be made of this.
  const odd = { toString: 5 };
  const comment = { id: 'c', author: 'Ada', text: 'Softer', start: 0, resolved: false };
  const foreign = board({
    items: [
      item('note', { type: 'note', text: 5, color: odd } as never),
      item('film', { type: 'video', playback: { time: odd }, videoComments: [{ ...comment, created: odd }] } as never),
    ],
    annotations: [drawing('line', { color: odd, parent: null, newer: odd } as never)],
    groups: [group('frame', { description: odd } as never)],
    colorLibraryId: odd as never,
  });
  const read: Partial<Scene> = readValues(validateScene(foreign));
  // Fields that hold undefined count as missing for toEqual, so this also matches a colorLibraryId
  // that was deleted.
  expect(read).toEqual({
    ...board(),
    items: [
      item('note', { type: 'note', text: '5' }),
      item('film', { type: 'video', videoComments: [{ ...comment, created: 0 }] }),
    ],
    // Other versions may know more.
    annotations: [drawing('line', { parent: null, newer: odd } as never)],
    groups: [group('frame')],
    colorLibraryId: undefined,
  });
});

test('a poster of a few bytes that says it has gigabytes of pixels is left out', () => {
  const poster = (...sides: number[]): string => {
    // The height comes before the width, each as two bytes with the high one first. So 2, 208, 5,
    // 0 means 720 by 1280, which is within 4096, and 80, 0, 80, 0 means 20480 each way.
    const head = Buffer.from([0xff, 0xd8, 0xff, 0xc0, 0, 11, 8, ...sides, 1, 1, 17, 0]);
    return `data:image/jpeg;base64,${head.toString('base64')}`;
  };
  const small = item('small', { type: 'video', thumbnail: poster(2, 208, 5, 0) });
  const huge = item('huge', { type: 'video', thumbnail: poster(80, 0, 80, 0) });
  const { items } = readValues(validateScene(board({ items: [small, huge] })));
  expect(items.map(({ thumbnail }) => thumbnail)).toEqual([small.thumbnail, undefined]);
});
