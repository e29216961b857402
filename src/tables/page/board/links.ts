// Objects of the board that records are linked to: what happens to the links when an object is deleted or copied, and how
// one gets linked from the board.

import pLimit from 'p-limit';
import type { Copied } from '../../../canvas/copying.ts';
import { type BoardChange, boardChanged } from '../../../canvas/page/board/edits.ts';
import { boardLeaves, scene } from '../../../canvas/page/board/scene.ts';
import { selectedItems, selectionGroups } from '../../../canvas/page/board/selection.ts';
import { isPaused, resumed } from '../../../cloud/page/paused.ts';
import { live as hosted } from '../../../hosting/page/hosted-board.ts';
import { button, cancelButton, closedWith, openDialog } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { ticked } from '../../../page/inputs.ts';
import { run } from '../../../page/results.ts';
import { keep, kept } from '../../../page/storage.ts';
import type { StoredTable } from '../../changes/requests.ts';
import { mergeTableDraft } from '../../changes/table-merge.ts';
import { holds } from '../../field-types.ts';
import { heldItems, removeAssetReferences } from '../../records/board-media.ts';
import { type BoardLink, isSameLink, type Row, type Table } from '../../table.ts';
import { display } from '../cells/display.ts';
import { openForm } from '../chrome/form.ts';
import { searchList } from '../record/search-list.ts';
import { allTables, collectionChange } from '../state/all-tables.ts';
import { isLocked, mutate, prepare, refresh, state, table } from '../state/tables.ts';

const silence = 'skip-linked-delete-warning';

/** The tables can't be changed now. The board can, and what records say of objects that are gone does no harm. */
const isOutOfReach = (): boolean => !!hosted || isPaused;

/** What was deleted while the tables were out of reach: items and groups. */
const left = new Set<string>();

/** Answers whether the objects may go. Their links are gone by then, or go as soon as the tables can be reached. */
export async function unlink(items: ReadonlySet<string>, groups: ReadonlySet<string>): Promise<boolean> {
  try {
    if (!isOutOfReach()) {
      const looked = kept(silence) === 'yes' ? undefined : allTables();
      const all = await looked?.catch((cause: Error) => {
        throw new Error(`Could not check linked assets: ${cause.message}`, { cause });
      });
      const isLinked = all?.tables.some((table) => [...heldItems(table)].some((id) => items.has(id)));
      if (isLinked && !(await askToDelete())) return false;
      await clearLinks(items, groups, all);
      return true;
    }
  } catch (error) {
    // That nobody answers may only be known by now.
    if (!isOutOfReach()) throw error;
  }
  if (!hosted) for (const id of [...items, ...groups]) left.add(id);
  return true;
}

/** Objects that were deleted together, and the tables before and after they lost their links to these. */
type Cleared = { readonly ids: ReadonlySet<string>; readonly tables: (readonly [StoredTable, StoredTable])[] };

let cleared: readonly Cleared[] = [];
/** Those that an undo has brought back. */
let restored: readonly Cleared[] = [];
const mostCleared = 30;

async function clearLinks(
  items: ReadonlySet<string>,
  groups: ReadonlySet<string>,
  all?: Awaited<ReturnType<typeof allTables>>,
): Promise<void> {
  const tables: Cleared['tables'] = [];
  try {
    await collectionChange((copy) => {
      const without = removeAssetReferences(copy, items, groups) as StoredTable;
      if (without !== copy) tables.push([copy, without]);
      return without;
    }, all);
  } catch (cause) {
    throw new Error(`Could not clear table links: ${(cause as Error).message}`, { cause });
  }
  if (tables.length) cleared = [...cleared, { ids: new Set([...items, ...groups]), tables }].slice(-mostCleared);
}

/** An undo brings deleted objects back with their links, and a redo takes both away. */
async function followDeletions({ items, groups }: BoardChange): Promise<void> {
  if (isOutOfReach()) return;
  const [back, gone] = (['added', 'removed'] as const).map(
    (which) => new Set([...items[which], ...groups[which]].map(({ id }) => id)),
  ) as [Set<string>, Set<string>];
  const among = (all: readonly Cleared[], changed: ReadonlySet<string>): Cleared[] =>
    all.filter(({ ids }) => [...ids].some((id) => changed.has(id)));
  const [again, linked] = [among(restored, gone), among(cleared, back)];
  restored = [...restored.filter((each) => !again.includes(each)), ...linked];
  cleared = cleared.filter((each) => !linked.includes(each));
  for (const { ids } of again) await clearLinks(ids, ids);
  for (const { tables } of linked)
    await collectionChange((copy) => {
      const [before, after] = tables.find(([{ id }]) => id === copy.id) ?? [];
      const merged = before && after && mergeTableDraft(after, before, copy).table;
      return merged ? { ...copy, rows: merged.rows } : copy;
    });
}

export function installLateUnlinking(): void {
  boardLeaves.hear(() => {
    left.clear();
    cleared = restored = [];
  });
  boardChanged.hear(run(async (change) => change.by === 'undo' && inTurn(() => followDeletions(change))));
  resumed.hear(async () => {
    // An undo may have brought some of them back.
    for (const { id } of [...scene.items, ...scene.groups]) left.delete(id);
    const gone = new Set(left);
    if (!gone.size) return;
    // If it fails, there is another time.
    await clearLinks(gone, gone).then(
      () => {
        for (const id of gone) left.delete(id);
      },
      () => {},
    );
  });
}

function askToDelete(): Promise<boolean> {
  const text =
    'Deleting it removes the board asset. Its table references will be cleared. The rows and other fields stay in the table.';
  const quiet = make('input', { type: 'checkbox' });
  const cancel = cancelButton();
  const go = (): void => {
    if (quiet.checked) keep(silence, 'yes');
    dialog.close('delete');
  };
  const dialog = openDialog(
    'This asset is linked to your table',
    make('p', {}, text),
    ticked("Don't show this again", quiet),
    make('footer', {}, cancel, button('Delete', go, { className: 'danger' })),
  );
  // Enter, pressed at once, declines.
  cancel.focus();
  return closedWith(dialog, 'delete');
}

/** An undo may come before the links of what it takes back have been written. */
const inTurn = pLimit(1);

/** Copies of objects belong to the same records. */
export const copyLinks = (copies: readonly Copied[]): Promise<void> => inTurn(() => addLinks(copies));

/** Copies that an undo has taken back belong to none. */
export const dropLinks = (copies: readonly Copied[]): Promise<void> =>
  inTurn(async () => {
    const gone = (wanted: Copied['kind']) => copies.flatMap(({ to, kind }) => (kind === wanted ? to : []));
    if (!isOutOfReach())
      await collectionChange((copy) => removeAssetReferences(copy, gone('item'), gone('group'), gone('annotation')));
  });

async function addLinks(copies: readonly Copied[]): Promise<void> {
  if (isOutOfReach()) return;
  try {
    await collectionChange((copy) => {
      const assets = copy.columns.filter(({ type }) => holds(type) === 'asset');
      for (const row of copy.rows) {
        const added = copies.filter(({ from, kind }) => names(row, assets, { id: from, kind }));
        if (added.length)
          row.links = added.reduce((links, { to, kind }) => withLink(links, { id: to, kind }), row.links);
      }
      return copy;
    });
  } catch (cause) {
    if (isOutOfReach()) return;
    throw new Error(`Copies created; table links could not be saved: ${(cause as Error).message}`, { cause });
  }
}

function names(row: Row, assets: Table['columns'], { id, kind }: BoardLink): boolean {
  if (row.links?.some((link) => link.id === id && link.kind === kind)) return true;
  return (
    kind === 'item' &&
    (!!row.versions?.some(({ itemId }) => itemId === id) || assets.some((column) => row.values[column.id] === id))
  );
}

const withLink = (links: Row['links'] = [], link: BoardLink): Row['links'] =>
  links.some((other) => isSameLink(other, link)) ? links : [...links, link];

/** "Link to table row…" for the selected item or group: a list of records to tick. */
export async function linkSelected(): Promise<void> {
  const [group] = selectionGroups();
  const [item] = selectedItems();
  const object: BoardLink | undefined = group ? { id: group.id, kind: 'group' } : item && { id: item.id, kind: 'item' };
  if (!object) return;
  // With the records that others have made meanwhile.
  await (state ? refresh() : prepare());
  if (!state?.table) throw new Error('Create a table on this board first.');
  if (isLocked()) return;
  const { tableId } = state;
  const primary = table().columns[0]!;
  const entries = table().rows.map((row) => {
    const checked = !!row.links?.some((link) => isSameLink(link, object));
    const name = display(row, primary) || 'Untitled';
    const box = make('input', { type: 'checkbox', checked });
    return { id: row.id, name, box, element: ticked(name, box) };
  });
  const save = (): void => {
    if (state?.tableId !== tableId) return;
    const chosen = new Set(entries.flatMap(({ id, box }) => (box.checked ? [id] : [])));
    const change = (copy: Table): void => {
      for (const row of copy.rows) {
        const others = row.links?.filter((link) => !isSameLink(link, object)) ?? [];
        if (chosen.has(row.id)) row.links = [...others, object];
        else if (row.links) row.links = others;
      }
    };
    void run(mutate)(change);
  };
  openForm({ title: 'Link object to rows', confirm: 'Apply links', save }, ...searchList('Find rows', entries));
}
