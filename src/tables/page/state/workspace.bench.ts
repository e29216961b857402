// What an edit of a large table costs until it is safe, in the browser and on its disk.

import { pathToFileURL } from 'node:url';
import { middle, report } from '../../../../tests/measure.ts';
import { openPage } from '../../../../tests/page.ts';

/**
 * These names exist only inside the page. The keys handed to openPage below are the same four, so
 * a new module has to be added in both places.
 */
declare const storage: typeof import('./draft-storage.ts');
declare const service: typeof import('../../../../tests/played-service.ts');
declare const workspaces: typeof import('./workspace.ts');
declare const examples: typeof import('../../../../tests/example-table.ts');

// This program runs from a bundle elsewhere.
const here = pathToFileURL('src/tables/page/state/workspace.bench.ts').href;
const page = await openPage(here, {
  storage: './draft-storage.ts',
  service: '../../../../tests/played-service.ts',
  workspaces: './workspace.ts',
  examples: '../../../../tests/example-table.ts',
});

const measured = await page.evaluate(async () => {
  const table = examples.exampleTable(1000, 18) as import('../../changes/requests.ts').StoredTable;
  // People and links would have to exist.
  table.columns = table.columns.filter(({ type }) => !['person', 'record', 'lookup', 'count', 'rollup'].includes(type));
  // The values of the dropped columns go too, so that rows hold nothing that no column describes.
  const ids = new Set(table.columns.map(({ id }) => id));
  for (const row of table.rows)
    row.values = Object.fromEntries(Object.entries(row.values).filter(([id]) => ids.has(id)));
  const drafts = storage.draftStorage('ana', 'bench');
  let written = 0;
  // Stands between the workspace and the real drafts and counts characters on the way. A null has
  // no text and counts as 0.
  const counted = {
    read: drafts.read,
    write(changes: ReadonlyMap<string, string | null>) {
      for (const text of changes.values()) written += text?.length ?? 0;
      return drafts.write(changes);
    },
  };
  const workspace = new workspaces.TableWorkspace({
    boardId: 'bench',
    ask: new service.PlayedService(table).asks('ana'),
    drafts: () => counted,
    settings: localStorage,
  });
  const edits: { time: number; written: number }[] = [];
  // Each round edits another row of a freshly read table, so no edit repeats a value that is
  // already there.
  for (let edit = 0; edit < 41; edit++) {
    const { table } = await workspace.current();
    table!.rows[edit]!.values['name'] = `Edit ${edit}`;
    written = 0;
    const start = performance.now();
    const { completion } = await workspace.replace(table!);
    // Taken when replace resolves, before completion. The number is copied here, so later writes
    // do not count for this edit. Waiting for completion afterwards keeps one edit from queuing
    // behind another.
    edits.push({ time: performance.now() - start, written });
    await completion;
  }
  const size = JSON.stringify(table).length;
  return { size, edits };
});

const { size, edits } = measured;
console.log(`\nA cell edit in a table of ${Math.round(size / 1000)} kB`);
report('until it is in the journal', middle(edits.map(({ time }) => time)), 50, ' ms');
// The worst edit counts here, not the middle one. A result of 1 means that as many characters were
// written as the whole table has as JSON.
report(
  'written there, at most, by the size of the table',
  Math.max(...edits.map(({ written }) => written)) / size,
  1.1,
);
process.exit();
