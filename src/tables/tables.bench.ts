// What the largest tables cost at every paint and every save.

import { exampleMembers, exampleTable, tableOf } from '../../tests/example-table.ts';
import { median, report } from '../../tests/measure.ts';
import { Failure, withCalculationCache } from './formulas/calculation-scope.ts';
import { attachRelations } from './formulas/relations.ts';
import { TABLE_BYTES, type Table, type Value } from './table.ts';
import { validateTable } from './validation/table-validation.ts';
import { compareCells } from './values/cell-order.ts';
import { cellResult } from './values/cell-values.ts';
import { plainValue } from './values/values.ts';

/** Tables come from JSON text, which makes objects that are quicker to read than those built field by field. */
const asRead = (table: Table): Table => JSON.parse(JSON.stringify(table));

/** 1000 records of 40 fields that read each other and 1000 records of another table. */
function plannedShots(): Table {
  // The remainder keeps every id between r1 and r1000: index 5 with steps 1 and 7 gives r6 and
  // r36, and index 999 with step 7 gives r994 (6993 % 1000 + 1). Index 0 gives r1 for each step.
  const links = (index: number, ...steps: number[]) => steps.map((step) => `r${((index * step) % 1000) + 1}`);
  const crew = tableOf(
    'Crew',
    { Name: 'text', Pay: 'number', Shots: { type: 'record', targetTable: 'Shots' } },
    ...Array.from({ length: 1000 }, (_, index): Value[] => [`Person ${index}`, index, links(index, 1, 7)]),
  );
  const crewField = { type: 'record', targetTable: 'Crew' } as const;
  const stored = {
    Name: 'text',
    Day: 'date',
    When: 'daterange',
    Done: 'checkbox',
    Crew: crewField,
    Lead: crewField,
    ...Object.fromEntries(Array.from({ length: 8 }, (_, index) => [`N${index}`, 'number'])),
    ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`T${index}`, 'text'])),
  };
  // Calculated fields read one another as well as stored ones: Week needs Cost, which needs N0 to
  // N2. Booked goes the other way round, from the Crew records whose Shots field links here, while
  // Pay follows this table's own Crew field.
  const calculated = {
    Cost: '={N0} * {N1} + {N2}',
    State: '=IF({Done}, {T0} & " done", {T1})',
    Mean: '=SUM({N0}, {N1}, {N2}, {N3}) / 4',
    Week: '=ROUND({Cost} / 7, 2)',
    Length: '=DURATION({When}, "days")',
    Due: '=DATEADD({Day}, 3)',
    Share: '=IFERROR({N0} / {N5}, 0) + MAX({N1}, {N2})',
    Code: '={T2} & "-" & {T3} & "-" & {N4}',
    Names: { type: 'lookup', linkColumn: 'Crew', lookupColumn: 'Name' },
    Pays: { type: 'lookup', linkColumn: 'Crew', lookupColumn: 'Pay' },
    Leader: { type: 'lookup', linkColumn: 'Lead', lookupColumn: 'Name' },
    Others: { type: 'lookup', linkColumn: 'Lead', lookupColumn: 'Shots' },
    Pay: { type: 'rollup', linkColumn: 'Crew', lookupColumn: 'Pay', aggregate: 'sum' },
    Booked: {
      type: 'rollup',
      sourceTable: 'Crew',
      sourceLinkColumn: 'Shots',
      lookupColumn: 'Pay',
      aggregate: 'average',
    },
  } as const;
  // 37 shares no factor with 1000, so all names differ and stand out of order (index 1 is Shot 37,
  // index 28 is Shot 36), which leaves the sort real work.
  const rows = Array.from({ length: 1000 }, (_, index): Value[] => [
    `Shot ${(index * 37) % 1000}`,
    '2024-03-01',
    { start: '2024-03-01', end: '2024-03-09' },
    index % 2 === 0,
    links(index, 1, 3, 11),
    links(index, 13),
    ...Array.from({ length: 8 }, (_, field) => (index * 31 + field) % 997),
    ...Array.from({ length: 12 }, (_, field) => `Text ${field} of ${index}`),
  ]);
  return attachRelations(asRead(tableOf('Shots', { ...stored, ...calculated }, ...rows)), { Crew: asRead(crew) });
}

const shots = plannedShots();
const name = shots.columns[0]!;
/**
 * Adds up over all runs that are timed, so one failing cell counts once per run.
 */
let failures = 0;
report(
  `A paint of 1000 records × ${shots.columns.length} fields: every value, sorted by name`,
  median(() =>
    withCalculationCache(() => {
      // With 26 stored and 14 calculated fields, this reads 40,000 cells before the sort asks for
      // the names again within the same scope.
      for (const row of shots.rows)
        for (const column of shots.columns) if (cellResult(shots, row, column) instanceof Failure) failures++;
      // A sorted copy leaves shots.rows in its first order, so a later run doesn't start from
      // sorted rows.
      return shots.rows.toSorted((a, b) =>
        compareCells(shots, a, b, name, (row) => plainValue(cellResult(shots, row, name) as Value)),
      );
    }),
  ),
  30,
  ' ms',
);
report('Its cells that failed, for want of budget or otherwise', failures, 0);

const largest = exampleTable(1000, 40);
const room = TABLE_BYTES - JSON.stringify(largest).length;
// A dot is one byte in JSON and repeat drops the fraction, so the padding can't pass the limit: a
// room of 2,345,678 gives 2345 dots per record and leaves 678 bytes.
for (const row of largest.rows) row.values['longtext'] += '.'.repeat(room / 1000);
const text = JSON.stringify(largest);
const read = asRead(largest);
// A ratio to parsing the same text depends less on the speed of the machine than milliseconds
// would.
report(
  `Checking a table of ${(text.length / 1e6).toFixed(2)} MB / JSON.parse of its text`,
  median(() => validateTable(read, exampleMembers)) / median(() => JSON.parse(text)),
  2,
);
