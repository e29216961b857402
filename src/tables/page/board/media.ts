// The board follows its tables: records show on what they are linked to, and on team boards the media of records come, go
// and make room for newer versions.

import { canEdit } from '../../../canvas/page/board/access.ts';
import { edit } from '../../../canvas/page/board/edits.ts';
import { boardLeaves, scene, thisBoard } from '../../../canvas/page/board/scene.ts';
import { hiding, shownChanged } from '../../../canvas/page/board/shown.ts';
import { showRowTags } from '../../../canvas/page/panels/row-tags.ts';
import { liveBoard } from '../../../cloud/page/live-entry.ts';
import { run } from '../../../page/results.ts';
import { holds } from '../../field-types.ts';
import {
  heldItems,
  olderVersions,
  type RemovedMedia,
  reconcileTableAssets,
  releasedMedia,
} from '../../records/board-media.ts';
import type { Table } from '../../table.ts';
import { display } from '../cells/display.ts';
import { allTables } from '../state/all-tables.ts';
import { place, state, tableStored, tablesChanged } from '../state/tables.ts';
import type { TableChange } from '../state/workspace.ts';
import { linkedObjects, objectName, withCaches } from './objects.ts';

/** By board: what has left it with its record, and comes back with it. */
const removed = new Map<string, RemovedMedia>();
/** By table: items that its records hold as older versions only. */
const archived = new Map<string, ReadonlySet<string>>();

export function installBoardMedia(): void {
  hiding.add(({ id }) => {
    for (const items of archived.values()) if (items.has(id)) return true;
    return false;
  });
  boardLeaves.hear(() => {
    archived.clear();
    shown = '';
  });
  tableStored.hear(run(follow));
  let tagged: Table['rows'] | undefined;
  let timer = 0;
  tablesChanged.hear(() => {
    if (state?.table?.rows === tagged) return;
    tagged = state?.table?.rows;
    // The board is behind the panel, or at least not where the user looks.
    clearTimeout(timer);
    timer = window.setTimeout(tagBoard, patience);
  });
}

const patience = 200;
let shown = '';

function tagBoard(): void {
  const { table } = state ?? {};
  const tags = table ? withCaches(() => tagsOf(table)) : [];
  const text = JSON.stringify(tags);
  if (text !== shown) showRowTags(tags);
  shown = text;
}

function tagsOf(table: Table) {
  const columns = table.columns.filter(({ type }) => holds(type) === 'asset');
  return table.rows.flatMap((row) => {
    const links = linkedObjects({ columns }, row).filter(objectName);
    return links.length
      ? [{ links, label: display(row, table.columns[0]!), ...(row.color && { color: row.color }) }]
      : [];
  });
}

async function follow({ before, after }: TableChange): Promise<void> {
  const board = liveBoard();
  if (!board) return;
  archived.set(after.id, olderVersions(after));
  if (canEdit()) await reconcile(board, { before, after });
  shownChanged.tell();
  // What fails is read again with the next table.
  if (!before) await hideOlderVersions().catch(console.error);
}

async function reconcile(board: string, { before, after }: TableChange): Promise<void> {
  const isHere = thisBoard();
  const held = await heldElsewhere(releasedMedia(before, after), after.id);
  if (!isHere()) return;
  const kept = removed.get(board) ?? new Map();
  removed.set(board, kept);
  edit(() => reconcileTableAssets(scene, before, after, kept, (id) => held.has(id)));
}

/** Those of all tables, though only one of them is open. */
async function hideOlderVersions(): Promise<void> {
  const isHere = thisBoard();
  for (const { id, recordCount } of state?.catalog.tables ?? []) {
    if (archived.has(id) || !recordCount) continue;
    const { table } = await place!.askTeam!('tables-get', { tableId: id, relations: false });
    if (!isHere()) return;
    archived.set(id, olderVersions(table));
    if (archived.get(id)!.size) shownChanged.tell();
  }
}

/** Those of the items that another table of the board still holds. */
async function heldElsewhere(items: readonly string[], tableId: string): Promise<ReadonlySet<string>> {
  const others = items.length ? (await allTables()).tables.filter(({ id }) => id !== tableId) : [];
  const held = new Set(others.flatMap((table) => [...heldItems(table)]));
  return new Set(items.filter((id) => held.has(id)));
}
