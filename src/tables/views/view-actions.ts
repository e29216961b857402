// What the assistant changes about how tables are looked at. Saved views are changed on copies of their tables, all
// saved together, and read back; other settings belong to this computer alone.

import { demand, type Fields, fields } from '../../model/reading.ts';
import type { SavedView, Table } from '../table.ts';
import { isFilled } from '../validation/refusal.ts';
import { assertViewConfig } from '../validation/view-validation.ts';
import { mergeViews, storedViews, visibleViews } from './saved-views.ts';
import { effectiveView, normalizedViewConfig, type ViewConfig } from './view-config.ts';

type Stored = Table & { readonly id: string };

/** What became of one saved view. */
export type ViewReceipt = {
  readonly tableId: string;
  readonly id: string;
  readonly deleted: boolean;
  /** As storage has it. */
  readonly view?: SavedView;
};

export type ViewMeans = {
  /** The table of that id, or the open one without an id. */
  readonly tableOf: (id: unknown) => Stored;
  /** How the user looks at a table now: what a view is made of that brings no settings. */
  readonly settingsOf: (tableId: string) => unknown;
  readonly me: string;
  readonly newId: () => string;
};

/** The tables with their saved views as the actions leave them, to be stored together. */
export function stageViews(
  actions: readonly Fields[],
  means: ViewMeans,
): { tables: Stored[]; receipts: ViewReceipt[] } {
  const tables = new Map<string, Stored>();
  const receipts: ViewReceipt[] = [];
  for (const action of actions) {
    const deleted = action['kind'] === 'table-view-delete';
    demand(deleted || action['kind'] === 'table-view-save', 'Batch only saved-view definition changes together.');
    const current = means.tableOf(action['tableId']);
    const table = tables.get(current.id) ?? current;
    const visible = visibleViews(table.savedViews, means.me);
    const view = deleted ? chosen(visible, action['id']) : editedView(table, visible, action, means);
    demand(
      !receipts.some(({ tableId, id }) => tableId === table.id && id === view.id),
      `${table.name} / ${view.id}: Supply each saved view final definition only once in an atomic batch.`,
    );
    const place = visible.findIndex(({ id }) => id === view.id);
    const submitted = visible.toSpliced(place < 0 ? visible.length : place, 1, ...(deleted ? [] : [view]));
    tables.set(table.id, { ...table, savedViews: mergeViews(table.savedViews, submitted, means.me) });
    receipts.push({ tableId: table.id, id: view.id, deleted });
  }
  return { tables: [...tables.values()], receipts };
}

function chosen(views: readonly SavedView[], id: unknown, refusal = 'Choose a current saved-view ID.'): SavedView {
  const view = views.find((view) => view.id === id);
  if (!view) throw new Error(refusal);
  return view;
}

function editedView(table: Stored, views: readonly SavedView[], action: Fields, means: ViewMeans): SavedView {
  const { id, name } = action;
  const settings = fields(action['view']);
  demand(name === undefined || isFilled(name, 80), `${table.name} / view.name: Use 1–80 characters.`);
  for (const key of Object.keys(settings))
    demand(
      ['scope', 'locked', 'description', 'config'].includes(key),
      `${table.name} / view.${key}: Accepted settings: scope, locked, description, config.`,
    );
  const named = views.filter((view) => view.name === name);
  demand(!!id || named.length < 2, `Several saved views are named ${name}. Choose the current view ID.`);
  const old = id ? chosen(views, id) : named[0];
  const blank = { id: old?.id ?? means.newId(), scope: 'personal', locked: false, ownerId: means.me, description: '' };
  const config = assertViewConfig(settings['config'] ?? means.settingsOf(table.id), table);
  return { ...blank, ...old, ...settings, config, name: name ?? old?.name } as SavedView;
}

/** The receipts with the views that storage has now, unless it has others than were sent. */
export function verifiedViews(
  receipts: readonly ViewReceipt[],
  sent: readonly Stored[],
  stored: readonly Stored[],
): ViewReceipt[] {
  const viewIn = (tables: readonly Stored[], { tableId, id }: ViewReceipt): SavedView | undefined =>
    storedViews(tables.find((table) => table.id === tableId)?.savedViews).find((view) => view.id === id);
  return receipts.map((receipt) => {
    const [wanted, view] = [viewIn(sent, receipt), viewIn(stored, receipt)];
    demand(
      wanted ? view?.name === wanted.name && effectiveView(view.config) === effectiveView(wanted.config) : !view,
      'Saved view read-back differs. Inspect current views before retrying.',
    );
    return view ? { ...receipt, view } : receipt;
  });
}

/** How the user is to look at a table from now on. `settings` is how that is now. */
export function requestedView(
  table: Table,
  { kind, id, view }: Fields,
  settings: unknown,
  me: string,
): { config: ViewConfig; viewId: string } {
  const isSaved = kind === 'table-view-apply';
  const saved = isSaved && chosen(visibleViews(table.savedViews, me), id, 'Choose a visible saved-view ID.');
  const [now, wanted] = [fields(settings), fields(fields(view)['config'])];
  const workflow = { ...fields(now['workflow']), ...fields(wanted['workflow']) };
  const config = saved ? saved.config : { ...now, ...wanted, workflow };
  return { config: normalizedViewConfig(assertViewConfig(config, table), table), viewId: saved ? saved.id : '' };
}
