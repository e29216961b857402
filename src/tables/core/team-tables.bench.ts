// What an edit of a large table on a team board costs: until it is safe on this computer, and until the service has it.

import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { asPage } from '../../../tests/as-page.ts';
import { exampleTable } from '../../../tests/example-table.ts';
import { median, middle, report } from '../../../tests/measure.ts';
import { startTestService } from '../../../tests/service.ts';
import { ask } from '../../cloud/core/ask.ts';
import { boardRoutes } from '../../cloud/routes.ts';
import type { StoredTable } from '../changes/requests.ts';
import { teamTables } from '../page/state/team-store.ts';
import { TableWorkspace } from '../page/state/workspace.ts';
import { draftFiles } from './draft-files.ts';
import { tableActions } from './table-requests.ts';

/**
 * Holds the drafts of this run alone, and is removed at the end.
 */
const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
const service = await startTestService();
const mara = service.member('Mara');
const { board } = await ask(mara, boardRoutes.createBoard, { body: { name: 'River', visibility: 'private' } });

const table = exampleTable(1000, 18) as StoredTable;
// People and links would have to exist.
table.columns = table.columns.filter(({ type }) => !['person', 'record', 'lookup', 'count', 'rollup'].includes(type));
/**
 * Values of the fields just taken out have to leave the rows too, or the rows would hold values
 * for fields that the table doesn't have.
 */
const ids = new Set(table.columns.map(({ id }) => id));
for (const row of table.rows) row.values = Object.fromEntries(Object.entries(row.values).filter(([id]) => ids.has(id)));

const projectTableRequest = asPage(
  tableActions({
    api: mara,
    teamBoard: () => ({ id: board.id, name: 'River', access: 'owner' }),
    drafts: draftFiles(folder),
    dialogs: { open: async () => null, save: async () => null },
  }),
);
/**
 * An answer is always wrapped as ok. A failed request rejects instead, and isn't turned into a
 * result with an error.
 */
const workspace = new TableWorkspace({
  boardId: board.id,
  ...teamTables(board.id, async (action, data) => ({ ok: true, value: await projectTableRequest(action, data) })),
  settings: { getItem: () => null, setItem: () => {}, removeItem: () => {} },
});
// The outer await ends when the change is kept here, the inner one when the service has answered.
// The edits below therefore start from a table that is already stored.
await (await workspace.commit(new Map([['shots', table]]))).completion;

/**
 * Drafts lie in a folder for each account, with one file for each board.
 */
const size = () => statSync(join(folder, mara.id, `${board.id}.json`)).size;
const edits: { kept: number; stored: number; written: number }[] = [];
for (let edit = 0; edit < 31; edit++) {
  const { table } = await workspace.current();
  // Each round changes another row, so every edit is a real change.
  table!.rows[edit]!.values['name'] = `Edit ${edit}`;
  const before = size();
  const start = performance.now();
  // completion is taken out but not awaited yet, so `kept` ends here, while `stored` below runs
  // from the same start and includes it.
  const { completion } = await workspace.replace(table!);
  const kept = performance.now() - start;
  // The growth of the file. It is negative if the file was written anew and got shorter, and then
  // doesn't raise the maximum reported below.
  const written = size() - before;
  // Waiting here keeps the edits from queueing, which would add the time of one to the next.
  if (!(await completion)) throw new Error(workspace.status.error);
  edits.push({ kept, stored: performance.now() - start, written });
}
const { table: last } = await workspace.current();
const bytes = JSON.stringify(last).length;
/**
 * A yardstick from the same computer: the time for the service is reported as a multiple of it,
 * not in milliseconds.
 */
const plain = median(() => JSON.parse(JSON.stringify(last)));
console.log(`\nA cell edit on a team board, in a table of ${Math.round(bytes / 1000)} kB`);
report('until it is in the journal', middle(edits.map(({ kept }) => kept)), 50, ' ms');
report(
  'written there, at most, by the size of the table',
  Math.max(...edits.map(({ written }) => written)) / bytes,
  1.1,
);
const stored = middle(edits.map((edit) => edit.stored));
report('until the service has it, by the time to write and read the table as JSON', stored / plain, 30);
await service.stop();
rmSync(folder, { recursive: true });
// Ends the process even if something still keeps it running.
process.exit();
