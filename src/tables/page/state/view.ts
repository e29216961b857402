// How this user looks at the open table: layout, filters, sorting, column widths. Kept on this computer for each table;
// a saved view carries a copy. See ../../views/view-config.ts.

import { announcement } from '../../../page/announcement.ts';
import { keep, kept, keptFields } from '../../../page/storage.ts';
import { type Renames, renamedFilters } from '../../changes/meaning.ts';
import type { Table } from '../../table.ts';
import { repairViewFields, type ViewConfig, type ViewOptions } from '../../views/view-config.ts';

export type View = ViewOptions & Required<Omit<ViewConfig, 'workflow'>> & { readonly view: Layout };
export type Layout = NonNullable<ViewOptions['view']>;

const usual: View = { view: 'table', filters: [], logic: 'all', widths: {}, hidden: [], frozen: 1, query: '' };

/** In pixels. */
export const usualSidebar = 180;

/** Never changed in place. */
export let view: View = usual;
/** The saved view that was applied last, or ''. */
export let activeViewId = '';

/** Records that were just added. They stay in view, whatever the settings say, until those change. */
export let newRows: ReadonlySet<string> = new Set();

export const viewChanged = announcement();

/** "<board key>:<table id>" */
let key = '';
/** As it was read or written last. */
let text: string | null = null;

/** Changes some of the settings, and keeps them. */
export function updateView(patch: Partial<View>): void {
  newRows = new Set();
  set(patch);
}

/** Another width of a field changes nothing of what is shown. */
export const setWidth = (columnId: string, width: number): void =>
  set({ widths: { ...view.widths, [columnId]: Math.round(width) } });

function set(patch: Partial<View>): void {
  view = { ...view, ...patch };
  keep(`table-view:${key}`, (text = JSON.stringify(captureView())));
  viewChanged.tell();
}

/** The settings as a saved view holds them. */
export function captureView(): ViewConfig {
  const { widths, hidden, frozen, query, selectedRows: _, ...workflow } = view;
  return { widths, hidden, frozen, query, workflow };
}

/** Shows the table as a saved view has it. */
export function applyView(config: ViewConfig, id = ''): void {
  setActive(id);
  view = read(config);
  updateView({});
}

function setActive(id: string): void {
  activeViewId = id;
  keep(`table-active-view:${key}`, id);
}

/** No longer as a saved view has it. Sizes and the layout stay as they are. */
export function showAllRecords(): void {
  setActive('');
  updateView({
    ...{ query: '', hidden: [], frozen: 1, filters: [], logic: 'all', sortColumn: '', sortDirection: 1 },
    ...{ groupBy: '', sections: false, collapsed: [], assignees: [] },
  });
}

const read = ({ widths = {}, hidden = [], frozen = 1, query = '', workflow = {} }: ViewConfig): View => ({
  ...usual,
  ...workflow,
  ...{ widths, hidden, frozen, query },
});

/** A table goes by another key now, and looks as it did. */
export function moveSettings(from: string, to: string): void {
  for (const name of ['table-view:', 'table-active-view:']) {
    const old = kept(name + from);
    if (old !== null && kept(name + to) === null) keep(name + to, old);
  }
}

/** Another table is open, or its kept settings have changed. A board's earlier single table takes its settings along. */
export function viewForTable(placeKey: string, tableId: string, isLegacy = false): void {
  const before = key;
  key = `${placeKey}:${tableId || 'none'}`;
  if (isLegacy) moveSettings(placeKey, key);
  const now = kept(`table-view:${key}`);
  const active = kept(`table-active-view:${key}`) ?? '';
  // Else the selection would go with every undo.
  if (key === before && now === text && active === activeViewId) return;
  text = now;
  activeViewId = active;
  view = read(keptFields(`table-view:${key}`) as ViewConfig);
  newRows = new Set();
  viewChanged.tell();
}

/** Call it before the records are added. */
export function keepInView(...rowIds: readonly string[]): void {
  newRows = new Set([...newRows, ...rowIds]);
}

/** Keeps in view what the second of two states of a table has at its end. */
export const keepAdded = (before: Table, after: Table): void =>
  keepInView(...after.rows.slice(before.rows.length).map(({ id }) => id));

/** Options have other names now. */
export function followOptions(renames: Renames): void {
  if (!renames.size || !view.filters?.length) return;
  set({ filters: renamedFilters(view.filters, renames) });
}

/** Drops what names fields that are gone. */
export function fitView(table: Table): void {
  const fields = new Set(table.columns.map(({ id }) => id));
  const fitted = { ...view, ...repairViewFields(table, { ...view }) };
  // The primary field is always shown.
  fitted.hidden = view.hidden.filter((id) => fields.has(id) && id !== table.columns[0]?.id);
  if (JSON.stringify(fitted) === JSON.stringify(view)) return;
  view = fitted;
  viewChanged.tell();
}
