/*
 * Checks the search, the sample and the list of capabilities on one small board made up for it.
 * The search is held to a table of expected ids first, then to a plain search of the JSON over
 * random records, which has to give the same answer. Paging, the limits of the sample and the
 * answer for a context without tables follow. The tests only read the shared `context`, so none
 * depends on another having run.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { queryBoard, sampledContext } from './board-query.ts';
import { capabilities } from './capabilities.ts';

/**
 * The name of b holds its accent as a character of its own, which the search for CAFÉ has to
 * bridge. The 250 rows make two pages of 100 and one of 50.
 */
const context = {
  items: [
    { id: 'a', type: 'image', name: 'Coast.PNG' },
    { id: 'b', type: 'file', name: 'Café.otf'.normalize('NFD') },
    { id: 'c', type: 'note', name: 'Type', text: 'Which fonts do we use?' },
  ],
  annotations: [],
  table: {
    enabled: true,
    tables: [{ id: 't', name: 'Shots' }],
    draft: { error: 'Refused.', tables: [{ id: 'd', name: 'Draft' }] },
    members: [{ id: 'm', name: 'Ana', avatar: 'data:' }],
    table: {
      id: 't',
      name: 'Shots',
      columns: [{ id: 'name' }],
      rows: Array.from({ length: 250 }, (_, at) => ({ id: `r${at}` })),
      savedViews: [{ id: 'v' }],
    },
  },
};

test('a search finds records by words, type and extension', () => {
  // `Fonts` finds c by its words and b by its ending .otf, though the word stands nowhere in b.
  // `text` finds c by the name of a field.
  const cases: [object, string][] = [
    [{ collection: 'items' }, 'a b c'],
    [{ collection: 'items', query: 'COAST', extension: null, type: '' }, 'a'],
    [{ collection: 'items', query: 'Fonts' }, 'b c'],
    [{ collection: 'items', query: 'CAFÉ' }, 'b'],
    [{ collection: 'items', type: 'font' }, 'b'],
    [{ collection: 'items', extension: ' .png' }, 'a'],
    [{ collection: 'items', query: 'text' }, 'c'],
    [{ collection: 'groups' }, ''],
    [{ collection: 'tables' }, 't'],
    [{ collection: 'drafts' }, 'd'],
    [{ collection: 'views' }, 'v'],
    [{ collection: 'templates' }, ''],
  ];
  for (const [args, ids] of cases) {
    const { objects } = queryBoard(context, args as never);
    expect(objects.map(({ id }) => id).join(' '), JSON.stringify(args)).toBe(ids);
  }
  for (const args of [
    {},
    { collection: 'boards' },
    { collection: 'items', extension: 'tar.gz' },
    { collection: 'items', query: 5 },
  ])
    expect(() => queryBoard(context, args)).toThrow('Choose a board collection and a short search or extension.');
});

test('a search finds what stands in the JSON of a record', () => {
  const value = fc.oneof(fc.constantFrom('Coast', 'a, b', 12, 0.5, true, null), fc.constant([1, 'x']));
  const record = fc.dictionary(fc.constantFrom('id', 'name', 'width'), value);
  // Those with quotes, commas, colons or braces are searched in the JSON itself, the others field
  // by field: `dt` is found inside `width`, `u` inside true and null.
  const queries = ['coast', 'A, B', '12', '.5', 'u', 'dt', '"name":', '1,"x"', 'wid', 'x', '{', 'id'];
  fc.assert(
    fc.property(fc.array(record), fc.constantFrom(...queries), (items, query) => {
      const found = items.filter((item) => JSON.stringify(item).toLowerCase().includes(query.toLowerCase()));
      expect(queryBoard({ items }, { collection: 'items', query }).objects).toEqual(found);
    }),
  );
});

test('matches come in pages', () => {
  const page = (args: object) => {
    const { total, objects, nextOffset } = queryBoard(context, { collection: 'rows', ...args });
    return [total, objects[0]?.['id'], objects.length, nextOffset];
  };
  expect(page({ limit: 500 })).toEqual([250, 'r0', 100, 100]);
  expect(page({ offset: -5, limit: 0 })).toEqual([250, 'r0', 100, 100]);
  expect(page({ offset: 200 })).toEqual([250, 'r200', 50, null]);
  // toEqual passes over keys that are undefined, here the id and name of the table.
  expect(queryBoard({}, { collection: 'rows' })).toEqual({
    collection: 'rows',
    total: 0,
    objects: [],
    nextOffset: null,
  });
});

test('a sample is bounded and says how much there is', () => {
  const note = { id: 'n', text: 'x'.repeat(5000), widget: { version: 1, js: 'secret' } };
  const { items, itemsCount, table } = sampledContext({ ...context, items: Array(5000).fill(note) }) as never;
  expect([itemsCount, items]).toEqual([
    5000,
    Array(60).fill({ id: 'n', text: 'x'.repeat(1000), widget: { available: true } }),
  ]);
  expect(table).toMatchObject({ members: [{ id: 'm', name: 'Ana' }], table: { rowCount: 250, rows: { length: 20 } } });
  expect(JSON.stringify(table)).not.toContain('avatar');
});

test('what the app can do is listed with or without tables', () => {
  expect([capabilities({}).table.enabled, capabilities(context).table.enabled]).toEqual([false, true]);
  // This number has to change with the table operations. They are listed even when tables are off.
  expect(capabilities({}).table.operations).toHaveLength(29);
});
