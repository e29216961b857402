// The board's tables: to be opened, renamed, put in another order and deleted.

import { isolated } from '../../../model/isolated.ts';
import { button, signButton } from '../../../page/dialog.ts';
import { hearDrag, make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { labelled } from '../../../page/inputs.ts';
import { run } from '../../../page/results.ts';
import type { CatalogEntry } from '../../changes/catalog.ts';
import { copyTable } from '../../table.ts';
import { getWorkspace, isLocked, refresh, selectTable, state, workspace } from '../state/tables.ts';
import type { Block } from './block.ts';
import { createTableDialog } from './create-table.ts';
import { openForm } from './form.ts';

/**
 * A type of its own tells a dragged row from files or text. While something is dragged over a row,
 * the browser shows only the types, not the data, so the type is all there is to go by until the
 * drop.
 */
const dragged = 'application/x-quillfen-table';

export function tableList(): Block {
  const list = make('div', { role: 'list' });
  const add = signButton('plus', 'New table', createTableDialog, { className: 'small' });
  const more = button([icon('plus'), make('span', {}, 'New table')], createTableDialog, {
    className: 'side-row quiet',
  });
  // What the rows were last built from, as JSON.
  let drawn = '';
  return {
    element: make('section', { ariaLabel: 'Organize' }, make('h4', {}, 'Organize', add), list, more),
    draw() {
      const { catalog, tableId } = state!;
      add.disabled = more.disabled = isLocked();
      const entries = catalog.tables.map(({ id, name }) => [id, name]);
      // Holds all that a row is built from: ids, names and their order, the open table, and the
      // lock, which decides whether rows can be dragged. While it stays the same the rows are
      // kept, and with them the focus and a drag that has begun. Whatever else a row comes to show
      // must be added here, or it would go stale.
      const next = JSON.stringify([entries, tableId, isLocked()]);
      if (next === drawn) return;
      drawn = next;
      list.replaceChildren(...catalog.tables.map((entry) => rowOf(entry, entry.id === tableId)));
    },
  };
}

function rowOf({ id, name }: CatalogEntry, isOpen: boolean): HTMLElement {
  const open = button([icon('table'), make('span', { dir: 'auto' }, name)], () => selectTable(id), {
    ...{ className: 'side-name', ariaLabel: `Open table ${isolated(name)}` },
  });
  if (isOpen) open.ariaCurrent = 'page';
  const options = signButton('more', `Table options: ${isolated(name)}`, () => tableOptions(id), {
    className: 'small',
  });
  const row = make('div', { className: 'side-row', role: 'listitem', draggable: !isLocked() }, open, options);
  row.addEventListener('dragstart', ({ dataTransfer }) => {
    dataTransfer!.setData(dragged, id);
    dataTransfer!.effectAllowed = 'move';
  });
  // The mark stands for "before this row", which is where the drop handler puts the table.
  const mark = (isOver: boolean): void => void row.classList.toggle('drop-before', isOver);
  hearDrag(row, (event) => {
    if (!event.dataTransfer?.types.includes(dragged)) return;
    // Without this the browser would not allow a drop here.
    event.preventDefault();
    mark(true);
  });
  row.addEventListener('dragleave', ({ relatedTarget }) => {
    // The event also comes when the pointer goes on to a button within the row; the mark stays
    // then.
    if (!row.contains(relatedTarget as Node)) mark(false);
  });
  row.addEventListener(
    'drop',
    run(async (event: DragEvent) => {
      // No dragleave follows a drop, so the mark is taken away here, before any of the returns
      // below.
      mark(false);
      const moved = event.dataTransfer?.getData(dragged);
      if (!moved) return;
      event.preventDefault();
      const order = tableOrder();
      // Nothing to do for a row dropped on itself, nor for an id this board doesn't have, as from
      // another window.
      if (moved === id || !order.includes(moved)) return;
      const others = order.filter((other) => other !== moved);
      // The place is looked up after the moved table has been taken out. With A, B, C, dropping C
      // on A gives C, A, B; dropping A on C leaves B, C, finds C at 1 and gives B, A, C.
      await reorder(others.toSpliced(others.indexOf(id), 0, moved));
    }),
  );
  return row;
}

const tableOrder = (): string[] => state!.catalog.tables.map(({ id }) => id);

async function reorder(order: readonly string[]): Promise<void> {
  await getWorkspace().reorder(order);
  await refresh();
}

async function tableOptions(id: string): Promise<void> {
  const { name } = state!.catalog.tables.find((entry) => entry.id === id)!;
  // Order, place and lock are those of the moment the dialog opens; the buttons below work from
  // them.
  const order = tableOrder();
  const at = order.indexOf(id);
  const field = make('input', { value: name, maxLength: 100, autocomplete: 'off' });
  const locked = isLocked();
  const move = (label: string, to: number): HTMLElement =>
    button(
      label,
      () => {
        dialog.close();
        // The place counts in the list without this table. With A, B, C and B at 1, "Move down"
        // has 2: A, C becomes A, C, B. "Move up" has 0 and gives B, A, C. The first can't go to -1
        // nor the last to the length, so those buttons are disabled.
        return reorder(order.toSpliced(at, 1).toSpliced(to, 0, id));
      },
      { disabled: locked || to < 0 || to >= order.length },
    );
  const remove = button(
    'Delete table…',
    async () => {
      dialog.close();
      const isGone = await getWorkspace().remove(id);
      await refresh();
      // Read after the refresh, so state tells what is left: if no table is open then, a new one
      // is offered.
      if (isGone && !state?.table) createTableDialog();
    },
    { disabled: locked, className: 'danger' },
  );
  const dialog = openForm(
    {
      ...{ title: `Table: ${isolated(name)}`, confirm: 'Rename', look: { disabled: locked }, cancel: 'Close' },
      ...{ name: field, save: () => renameTable(id, field.value.trim()) },
    },
    labelled('Table name', field),
    make('div', { className: 'button-row' }, move('Move up', at - 1), move('Move down', at + 1), remove),
  );
}

/**
 * Loads the table by its id, as it need not be the open one, and replaces it whole by a copy with
 * the new name. The result tells whether that was stored.
 */
async function renameTable(id: string, name: string): Promise<boolean> {
  // Kept for the whole way, so that loading, replacing and the comparison at the end concern the
  // same workspace, whatever is awaited between.
  const from = getWorkspace();
  const { table } = await from.load(id);
  if (!table) throw new Error('This table is no longer available.');
  const { completion } = await from.replace({ ...copyTable(table), name });
  const isStored = await completion;
  // Another board may have come meanwhile.
  if (isStored && from === workspace) await selectTable(id);
  return isStored;
}
