/*
 * Checks what cells give when they are read: stored values, formulas, names of records, fields
 * read through links, and the sentences that they fail with. Tables come from `tableOf`, whose
 * records are linked to by position as r1, r2 and so on, and `attachRelations` connects them where
 * a field reads another table. A read outside a scope opens one of its own, so a test can change a
 * table between two reads and see the change. The last tests push against the limit on steps and
 * the depth of the stack.
 */
import { expect, test } from 'vitest';
import { outcome, tableOf } from '../../../tests/example-table.ts';
import { withCalculationCache } from '../formulas/calculation-scope.ts';
import { attachRelations } from '../formulas/relations.ts';
import type { BoardLink, Column, PrimaryCell, Table, Value } from '../table.ts';
import { cellText, cellValue } from './cell-values.ts';

/**
 * Compared word for word with what a failing cell throws, so a new wording has to be changed here
 * too.
 */
const circular = 'Circular linked calculation.';
const budget = 'Calculation budget exceeded. Simplify linked formulas.';

/** The value or failure of a field in the record at `index`. */
function cell(table: Table, field: string, index = 0): unknown {
  const column = table.columns.find(({ id }) => id === field)!;
  return outcome(() => cellValue(table, table.rows[index]!, column));
}

/** Shots 1 to 3 with their crew: Ana and Ben, Ben and one who left, nobody. */
function shotsAndCrew(fields: Record<string, Partial<Column>>): Table {
  // The links back are data of their own and needn't mirror those of the shots: Ana names r3, the
  // shot C, though C names nobody. That is how a test can tell which side a field reads.
  const crew = tableOf(
    'Crew',
    { Name: 'text', Pay: 'number', Free: 'date', Shots: { type: 'record', targetTable: 'Shots' }, Twice: '={Pay} * 2' },
    ['Ana', 100, '2024-05-02', ['r1', 'r3']],
    ['Ben', 50, '2024-05-01', ['r1']],
    ['', '', '', []],
  );
  const crewField = { Crew: { type: 'record', targetTable: 'Crew' } } as const;
  // The id `gone` belongs to nobody in the crew, and C has no links stored at all.
  const shots = tableOf(
    'Shots',
    { Name: 'text', ...crewField, ...fields },
    ['A', ['r1', 'r2']],
    ['B', ['r2', 'gone']],
    ['C'],
  );
  return attachRelations(shots, { Crew: crew }, 'board');
}

test('formulas read other fields of their record by name', () => {
  const table = tableOf('T', { Name: 'text', Cost: 'number', Twice: '={Cost} * 2', Text: '={Twice} & " EUR"' }, [
    'A',
    5,
  ]);
  // Text reads Twice, which reads Cost: 5 becomes 10, then "10 EUR".
  expect(cell(table, 'Text')).toBe('10 EUR');
  // With two fields called Cost the name leads to neither. Twice fails, and Text passes on the
  // same sentence though it never reads Cost itself.
  table.columns.push({ id: 'x', name: 'Cost', type: 'number' });
  expect(cell(table, 'Text')).toBe('Unknown or ambiguous field: Cost');
});

test('a number that is not there counts as nothing in a sum, and a box that was never ticked is not ticked', () => {
  const fields = { Name: 'text', A: 'number', B: 'number', C: 'duration', Sum: '={A} + {B} + {C}' } as const;
  const more = { Text: '="a" & {A} & "b"', Is: '={A} = ""', Same: '={A}', First: '=COALESCE({A}, {B})' } as const;
  const ticks = { Final: 'checkbox', Open: '={Final} = FALSE' } as const;
  const table = tableOf('T', { ...fields, ...more, ...ticks }, ['x', '', 5, 3]);
  // A is empty and a formula reads it as null, not as an empty text, so the sum is 5 + 3 = 8 and
  // COALESCE goes on to B. As the result of a whole formula it becomes an empty text again. The
  // empty checkbox reads as false.
  expect(['Sum', 'Text', 'Is', 'Same', 'First', 'Open'].map((field) => cell(table, field))).toEqual([
    ...[8, 'ab', true, '', 5, true],
  ]);
});

test('a sum of fractions reads without the noise of its last digits, and stored numbers as they are', () => {
  const table = tableOf('T', { Name: 'text', A: 'number', B: 'number', Sum: '={A} + {B}' }, ['x', 0.1, 0.2]);
  // Typed in like this, the number is shown as it is stored. The sum reads its parts without their
  // noise, so it adds 0.1 and 0.3.
  table.rows[0]!.values['B'] = 0.30000000000000004;
  const texts = ['A', 'B', 'Sum'].map((id) => cellText(table, table.rows[0]!, table.columns.find((c) => c.id === id)!));
  expect(texts).toEqual(['0.1', '0.30000000000000004', '0.4']);
  // Now the noise comes from the addition itself: 0.1 + 0.2 gives 0.30000000000000004, which is
  // tidied only when the result is turned into text.
  table.rows[0]!.values['B'] = 0.2;
  expect(cellText(table, table.rows[0]!, table.columns.at(-1)!)).toBe('0.3');
});

test('a calculation that comes back to itself is named, not followed', () => {
  const table = tableOf('T', { Name: 'text', A: '={B}', B: '=IFERROR({A}, 0)', C: '={Name} & 1' }, ['x']);
  // A cell is marked as circular before it is worked out, so A meets its own mark by way of B.
  // IFERROR in B must not turn that into 0, whichever of the two is read first.
  expect([cell(table, 'A'), cell(table, 'B')]).toEqual([circular, circular]);
  // The same circle through a record's own name: Name is built from C, whose formula reads Name.
  table.rows[0]!.primaryCell = { mode: 'builder', columns: ['C'] };
  expect(cell(table, 'Name')).toBe(circular);
});

test('a record names itself in its own way', () => {
  const table = tableOf('T', { Name: '={Client}', Client: 'text', Shot: 'text' }, ['typed', 'Acme: A/B', '010 .']);
  // Without a mode of its own, the record follows the formula of its first column; `text` brings
  // back what was typed. The builder passes over the unknown id, drops the colon and the slash,
  // and then cuts the end of "Acme AB_010 ." back to "Acme AB_010", as the dot and the space
  // before it both go.
  const cases: [PrimaryCell | undefined, string][] = [
    [undefined, 'Acme: A/B'],
    [{ mode: 'text' }, 'typed'],
    [{ mode: 'formula', formula: '{Shot} & "x"' }, '010 .x'],
    [{ mode: 'builder', columns: ['Client', 'gone', 'Shot'], separator: '_' }, 'Acme AB_010'],
  ];
  for (const [primaryCell, name] of cases) {
    table.rows[0]!.primaryCell = primaryCell;
    expect(cell(table, 'Name')).toBe(name);
  }
});

test('a record shows the file name of its last version, else that of its source', () => {
  const source = { provider: 'quillfen', itemId: 'i', assetId: 'a', name: 'Source.mov' } as const;
  const table = tableOf('T', { Name: 'text', Source: 'source', File: 'filename' }, ['A', source]);
  // A version without a name doesn't count as an answer, so the file name still comes from the
  // source field.
  const version = { itemId: 'i', assetId: 'a', name: '', number: 1, createdAt: 1 };
  expect(cell(table, 'File')).toBe('Source.mov');
  table.rows[0]!.versions = [version];
  expect(cell(table, 'File')).toBe('Source.mov');
  // The last version in the list decides, not the first.
  table.rows[0]!.versions = [version, { ...version, name: 'Take 2.mov' }];
  expect(cell(table, 'File')).toBe('Take 2.mov');
});

test('fields read through links', () => {
  const through = { linkColumn: 'Crew' };
  // The first eight fields start from the shot's own Crew links. Booked and Most go the other way:
  // they gather the records of Crew whose Shots field names this shot.
  const table = shotsAndCrew({
    Names: { type: 'lookup', ...through, lookupColumn: 'Name' },
    Free: { type: 'lookup', ...through, lookupColumn: 'Free' },
    Backs: { type: 'lookup', ...through, lookupColumn: 'Shots' },
    People: { type: 'count', ...through },
    Sum: { type: 'rollup', ...through, lookupColumn: 'Twice', aggregate: 'sum' },
    Average: { type: 'rollup', ...through, lookupColumn: 'Pay', aggregate: 'average' },
    First: { type: 'rollup', ...through, lookupColumn: 'Free', aggregate: 'minimum' },
    Texts: { type: 'rollup', ...through, lookupColumn: 'Name', aggregate: 'sum' },
    Booked: { type: 'rollup', sourceTable: 'Crew', sourceLinkColumn: 'Shots', aggregate: 'count' },
    Most: { type: 'rollup', sourceTable: 'Crew', sourceLinkColumn: 'Shots', lookupColumn: 'Pay', aggregate: 'maximum' },
  });
  const noNumbers = 'Rollup sum needs numeric values. Choose a number, duration or numeric formula field.';
  // After the field come the values for shots A, B and C. Backs joins the lists of both people and
  // keeps the repeated A. Sum adds 200 and 100 for A. The lost record of B is named in lists but
  // left out of counts and sums. Without any records a sum is 0, even over texts, while an
  // average, a minimum or a maximum is empty.
  const cases: [string, ...unknown[]][] = [
    ['Crew', ['Ana', 'Ben'], ['Ben', 'Unavailable record'], []],
    ['Names', ['Ana', 'Ben'], ['Ben', 'Unavailable record'], []],
    ['Backs', ['A', 'C', 'A'], ['A', 'Unavailable record'], []],
    ['People', 2, 1, 0],
    ['Sum', 300, 100, 0],
    ['Average', 75, 50, ''],
    ['First', '2024-05-01', '2024-05-01', ''],
    ['Texts', noNumbers, noNumbers, 0],
    ['Booked', 2, 0, 1],
    ['Most', 100, '', 100],
  ];
  for (const [field, ...values] of cases)
    expect(
      [0, 1, 2].map((index) => cell(table, field, index)),
      field,
    ).toEqual(values);
});

test('a rollup finds the earliest of dates that were themselves looked up', () => {
  const days = tableOf('Days', { Name: 'text', Date: 'date' }, ['Wed', '2024-05-01'], ['Thu', '2024-05-02']);
  // The links put the later day first, so merely taking the first looked-up date would give
  // 2024-05-02.
  const shots = tableOf(
    'Shots',
    {
      Name: 'text',
      On: { type: 'record', targetTable: 'Days' },
      Dates: { type: 'lookup', linkColumn: 'On', lookupColumn: 'Date' },
    },
    ['A', ['r2', 'r1']],
  );
  const plans = tableOf(
    'Plans',
    {
      Name: 'text',
      Shots: { type: 'record', targetTable: 'Shots' },
      First: { type: 'rollup', linkColumn: 'Shots', lookupColumn: 'Dates', aggregate: 'minimum' },
    },
    ['P', ['r1']],
  );
  // Both tables are needed: the rollup reads Shots, and the lookup there reads Days in turn.
  attachRelations(plans, { Shots: shots, Days: days });
  expect(cell(plans, 'First')).toBe('2024-05-01');
});

test('people on records of another board are those that its service names', () => {
  const table = { ...tableOf('T', { Name: 'text', Who: 'person' }, ['A'], ['B'], ['C']), shared: true };
  // A has a name from the service. B has an answer without this field, which means nobody, so it
  // is empty. C has no answer at all and says so.
  table.rows[0]!.displayValues = { Who: 'Mara' };
  table.rows[1]!.displayValues = {};
  expect([0, 1, 2].map((index) => cell(table, 'Who', index))).toEqual(['Mara', '', 'Unavailable workspace person']);
});

test('what a link leads to may be out of reach', () => {
  const board = { type: 'record', targetBoard: 'other', targetTable: 'T' } as const;
  const fields = { Name: 'text', Far: board, People: { type: 'count', linkColumn: 'Far' } } as const;
  // Nothing is attached for the other board. The link still shows a placeholder for its record,
  // but a count can't be known, so it fails instead of giving 1 or 0.
  const table = attachRelations(tableOf('T', fields, ['A', ['x']]), {}, 'board');
  expect(cell(table, 'Far')).toEqual(['Unavailable record']);
  expect(cell(table, 'People')).toBe('Linked source unavailable. Ask its owner to review sharing.');
  const shared = tableOf('T', { Name: 'text' }, ['Far away']);
  // The id has to be the one that the link stores, or the record would stay out of reach.
  shared.rows[0]!.id = 'x';
  // A table of another board is found by board and table id together, here `other:T`.
  attachRelations(table, { 'other:T': shared }, 'board');
  expect([cell(table, 'Far'), cell(table, 'People')]).toEqual([['Far away'], 1]);
});

test('formulas, lookups and built names read what the cells show', () => {
  // In Berlin this is 12:00, as January is an hour ahead of UTC, so a text with 11:00 would show
  // that the zone was ignored.
  const noon = '2026-01-05T11:00:00.000Z';
  const fields: Record<string, string | Partial<Column>> = {
    Name: 'text',
    Who: 'person',
    At: 'datetime',
    During: 'datetimerange',
    Day: 'date',
    Cost: 'number',
    Pictures: 'linked',
    Picture: 'asset',
    File: 'filename',
    Section: 'group',
    Made: 'created',
    Third: '={Cost} / 10 + 0.2',
  };
  const table = tableOf('T', fields, ['A', 'id-1', noon, { start: noon, end: noon }, '2026-01-05', 1, '', 'item-1']);
  const row = table.rows[0]!;
  Object.assign(row, { sectionId: 's', links: [{ id: 'item-1', kind: 'item' }], audit: { created: Date.parse(noon) } });
  Object.assign(table, { timeZone: 'Europe/Berlin', sections: [{ id: 's', name: 'River' }] });
  // Names only ids that end in `-1`, so that a name in the result proves that the stored id was
  // looked up.
  const named = (name: string) => (id: string) => (id.endsWith('-1') ? name : undefined);
  const names = { person: named('Mara'), object: ({ id }: BoardLink) => named('Coast')(id), file: () => 'Coast.png' };

  // Third is 1 / 10 + 0.2, which is a little more than 0.3 until the noise is taken off. The last
  // formula needs the same care within the comparison itself.
  const formulas: [string, Value][] = [
    ['{Who} & ""', 'Mara'],
    ['{Who} = "Mara"', true],
    ['{At} & ""', '2026-01-05 12:00'],
    ['{During} & ""', '2026-01-05 12:00 → 2026-01-05 12:00'],
    ['{Day} & ""', '2026-01-05'],
    ['{Pictures} & {Picture} & {File}', 'CoastCoastCoast.png'],
    ['{Section}', 'River'],
    ['{Made} & ""', '2026-01-05 12:00'],
    ['DATEDIFF({Made}, DATEADD({At}, 2, "hours"), "hours")', 2],
    ['{Third} = 0.3', true],
    ['0.1 + 0.2 <= 0.3', true],
  ];
  for (const [at, [formula]] of formulas.entries())
    table.columns.push({ id: `f${at}`, name: `f${at}`, type: 'formula', formula });
  const links = tableOf('L', { Name: 'text', To: { type: 'record', targetTable: 'T' } }, ['', ['r1']]);
  const lookup = (lookupColumn: string): Column => ({
    ...{ id: lookupColumn, name: lookupColumn, type: 'lookup', linkColumn: 'To', lookupColumn },
  });
  links.columns.push(...['Who', 'At', 'Picture'].map(lookup));
  // The only place where `names` is handed over, yet the formulas of `table` show them as well. So
  // this has to come before the reads below.
  attachRelations(links, { T: table }, 'board', names);

  expect(formulas.map((_, at) => cell(table, `f${at}`))).toEqual(formulas.map(([, value]) => value));
  // The colon of 12:00 can't be part of a file name, so the time becomes 1200.
  row.primaryCell = { mode: 'builder', columns: ['Who', 'At', 'Picture', 'Third'] };
  expect(cell(table, 'Name')).toBe('Mara_2026-01-05 1200_Coast_0.3');
  expect(['To', 'Who', 'Picture'].map((field) => cell(links, field))).toEqual([
    ...[['Mara_2026-01-05 1200_Coast_0.3'], ['Mara'], ['Coast']],
  ]);
  // In the clocks of the table that looks it up.
  expect(cellText(links, links.rows[0]!, links.columns[3]!)).toBe('2026-01-05 11:00');
});

test('one scope works out 100,000 cells and keeps them when there are more', () => {
  // Three tables of 1,000 records with 40 fields make 120,000 cells, more than the 100,000 steps
  // of one scope.
  const fields = Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`c${index}`, 'text']));
  const tables = [1, 2, 3].map((id) => tableOf(`${id}`, fields, ...Array.from({ length: 1000 }, () => ['x'])));
  // Kept as functions, so that nothing is read until the shared scope is open.
  const reads = tables.flatMap((table) =>
    table.rows.flatMap((row) => table.columns.map((column) => () => cellValue(table, row, column))),
  );
  withCalculationCache(() => {
    for (const read of reads.slice(0, 100_000)) read();
    // This is cell 100,001 and fails. The failure isn't remembered, and the first cell still
    // answers, as known cells are returned before a step is counted.
    expect(outcome(reads[100_000]!)).toBe(budget);
    expect(outcome(reads[0]!)).toBe('x');
  });
  // Outside the shared scope the same cell has a fresh budget.
  expect(outcome(reads[100_000]!)).toBe('x');
});

test('a chain of records longer than the stack is deep ends in a sentence', () => {
  const next = { type: 'record', targetTable: 'T' } as const;
  const fields = {
    Name: 'text',
    Next: next,
    Rest: { type: 'lookup', linkColumn: 'Next', lookupColumn: 'Sum' },
    Sum: '=IFERROR(SUM(1, {Rest}), 0)',
  } as const;
  // Each record links to the next and the last to none, so Sum counts the records from its own to
  // the end: 20 for the first of 20.
  const chain = (length: number) =>
    tableOf('T', fields, ...Array.from({ length }, (_, index) => ['x', index < length - 1 ? [`r${index + 2}`] : []]));
  expect(cell(chain(20), 'Sum')).toBe(20);
  // A stack that overflows throws a RangeError, which becomes the budget sentence. IFERROR stands
  // in every record of the chain and must not turn it into a number on the way.
  expect(cell(chain(20_000), 'Sum')).toBe(budget);
});

test('texts and lists that grow from field to field end in a sentence before they fill the memory', () => {
  // Each field doubles the one before: T3 has 32 letters, T60 would have 4 × 2^60. At 200 letters
  // a step, T21 and T22 alone would cost 41,943 and 83,886 steps, which is over the limit.
  const doubled = Object.fromEntries(Array.from({ length: 60 }, (_, i) => [`T${i + 1}`, `={T${i}} & {T${i}}`]));
  const texts = tableOf('T', { T0: 'text', ...doubled }, ['abcd']);
  expect([cell(texts, 'T3'), cell(texts, 'T60')]).toEqual(['abcd'.repeat(8), budget]);

  // Each record links to all of them, and each field looks up the one before it.
  const ids = Array.from({ length: 50 }, (_, i) => `r${i + 1}`);
  // L1 holds 50 names, L2 would hold 2,500 and L3 125,000: fifty times more with each field.
  const lookups = Object.fromEntries(
    Array.from({ length: 9 }, (_, i): [string, Partial<Column>] => [
      `L${i + 1}`,
      { type: 'lookup', linkColumn: 'All', lookupColumn: i ? `L${i}` : 'Name' },
    ]),
  );
  const fields = { Name: 'text', All: { type: 'record', targetTable: 'T' }, ...lookups } as const;
  const lists = attachRelations(tableOf('T', fields, ...ids.map((id) => [id, ids])));
  expect([cell(lists, 'L1'), cell(lists, 'L9')]).toEqual([ids, budget]);
});

test('fields that read a long list over and over end in a sentence before they hold up the page', () => {
  const ids = Array.from({ length: 50 }, (_, i) => `r${i + 1}`);
  const lookup = (lookupColumn: string): Partial<Column> => ({ type: 'lookup', linkColumn: 'All', lookupColumn });
  // Seven of these make 210 reads of C. Its 125,000 names count for about 12.8 letters each, the
  // place in the list included, so one read costs 8,012 steps and 13 reads go over the limit.
  // Reading C once stays within it.
  const count = `COUNT(${Array(30).fill('{C}').join()})`;
  const fields: Record<string, string | Partial<Column>> = {
    ...{ Name: 'text', All: { type: 'record', targetTable: 'T' }, A: lookup('Name'), B: lookup('A'), C: lookup('B') },
    Once: '=COUNT({C})',
    Often: `=${Array(7).fill(count).join('+')}`,
  };
  const table = attachRelations(tableOf('T', fields, ...ids.map((id) => [id, ids])));
  expect([cell(table, 'Once'), cell(table, 'Often')]).toEqual([125_000, budget]);
});
