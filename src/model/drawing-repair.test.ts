/*
 * Checks that mending touches outdated drawings alone, first in a single record, then in a scene,
 * then in a list of stored edits. Identity counts as much as content: strict `equal` passes for
 * objects only if they are the same one, which is how a reader learns that nothing has to be
 * written back.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { repairDrawingOperations, repairDrawingRecord, repairDrawingScene } from './drawing-repair.ts';

test('records of an older assistant are mended, and all others stay the same object', () => {
  // A pair holds a record and its mended form. A lone record must come back as it is, such as a
  // line whose shape is an ellipse.
  const cases = [
    [
      { id: 'a', type: 'line' },
      { id: 'a', type: 'pen' },
    ],
    [
      { type: 'line', shape: 'line', width: 3 },
      { type: 'pen', width: 3 },
    ],
    [{ type: 'arrow', shape: 'arrow' }, { type: 'arrow' }],
    [{ type: 'arrow', shape: 'box' }],
    [{ type: 'line', shape: 'ellipse' }],
    [{ type: 'box', shape: 'box' }],
    [null],
    ['line'],
  ];
  for (const [record, mended] of cases) {
    if (mended === undefined) assert.equal(repairDrawingRecord(record), record);
    else assert.deepEqual(repairDrawingRecord(record), mended);
  }
});

test('a scene is copied only as far as it is mended', () => {
  const good = { id: 'a', type: 'pen' };
  const scene = { items: [], annotations: [good, { id: 'b', type: 'line' }] };
  const mended = repairDrawingScene(scene);
  assert.deepEqual(mended, { items: [], annotations: [good, { id: 'b', type: 'pen' }] });
  assert.equal(mended.annotations[0], good);
  assert.equal(mended.items, scene.items);
  // A second pass finds nothing to mend, so it makes no copy.
  assert.equal(repairDrawingScene(mended), mended);
  for (const other of [null, 'scene', { annotations: 'none' }]) assert.equal(repairDrawingScene(other), other);
});

test('stored edits are mended in what they create and in what they expect to find', () => {
  const change = (fields: object) => ({ collection: 'annotations', id: 'a', ...fields });
  // The guards change along with the records: a mended line is a pen without a shape, so a guard
  // that still expected "line" would no longer hold.
  const cases = [
    [{ create: { id: 'a', type: 'line' } }, { create: { id: 'a', type: 'pen' } }],
    [
      { remove: true, expectedObject: { type: 'pen', shape: 'pen' } },
      { remove: true, expectedObject: { type: 'pen' } },
    ],
    [
      { set: { width: 2 }, expected: { type: { value: 'line' }, shape: { value: 'line' }, width: { value: 1 } } },
      { set: { width: 2 }, expected: { type: { value: 'pen' }, shape: { absent: true }, width: { value: 1 } } },
    ],
  ] as const;
  const untouched = { id: 'entry 1', changes: [change({ set: {}, expected: { shape: { value: 'box' } } })] };
  for (const [fields, mended] of cases) {
    const journal = [untouched, { id: 'entry 2', changes: [change(fields)] }];
    const result = repairDrawingOperations(journal);
    assert.deepEqual(result, [untouched, { id: 'entry 2', changes: [change(mended)] }]);
    assert.equal(result[0], untouched);
  }
  // Type "line" stays in an edit of `items`, since only changes to annotations are mended. Entries
  // without a list of changes pass through.
  const others = [untouched, { changes: [{ collection: 'items', create: { type: 'line' } }] }, { changes: null }, null];
  assert.equal(repairDrawingOperations(others), others);
});
