/*
 * Runs table edits against a small board, then checks what they leave on it and in the records. A
 * fresh scene is built for each run, because reconcileTableAssets changes the scene it is given,
 * while removeAssetReferences must leave its table as it was. The board is read back as one line
 * of ids, so order and place are checked together.
 */
import { expect, test } from 'vitest';
import { tableOf } from '../../../tests/example-table.ts';
import { board, drawing, group, item } from '../../../tests/small-scene.ts';
import { normalizeLayers } from '../../model/layers.ts';
import type { Scene } from '../../model/scene.ts';
import { validateScene } from '../../model/scene-validation.ts';
import type { Row, Source, Table } from '../table.ts';
import { reconcileTableAssets, removeAssetReferences } from './board-media.ts';

const version = (itemId: string, number: number, source?: Source) => {
  return { itemId, assetId: `${itemId}-file`, name: itemId, number, createdAt: 0, ...(source && { source }) };
};
const plan = tableOf('Plan', { Name: 'text', Photo: 'asset', From: 'source' });
/**
 * Ids follow position, so the first row before a change and the first row after it count as the
 * same record, r1.
 */
const table = (...rows: Partial<Row>[]): Table => ({
  ...plan,
  rows: rows.map((row, index) => ({ id: `r${index + 1}`, values: {}, ...row })),
});

const scene = () =>
  board({
    groups: [group('g')],
    items: [item('a', { x: 10, w: 50, groupId: 'g' }), item('b'), item('c'), item('linked')],
    annotations: [drawing('on a', { parent: 'a' }), drawing('free')],
  });

/** What lies on the board, each item with the x at which it lies. */
function on({ items, annotations }: Scene): string {
  return [...items.map(({ id, x }) => `${id}${x}`), ...annotations.map(({ id }) => id)].join(', ');
}

test('media leave the board with their last record, and come back with it', () => {
  const board = scene();
  // Both later calls need this same map: the first removal stores a, its drawing and b in it, and
  // they come back from there.
  const removed = new Map();
  const full = table(
    { versions: [version('a', 1)], links: [{ id: 'linked', kind: 'item' }] },
    { values: { Photo: 'b' } },
  );
  expect(reconcileTableAssets(board, full, table(), removed).changed).toBe(true);
  // The item linked stays, since a link alone doesn't hold media. The drawing on a goes with its
  // parent.
  expect(on(board)).toBe('c0, linked0, free');
  // With g gone while a is away, a has to return with its groupId set to null.
  board.groups = [];
  reconcileTableAssets(board, table(), full, removed);
  expect(on(board)).toBe('c0, linked0, a10, b0, free, on a');
  validateScene(normalizeLayers(board));
  expect(reconcileTableAssets(board, full, full, removed).changed).toBe(false);
});

test('media that another table holds stay', () => {
  const board = scene();
  const before = table({ versions: [version('a', 1), version('b', 2)] });
  reconcileTableAssets(board, before, table(), new Map(), (id) => id === 'a');
  expect(on(board)).toBe('a10, c0, linked0, on a, free');
});

test('a new version takes the place of the last one, which is hidden', () => {
  // The record's last version changes from a to b. Without a source, b moves from x 0 to a's 10;
  // with the quillfen one it keeps 0 and nothing counts as changed.
  const cases: [Source | undefined, string][] = [
    [undefined, 'a10, b10, c0, linked0, on a, free'],
    [{ provider: 'quillfen', itemId: 'b', assetId: '', name: '' }, 'a10, b0, c0, linked0, on a, free'],
  ];
  for (const [source, places] of cases) {
    const board = scene();
    const before = table({ versions: [version('a', 1)] });
    const after = table({ versions: [version('a', 1), version('b', 2, source)] });
    const { changed, archived } = reconcileTableAssets(board, before, after);
    expect([on(board), changed, [...archived]]).toEqual([places, !source, ['a']]);
  }
});

test('what refers to deleted objects is taken out of the records, and nothing else', () => {
  const from: Source = { provider: 'quillfen', itemId: 'a', assetId: '', name: '' };
  // Item and annotation share the id a, but deleted ids are kept apart by kind, so only the
  // annotation link survives.
  const links = [
    { id: 'a', kind: 'item' },
    { id: 'g', kind: 'group' },
    { id: 'a', kind: 'annotation' },
  ] as const;
  const full = table(
    { values: { Name: 'a', Photo: 'a', From: from }, links, versions: [version('a', 1), version('b', 2)] },
    { values: { Photo: 'b' } },
  );
  const before = structuredClone(full);
  const [row, other] = removeAssetReferences(full, ['a'], ['g']).rows;
  expect(row).toMatchObject({ values: { Name: 'a' }, links: [{ kind: 'annotation' }], versions: [{ itemId: 'b' }] });
  // toMatchObject would overlook leftover keys. Name stays although it reads a, because only asset
  // and source fields are searched.
  expect(Object.keys(row!.values)).toEqual(['Name']);
  expect(other).toEqual(before.rows[1]);
  expect(full).toEqual(before);
  expect(removeAssetReferences(full, ['c'])).toBe(full);
});
