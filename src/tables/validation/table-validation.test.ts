/*
 * Runs whole tables through validateTable and compares what it keeps, or the exact sentence with
 * which it refuses. Most tests overlay one odd part on a small valid table from tableWith, so a
 * refusal can only come from that part. The helper refusal turns the outcome into a message or
 * undefined. Tables from exampleTable cover every field type, and the last test makes random
 * variations of them to show that a second validation changes nothing.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import { exampleMembers, exampleTable } from '../../../tests/example-table.ts';
import { types } from '../field-types.ts';
import type { Value } from '../table.ts';
import { validateTable } from './table-validation.ts';

/**
 * Loose on purpose of the cases: the drafts must be able to hold types, keys and values that Table
 * forbids.
 */
type Draft = Record<string, unknown>;

/** A table of a name field and one other, with a record that holds `value` in it. */
function tableWith(column: Draft, value?: unknown): Draft {
  // The given column is spread last, so it can replace the id or name as well. The field under
  // test stands second, hence columns.1 in the messages, because the first must be text or
  // formula.
  const columns = [
    { id: 'name', name: 'Name', type: 'text' },
    { id: 'x', name: 'X', ...column },
  ];
  return { name: 'T', columns, rows: [{ id: 'r1', values: value === undefined ? {} : { x: value } }] };
}

/**
 * Gives the message of a refusal, or undefined when the table passes.
 */
function refusal(table: unknown): string | undefined {
  try {
    validateTable(table, exampleMembers);
    return undefined;
  } catch (error) {
    // Any other error, such as a TypeError from reading a malformed draft, fails the test here
    // instead of passing for a refusal.
    expect(error).toMatchObject({ status: 400, code: 'INVALID_TABLE' });
    return (error as Error).message;
  }
}

/**
 * Repeats the default reason in refusal.ts, which isn't exported, so a change of wording there has
 * to be made here too.
 */
const fault = 'Invalid value. Check the field type, valid IDs and supported values.';

test('a table with a field of every type is kept as it is, without what storage adds', () => {
  // The id is taken out because the validated table comes back without it, although it is passed
  // in below.
  const { id, ...table } = exampleTable(20);
  // A field type that is added without a column in the example table fails here, before anything
  // is validated.
  expect(new Set(table.columns.map(({ type }) => type))).toEqual(new Set(types));
  // The additions go into a deep copy, so that table stays as the expected result without
  // savedViews, audit or width.
  const stored = structuredClone(table);
  Object.assign(stored, { savedViews: [{ id: 'v' }] });
  stored.rows[0]!.audit = { createdBy: 'ana' };
  Object.assign(stored.columns[1]!, { width: 200 });
  expect(validateTable({ id, ...stored }, exampleMembers)).toEqual(table);
});

test('settings get their defaults, and what belongs to another type is dropped', () => {
  // Each pair gives the settings as they come in and as they are kept. The decimals of the text
  // field are valid in themselves, which is why they are dropped and not refused; an
  // imageAttachments of false is the same as none.
  const columns = [
    [{ type: 'text', decimals: 2, multiple: true }, { type: 'text' }],
    [{ type: 'number' }, { type: 'number', format: 'number', separator: true }],
    [
      { type: 'choice', options: ['A'] },
      { type: 'choice', options: ['A'], colors: {}, colorize: true },
    ],
    [{ type: 'photos', imageAttachments: false }, { type: 'photos' }],
  ] as const;
  for (const [given, kept] of columns)
    expect(validateTable(tableWith(given), exampleMembers).columns[1]).toEqual({ id: 'x', name: 'X', ...kept });
});

test('a value in the form that its field takes is kept, any other refused', () => {
  // Builds the place and reason of a refused cell. The property brings its own dot, as in "T / X /
  // record r1.values: Use a finite number."
  const cell = (reason: string, property = '') => `T / X / record r1${property}: ${reason}`;
  const cases = [
    [{ type: 'checkbox' }, '', undefined],
    [{ type: 'checkbox' }, 'yes', cell(fault)],
    [{ type: 'date' }, '2024-02-29', undefined],
    [{ type: 'date' }, '2023-02-29', cell(fault)],
    [{ type: 'timecode', fps: 24 }, '01:00:00:24', cell(fault)],
    [{ type: 'timecode', fps: 25 }, '01:00:00:24', undefined],
    [{ type: 'timecode', fps: 23.976 }, '01:00:00:23', undefined],
    [{ type: 'datetime' }, '2024-05-01T10:00', cell('Use an ISO date/time with a timezone offset.', '.value')],
    [{ type: 'number' }, '5', cell('Use a finite number.', '.values')],
    [{ type: 'duration' }, -1, cell('Use a finite number of zero or more seconds.', '.values')],
    [{ type: 'person' }, 'eve', cell(fault)],
    [{ type: 'formula', formula: '1' }, '1', cell(fault)],
    [{ type: 'choice', options: ['A'] }, 'constructor', cell(fault)],
    [{ type: 'multi', options: ['A', 'B'] }, ['A', 'A'], cell(fault)],
    [{ type: 'record', multiple: false }, ['a', 'b'], cell(fault)],
    [{ type: 'daterange' }, { start: '2024-01-02', end: '2024-01-01' }, cell(fault)],
    [{ type: 'link' }, 'javascript:alert(1)', cell(fault)],
    [{ type: 'source' }, { provider: 'dropbox', url: 'https://dropbox.com/s/1' }, undefined],
    [{ type: 'source' }, { provider: 'dropbox', url: 'http://dropbox.com/s/1' }, cell(fault)],
    [{ type: 'source' }, { provider: 'dropbox', url: 'https://dropbox.com:8443/s/1' }, cell(fault)],
    [{ type: 'source' }, { provider: 'dropbox', url: 'https://dropbox.com@example.com/' }, cell(fault)],
    [{ type: 'source' }, { provider: 'dropbox', url: 'https://dropbox.com.example.com/' }, cell(fault)],
  ] as const;
  // The second argument names the case in the report, since the loop hides which one failed.
  for (const [column, value, expected] of cases)
    expect(refusal(tableWith(column, value)), JSON.stringify([column, value])).toBe(expected);
});

test('moments are kept in UTC and sources without what does not belong to them', () => {
  // Returns the cell as the table keeps it; a refusal would throw and fail the test.
  const kept = (type: string, value: unknown) =>
    validateTable(tableWith({ type }, value), exampleMembers).rows[0]!.values['x'];
  // Ten o'clock at two hours ahead of UTC is eight o'clock in UTC, written out to the millisecond.
  expect(kept('datetime', '2024-05-01T10:00+02:00')).toBe('2024-05-01T08:00:00.000Z');
  const board = { provider: 'quillfen', itemId: 'i1', assetId: 'a1', name: 'Take.mov' };
  expect(kept('source', { ...board, path: '/home' })).toEqual(board);
});

test('a field is refused with the settings that its type takes', () => {
  const field = 'T / X [columns.1]';
  // Follows the order of the set of types, since the message joins them as they stand; a type that
  // is added or moved changes this text.
  const list =
    'filename, text, number, choice, date, person, checkbox, link, source, thumbnail, asset, notes, longtext, multi, duration, formula, created, modified, createdBy, modifiedBy, daterange, timecode, linked, group, record, lookup, count, rollup, datetime, datetimerange, photos';
  // Cases with their own sentence name the setting; the others get the general reason for the
  // whole field. The timecode lacks its fps and the rollup its lookupColumn. The last case passes
  // as a field on its own and is refused only when the links are checked over all fields, so its
  // place is the table T.
  const cases = [
    [{ type: 'email' }, `${field}.type: Accepted field types: ${list}. Email is not a dedicated type.`],
    [
      { type: 'text', format: 'email' },
      `${field}.format: The text field has no format setting. Only number fields accept number, currency or percent. Email format is unavailable; ask whether plain text is acceptable.`,
    ],
    [
      { type: 'number', format: 'email' },
      `${field}.format: Unsupported "email". Accepted formats: number, currency, percent on number fields. Email is not a supported format; ask whether plain text is acceptable.`,
    ],
    [{ type: 'number', decimals: 11 }, `${field}.decimals: Use an integer from 0 to 10.`],
    [
      { type: 'number', currency: 'eur' },
      `${field}.currency: Use a three-letter uppercase currency code, for example USD.`,
    ],
    [
      { type: 'formula', formula: ' ' },
      `${field}.formula: Use a nonempty formula of at most 1000 characters with {Field} references.`,
    ],
    [{ type: 'choice' }, `${field}: ${fault}`],
    [{ type: 'choice', options: ['A'], default: 'B' }, `${field}: ${fault}`],
    [{ type: 'choice', options: ['A'], colors: { A: 'red' } }, `${field}: ${fault}`],
    [{ type: 'timecode' }, `${field}: ${fault}`],
    [{ type: 'rollup', linkColumn: 'x', aggregate: 'sum' }, `${field}: ${fault}`],
    [{ type: 'lookup', linkColumn: 'name', lookupColumn: 'name' }, `T: ${fault}`],
  ] as const;
  for (const [column, expected] of cases) expect(refusal(tableWith(column)), JSON.stringify(column)).toBe(expected);
});

test('the outline of a table has limits', () => {
  // A valid base, over which each case lays the parts that it changes.
  const valid = tableWith({ type: 'text' });
  const columns = (count: number) =>
    Array.from({ length: count }, (_, id) => ({ id: `${id}`, name: 'N', type: 'text' }));
  const rows = (count: number) => Array.from({ length: count }, (_, id) => ({ id: `${id}`, values: {} }));
  // The limits are tried on both sides: 40 fields pass and 41 don't, 1000 records pass and 1001
  // don't. A blank name can't serve as a place, so that refusal says "Table".
  const cases = [
    [{ columns: columns(40), rows: [] }, undefined],
    [{ columns: columns(41), rows: [] }, `Table: ${fault}`],
    [{ columns: [], rows: [] }, `Table: ${fault}`],
    [{ rows: rows(1000) }, undefined],
    [{ rows: rows(1001) }, `Table: ${fault}`],
    [{ name: ' ' }, `Table: ${fault}`],
    [
      { columns: [{ id: 'n', name: 'N', type: 'number' }], rows: [] },
      'T.columns.0.type: Primary field must be text or formula.',
    ],
    [{ timeZone: '+05:00' }, 'T.timeZone: Choose an IANA timezone, for example America/Toronto or UTC.'],
  ] as const;
  for (const [part, expected] of cases) expect(refusal({ ...valid, ...part })).toBe(expected);
  // What isn't an object at all must be refused in the same manner, not fail while it is being
  // read.
  for (const table of [null, [], 5, 'x']) expect(refusal(table)).toBe(`Table: ${fault}`);
});

test('records name only what the table has', () => {
  const record = { id: 'r1', values: {} };
  // The second entry tells whether the record passes. A builder may name x but not name, which is
  // the primary field itself. Links may share an id when their kinds differ, and version numbers
  // start at 1.
  const cases = [
    [{ values: { constructor: 'x' } }, false],
    [{ sectionId: '', color: '', primaryCell: null }, true],
    [{ sectionId: 'gone' }, false],
    [{ primaryCell: { mode: 'builder', columns: ['x'], separator: '-' } }, true],
    [{ primaryCell: { mode: 'builder', columns: ['name'], separator: '-' } }, false],
    [
      {
        links: [
          { id: 'a', kind: 'item' },
          { id: 'a', kind: 'group' },
        ],
      },
      true,
    ],
    [
      {
        links: [
          { id: 'a', kind: 'item' },
          { id: 'a', kind: 'item' },
        ],
      },
      false,
    ],
    [{ versions: [null] }, false],
    [{ versions: [{ itemId: 'i', assetId: 'a', name: 'v1', number: 0, createdAt: 1 }] }, false],
  ] as const;
  // All these refusals read alike, because the parts of a record are refused under the record and
  // not under the single part.
  for (const [part, accepted] of cases)
    expect(refusal({ ...tableWith({ type: 'text' }), rows: [{ ...record, ...part }] }), JSON.stringify(part)).toBe(
      accepted ? undefined : `T / record r1: ${fault}`,
    );
  // A formula field refuses stored values, yet the text mode of the primary cell lets this record
  // keep "Mine" in it.
  const formula = { name: 'T', columns: [{ id: 'n', name: 'N', type: 'formula', formula: '1' }] };
  expect(refusal({ ...formula, rows: [{ ...record, primaryCell: { mode: 'text' }, values: { n: 'Mine' } }] })).toBe(
    undefined,
  );
});

test('sections form a tree of at most 32 levels', () => {
  // Level 0 has no parent and each further level names the one before, so the length of the chain
  // is also its depth.
  const chain = (length: number) =>
    Array.from({ length }, (_, level) => ({ id: `${level}`, name: 'S', parentId: level ? `${level - 1}` : null }));
  // A section that is its own parent fails by depth. An empty parentId isn't the same as null: it
  // is looked up, finds no section and refuses the table.
  const cases = [
    [chain(32), undefined],
    [chain(33), `Table: ${fault}`],
    [[{ id: 'a', name: 'A', parentId: 'a' }], `Table: ${fault}`],
    [[{ id: 'a', name: 'A', parentId: '' }], `Table: ${fault}`],
    [[null], `Table: ${fault}`],
    [[{ id: 'a', name: 'A', images: ['x', 'x'] }], 'Section A.images: Choose up to six uploaded section images.'],
    [
      [{ id: 'a', name: 'A', images: ['x'], coverImage: 'y' }],
      'Section A.coverImage: Choose a cover from this section’s images.',
    ],
  ] as const;
  for (const [sections, expected] of cases)
    expect(refusal({ ...tableWith({ type: 'text' }), sections })).toBe(expected);
});

test('a table that passed once passes again unchanged', () => {
  // The primary field is left off, because each generated table puts a plain text field in its
  // place.
  const columns = exampleTable(0).columns.slice(1);
  // Each of these fits some setting, cell or record part and is wrong for others, so the generated
  // tables fall on both sides of the rules.
  const odd = fc.constantFrom<unknown>(
    '',
    null,
    0,
    true,
    'x',
    [],
    ['x'],
    {},
    '2024-05-01T10:00+02:00',
    '#aabbcc',
    'record',
  );
  // Ids aren't changed, so the columns stay distinct and the example's cells can still be found by
  // them.
  const keys = [...new Set(columns.flatMap((column) => Object.keys(column)))].filter((key) => key !== 'id');
  // Overwrites at most two settings of a valid column, which leaves many drafts close enough to
  // valid to pass.
  const column = fc
    .tuple(fc.constantFrom(...columns), fc.dictionary(fc.constantFrom(...keys), odd, { maxKeys: 2 }))
    .map(([column, changes]) => ({ ...column, ...changes }));
  const rowParts = ['sectionId', 'color', 'links', 'primaryCell', 'versions', 'audit'];
  const row = fc.dictionary(fc.constantFrom(...rowParts), odd, { maxKeys: 1 });
  // Columns are drawn without repeating an id, since a repeated one would only be refused.
  const tables = fc.tuple(fc.uniqueArray(column, { selector: ({ id }) => id, maxLength: 5 }), row, odd);
  fc.assert(
    fc.property(tables, ([columns, row, value]) => {
      const [example] = exampleTable(1).rows;
      const ids = columns.map(({ id }) => id);
      const values = Object.fromEntries(ids.map((id) => [id, example!.values[id]]));
      // The first drawn column gets the odd value while the others keep valid cells. With no
      // columns drawn there is no cell to change.
      if (ids[0]) values[ids[0]] = value as Value;
      const table = {
        name: 'T',
        columns: [{ id: 'name', name: 'Name', type: 'text' }, ...columns],
        rows: [{ id: 'r1', values, ...row }],
      };
      // Only accepted tables go on, so fewer than 2000 may reach the comparison. The refused ones
      // still count for something: refusal checks that they failed with a validation error.
      if (refusal(table) !== undefined) return;
      const once = validateTable(table, exampleMembers);
      // Compares the second result with the first, not with the draft, since the first pass may
      // add defaults, drop settings or rewrite a moment in UTC.
      expect(validateTable(once, exampleMembers)).toEqual(once);
    }),
    { numRuns: 2000 },
  );
});
