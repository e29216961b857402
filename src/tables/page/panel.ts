// The panel of the board's project tables, as far as the page needs it from the start: the tab that opens it, and the
// places of the board that records are linked to. All the rest is loaded later.

import type { Copied } from '../../canvas/copying.ts';
import { type BoardChange, boardChanged } from '../../canvas/page/board/edits.ts';
import { boardLeaves, boardLoaded, scene } from '../../canvas/page/board/scene.ts';
import { beforeDelete } from '../../canvas/page/commands/delete.ts';
import { copied } from '../../canvas/page/commands/duplicate.ts';
import { liveLoaded } from '../../canvas/page/commands/load.ts';
import { command } from '../../canvas/page/panels/buttons.ts';
import { menuEntries, menusClose } from '../../canvas/page/panels/menu-entries.ts';
import { clearCollectionChrome, showOrganize } from '../../chrome/page/board-tabs.ts';
import { liveBoard } from '../../cloud/page/live-entry.ts';
import { byId } from '../../page/elements.ts';
import { later, laterStyle } from '../../page/later.ts';
import { call, run } from '../../page/results.ts';
import { placeKey } from './board/key.ts';

const rest = later(
  async () => {
    const [parts] = await Promise.all([import('./rest.ts'), laterStyle('tables')]);
    return parts;
  },
  ({ install }) => install(),
);

/** Opens the panel with a record that a notification, a task or a message names. */
export const openTableRecord = async (tableId: string, recordId: string): Promise<void> =>
  (await rest()).openTableRecord(tableId, recordId);

/** What the assistant works with on the open board's tables; nothing where it can't have any. */
export async function assistantTables() {
  await checked;
  return isAvailable ? (await rest()).tablesForAssistant() : undefined;
}

/** Whether the open board may have tables. */
let isAvailable = false;
/** Settles when that is known. */
let checked: Promise<void> = Promise.resolve();

/** Opens the panel of a board that may only just have come. */
export async function showTables(): Promise<void> {
  await checked;
  if (isAvailable) await (await rest()).load();
}

export function installTables(): void {
  tab('organize-tab', async () => (await rest()).load());
  tab('board-tab', async () => (await rest()).close());
  beforeDelete.add(async (items, groups) => !hasTables() || (await rest()).unlink(items, groups));
  copied.hear(
    run(async (copies) => {
      for (const copy of copies) madeHere.set(copy.to, copy);
      if (hasTables()) await (await rest()).copyLinks(copies);
    }),
  );
  boardChanged.hear(run(followCopies));
  boardLeaves.hear(() => madeHere.clear());
  command('link-table-row', async () => {
    menusClose.tell();
    await (await rest()).linkSelected();
  });
  menuEntries.add({
    id: 'link-table-row',
    edits: true,
    fits: ({ items, whole }) => hasTables() && (!!whole || items.length === 1),
  });

  boardLoaded.hear(check);
  // Only now it is known to be a team's.
  liveLoaded.hear(check);
  check();
}

/** The copies that were made on the open board, by their ids. */
const madeHere = new Map<string, Copied>();

/** An undo takes copies away with their links, and a redo brings both back. */
async function followCopies({ by, items, groups, annotations }: BoardChange): Promise<void> {
  if (by !== 'undo' || !madeHere.size || !hasTables()) return;
  const copiesIn = (which: 'added' | 'removed'): Copied[] =>
    [items, groups, annotations].flatMap((each) => each[which].flatMap(({ id }) => madeHere.get(id) ?? []));
  const [gone, back] = [copiesIn('removed'), copiesIn('added')];
  if (gone.length) await (await rest()).dropLinks(gone);
  if (back.length) await (await rest()).copyLinks(back);
}

function tab(id: string, action: () => unknown): void {
  byId(id).addEventListener('click', run(action));
}

/** Boards without any aren't asked, and nothing is loaded for them. */
function hasTables(): boolean {
  const { tables = [] } = Object(scene.localTables) as { tables?: unknown[] };
  return isAvailable && (!!liveBoard() || tables.length > 0);
}

let key = '';

function check(): void {
  if (placeKey() === key) return;
  key = placeKey();
  checked = look(key);
}

async function look(mine: string): Promise<void> {
  isAvailable = false;
  clearCollectionChrome();
  const boardId = liveBoard();
  const isAllowed = !boardId || (await call(board.projectTable('enabled', { boardId })).catch(() => false)) === true;
  if (mine !== key) return;
  isAvailable = isAllowed;
  showOrganize({ available: isAvailable, open: false });
  if (!hasTables()) return;
  // The board is shown first.
  const prepare = run(async () => mine === key && (await rest()).prepare());
  requestIdleCallback(() => void prepare(), { timeout: 1000 });
}
