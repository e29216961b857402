// Tables for tests and measurements.

import { types } from '../src/tables/field-types.ts';
import type { Column, Row, Table, Value } from '../src/tables/table.ts';

/**
 * Builds tables from plain data, without chance or clock, so the same arguments give the same
 * table. One builder makes a large table by running through the known types, taking each column's
 * settings and each cell's value from two maps keyed by type. The other turns a short notation
 * into a small table for a single case, and a helper makes results and failures comparable in the
 * same way.
 */
export const exampleMembers = new Set(['ana', 'ben']);

/**
 * Laid over the column when it is made. The fields that depend on others name them by id, such as
 * "record" and "number", which are the columns of the first round. Later copies like "lookup-2"
 * point to those too. The target "shots" is the table itself.
 */
const settings: Partial<Record<Column['type'], Partial<Column>>> = {
  number: { format: 'currency', decimals: 2, separator: true, currency: 'EUR' },
  choice: { options: ['Open', 'Done'], colors: { Open: '#a8d982' }, colorize: true, default: 'Open' },
  multi: { options: ['Sound', 'Picture', 'Colour'], colors: {}, colorize: false },
  timecode: { fps: 25 },
  formula: { formula: '{number} * 2 & " EUR"' },
  record: { targetTable: 'shots', multiple: true },
  lookup: { linkColumn: 'record', lookupColumn: 'name' },
  count: { linkColumn: 'record' },
  rollup: { linkColumn: 'record', lookupColumn: 'number', aggregate: 'sum' },
  photos: { imageAttachments: true },
};

/**
 * A type without an entry here, such as formula or lookup, gets no value in the rows.
 */
const cells: Partial<Record<Column['type'], (index: number) => Value>> = {
  text: (index) => `Shot ${index} of the river`,
  longtext: (index) => `Take ${index}: the light is low, wait for the boat and pan left.`,
  number: (index) => index * 1.25,
  choice: (index) => (index % 2 ? 'Open' : 'Done'),
  // Stays within March: index 0 gives the 1st, 30 the 31st, and 31 the 1st again.
  date: (index) => `2024-03-${String((index % 31) + 1).padStart(2, '0')}`,
  person: (index) => (index % 2 ? 'ana' : 'ben'),
  checkbox: (index) => index % 3 === 0,
  link: (index) => ({ url: `https://example.com/shots/${index}`, label: 'Reference' }),
  source: (index) => ({ provider: 'dropbox', url: `https://www.dropbox.com/s/${index}/take.mov` }),
  asset: (index) => `c0ffee00-0000-4000-8000-${String(index).padStart(12, '0')}`,
  multi: (index) => (index % 2 ? ['Sound', 'Colour'] : ['Picture']),
  duration: (index) => index * 60,
  daterange: () => ({ start: '2024-03-01', end: '2024-03-09' }),
  timecode: () => '01:02:03:24',
  // Written just like the id of the row with this index, so each record links to itself.
  record: (index) => [`c0ffee00-0000-4000-8000-${String(index).padStart(12, '0')}`],
  datetime: () => '2024-03-01T09:00:00.000Z',
  datetimerange: () => ({ start: '2024-03-01T09:00:00.000Z', end: '2024-03-01T10:00:00.000Z' }),
  photos: (index) => [`c0ffee00-0000-4000-8000-${String(index).padStart(12, '0')}`],
};

/** A field of every type. Column ids are the names of their types; the first column is "name". */
export function exampleTable(rowCount: number, columnCount = types.size + 1): Table {
  const columns: Column[] = [{ id: 'name', name: 'Name', type: 'text' }];
  // Goes through the types again until there are enough columns. With two more than the default,
  // the first two types come back with "-2" at their ids.
  for (let round = 1; columns.length < columnCount; round++)
    for (const type of types) {
      const id = round === 1 ? type : `${type}-${round}`;
      if (columns.length < columnCount) columns.push({ id, name: id, type, ...settings[type] });
    }
  const rows = Array.from({ length: rowCount }, (_, index): Row => {
    const id = `c0ffee00-0000-4000-8000-${String(index).padStart(12, '0')}`;
    const values: Row['values'] = { name: `Shot ${index}` };
    // The id here is the column's and hides the row's id within this loop.
    for (const { id, type } of columns.slice(1)) {
      const cell = cells[type];
      if (cell) values[id] = cell(index);
    }
    return { id, values, links: [{ id, kind: 'item' }], sectionId: 'river', color: '#8dbce9' };
  });
  return {
    id: 'shots',
    name: 'Shots',
    timeZone: 'Europe/Berlin',
    sections: [{ id: 'river', name: 'River' }],
    columns,
    rows,
  };
}

/**
 * A small table whose fields are named like their ids: `{ Name: 'text', Twice: '={Cost} * 2' }`. The records are
 * called r1, r2 and so on, and hold what stands in each row.
 */
export function tableOf(id: string, fields: Record<string, string | Partial<Column>>, ...rows: Value[][]): Table {
  const columns = Object.entries(fields).map(([name, field]): Column => {
    // What the object says comes last and so wins, also over the type "text".
    if (typeof field !== 'string') return { id: name, name, type: 'text', ...field };
    if (field.startsWith('=')) return { id: name, name, type: 'formula', formula: field.slice(1) };
    return { id: name, name, type: field as Column['type'] };
  });
  // Cells belong to columns by their place. A shorter row leaves the last fields without a value,
  // and a longer one throws.
  const rowOf = (cells: Value[], index: number): Row => ({
    id: `r${index + 1}`,
    values: Object.fromEntries(cells.map((cell, place) => [columns[place]!.id, cell])),
  });
  return { id, name: id, columns, rows: rows.map(rowOf) };
}

/** What the call answers, or the sentence that it fails with. */
export function outcome(call: () => unknown): unknown {
  // Catches only what is thrown during the call. A promise is handed back as it is, even if it
  // fails later.
  try {
    return call();
  } catch (error) {
    return (error as Error).message;
  }
}
