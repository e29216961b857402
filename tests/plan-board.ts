// Writes a board with a photographer's plan in its tables, to try things out on:
//
//   node scripts/typescript.mjs tests/plan-board.ts /tmp/plan.pelliton /folder/with/pictures
//   node scripts/shot.mjs out.png --open /tmp/plan.pelliton --click "#organize-tab"
//
// With `--rows 1000` behind it, the first table has that many records.

import { readdirSync } from 'node:fs';
import { join, parse } from 'node:path';
import { saveArchive } from '../src/boards/core/save-archive.ts';
import type { Column, Row, Table, Value } from '../src/tables/table.ts';
import { board, item } from './small-scene.ts';

/**
 * Builds two linked tables and saves them in a board archive, together with the pictures of a
 * folder. The arguments begin at the fourth place, after node, the runner and this script.
 * Pictures become items first, because a row of the shots table links to one only if its item
 * exists. The tables are then wrapped with their revisions and saved with the items, while a
 * callback tells where each picture lies.
 */
const [, , , file, folder] = process.argv;
if (!file) throw new Error('Name the file.');
/**
 * Without the option, indexOf gives -1 and the first argument is read, the path of node. That
 * isn't a number, so the result is 0 and the plan is used as it is.
 */
const many = Number(process.argv[process.argv.indexOf('--rows') + 1]) || 0;

/**
 * With no folder named, an option may stand in its place. Endings in capitals aren't matched.
 */
const pictures =
  folder && !folder.startsWith('--') ? readdirSync(folder).filter((name) => /\.(png|jpe?g)$/.test(name)) : [];
/**
 * Four to a row with gaps of 20: the sixth picture, at 5, lands at x 340 and y 300. The name
 * without its ending is what the plan refers to.
 */
const items = pictures.map((name, at) =>
  item(parse(name).name, { assetId: name, name, x: (at % 4) * 340, y: Math.floor(at / 4) * 300, w: 320, h: 280 }),
);

/**
 * Ids are the names in lower case, and the rows' values must use them as keys.
 */
const columns = (...fields: [id: string, type: Column['type'], more?: Partial<Column>][]): Column[] =>
  fields.map(([id, type, more]) => ({ id: id.toLowerCase(), name: id, type, ...more }));

const row = (id: string, values: Row['values'], more: Partial<Row> = {}): Row => ({ id, values, ...more });

/**
 * The dates are six days apart, the 18th, 24th and 30th; a fourth delivery would run past the end
 * of September. The rollup needs no values in the rows, as it counts shots through their delivery
 * column.
 */
const deliveries: Table = {
  id: 'deliveries',
  name: 'Deliveries',
  columns: columns(
    ['Name', 'text'],
    ['Due', 'date'],
    ['Sent', 'checkbox'],
    ['Shots', 'rollup', { sourceTable: 'shots', sourceLinkColumn: 'delivery', aggregate: 'count' }],
  ),
  rows: ['Web hero set', 'Press kit', 'Glaze cards'].map((name, at) =>
    row(`d${at}`, { name, due: `2026-09-${18 + at * 6}`, sent: at === 1 }),
  ),
};

/**
 * The order matters: the plan names a status by its place here, and the colours are paired by
 * place too.
 */
const options = ['Planned', 'Shooting', 'Retouch', 'Approved', 'Delivered'];
const colors = Object.fromEntries(
  options.map((option, at) => [option, ['#c7a0e3', '#8dbce9', '#e8c976', '#a8d982', '#75c9ba'][at]!]),
);
/**
 * An empty text or a 0 takes stands for a cell without a value. Deliveries are row ids of the
 * table above, and pictures are file names without their ending.
 */
const plan: [
  name: string,
  section: string,
  status: number,
  who: string,
  due: string,
  takes: number,
  delivery: string,
  picture?: string,
][] = [
  ['Evening light, open sea', 'marstrand', 3, 'Noor', '09-14', 12, 'd0', 'coast'],
  ['Stair and arch', 'marstrand', 2, 'Tomas', '09-18', 8, 'd0', 'arches'],
  ['Palm shadow on plaster', 'marstrand', 2, 'Tomas', '09-18', 21, 'd1', 'shadow'],
  ['Rock pool at low tide', 'marstrand', 1, 'Edda', '10-02', 2, ''],
  ['Green bench, facing west', 'wall', 3, 'Noor', '09-15', 6, 'd1', 'chair'],
  ['Celadon against the wall', 'wall', 1, 'Edda', '10-02', 3, 'd2', 'g1'],
  ['Ink wash in daylight', 'wall', 1, 'Edda', '10-02', 5, 'd2', 'g2'],
  ['Three vessels, north light', 'studio', 4, 'Noor', '09-04', 34, 'd0', 'vases'],
  ['Bowl on the wheel', 'studio', 3, 'Ilse', '09-22', 17, 'd0', 'bowl'],
  ['Speckle, very close', 'studio', 2, 'Tomas', '09-24', 9, 'd2', 'g3'],
  ['Ember glaze, very close', 'studio', 2, 'Tomas', '09-24', 11, 'd2', 'g4'],
  ['Foot ring with section line', 'studio', 0, 'Ilse', '10-06', 0, ''],
  ['Contact sheet for the printer', '', 0, '', '', 0, ''],
];
/**
 * Rows pick a note by their place modulo five, though there are four, so rows 4 and 9 get none,
 * just like rows 2 and 7 with the empty text.
 */
const notes = [
  'Hold the horizon at a third, keep the boats out of it.',
  'Clean the crack above the arch.',
  '',
  'Needs the tide table, best before ten.',
];

const shots: Table = {
  id: 'shots',
  name: 'Shots',
  timeZone: 'Europe/Stockholm',
  sections: [
    { id: 'marstrand', name: 'Marstrand', color: '#8dbce9' },
    { id: 'wall', name: 'Harbour wall', color: '#8dbce9', parentId: 'marstrand' },
    { id: 'studio', name: 'Studio', color: '#e8c976' },
  ],
  columns: columns(
    ['Shot', 'text'],
    ['Preview', 'thumbnail'],
    ['Status', 'choice', { options, colors, colorize: true }],
    ['Assignee', 'text'],
    ['Due', 'date'],
    ['Takes', 'number'],
    ['Final', 'checkbox'],
    ['Delivery', 'record', { targetTable: 'deliveries', multiple: false }],
    [
      'Slate',
      'formula',
      { formula: '"MAR-" & {Takes}', description: 'Place and number. It is printed on the back of every proof.' },
    ],
    ['Notes', 'longtext'],
  ),
  rows: (many ? Array.from({ length: many }, (_, at) => plan[at % plan.length]!) : plan).map(
    ([name, sectionId, status, assignee, due, takes, delivery, picture], at) => {
      // When many rows are wanted, the 13 entries repeat and the number keeps their names apart:
      // row 13 is "Evening light, open sea 13".
      const values: Record<string, Value> = { shot: many ? `${name} ${at}` : name, status: options[status]! };
      if (assignee) values['assignee'] = assignee;
      if (due) values['due'] = `2026-${due}`;
      if (takes) values['takes'] = takes;
      if (status > 2) values['final'] = true;
      // A link is a list even in a column that allows just one record.
      if (delivery) values['delivery'] = [delivery];
      const note = notes[at % 5];
      if (note) values['notes'] = note;
      // A picture that the folder lacks gives a row without a link, not a link to nothing.
      const isThere = picture && items.some(({ id }) => id === picture);
      return row(`s${at}`, values, {
        ...(sectionId && { sectionId, color: sectionId === 'studio' ? '#e8c976' : '#8dbce9' }),
        ...(isThere && { links: [{ id: picture, kind: 'item' }] }),
      });
    },
  ),
};

/**
 * The defaults come before the table's own fields, so Shots keeps its three sections and
 * Deliveries gets an empty list.
 */
const localTables = {
  ...{ version: 1, id: 'local-plan', revision: 0, receipts: [], trash: {} },
  tables: [shots, deliveries].map((table) => ({ table: { sections: [], savedViews: [], ...table }, revision: 0 })),
};
await saveArchive(file, board({ colorLibraryId: 'plan', items, localTables }), (name) => ({
  path: join(folder!, name),
}));
