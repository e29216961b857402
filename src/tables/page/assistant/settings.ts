// Saved views and the steps that can be undone, as the assistant asks for them.

import { demand, fields, isText } from '../../../model/reading.ts';
import { kept, keptFields } from '../../../page/storage.ts';
import type { TableKind } from '../../assistant-actions.ts';
import type { StoredTable } from '../../changes/requests.ts';
import type { TableAction } from '../../changes/table-proposal.ts';
import { templateSchema } from '../../changes/templates.ts';
import { copyTable } from '../../table.ts';
import { requestedView, stageViews, verifiedViews } from '../../views/view-actions.ts';
import { getWorkspace, place, selectTable, state } from '../state/tables.ts';
import { captureView } from '../state/view.ts';
import { deleteTemplate, readTemplates, saveTemplate } from '../templates/library.ts';

/**
 * The open table answers with its view as it stands now. Another table answers with what is kept
 * under the key of this place and that table, and a table with nothing kept counts as a plain
 * table view.
 */
const settingsOf = (tableId: string): unknown => {
  if (tableId === state?.tableId) return captureView();
  const key = `table-view:${place!.key}:${tableId}`;
  return kept(key) === null ? { workflow: { view: 'table' } } : keptFields(key);
};

/** Saved views that are stored and deleted together. */
export async function applyViewBatch(actions: readonly TableAction[]) {
  // Held in a variable, so that loading, committing and reading back after the awaits all go to
  // the same workspace.
  const from = getWorkspace();
  const { access, me } = from.catalog;
  demand(access === 'owner' || access === 'editor', 'Saved-view definitions require Editor or owner access.');
  // One entry for each table, not for each action: two saves and a delete on the same table load
  // it three times but leave one entry, which all three actions are staged on.
  const tables = new Map<string, StoredTable>();
  for (const { tableId } of actions) {
    const { table } = await from.load(idOf(tableId), true);
    demand(!!table, 'Choose a current table.');
    tables.set(table!.id, copyTable(table!) as StoredTable);
  }
  // Resolves the id as the loop above does, so an action without a tableId finds the table that is
  // open. The loop has put every table of the batch into the map, which the assertion relies on.
  const tableOf = (id: unknown) => tables.get(idOf(id))!;
  // Every action is staged before the single commit. If one of them throws here, commit is never
  // called and none of the batch is stored.
  const staged = stageViews(actions, { tableOf, settingsOf, me, newId: () => crypto.randomUUID() });
  const { completion } = await from.commit(new Map(staged.tables.map((table) => [table.id, table])));
  // The commit answers first and its completion settles later. The reason is read only after that
  // wait, so it can tell of this commit.
  demand(await completion, from.reason || 'Saved views were not saved.');
  // The tables are loaded again, so that the answer rests on what is stored and not on what was
  // staged.
  const stored = await Promise.all(staged.tables.map(async ({ id }) => (await from.load(id, true)).table!));
  const views = verifiedViews(staged.receipts, staged.tables as StoredTable[], stored);
  // With exactly one view its fields also lie at the top level of the answer. With two, the spread
  // gets false and adds nothing, so they are found in views alone.
  return { verified: true, atomic: true, views, ...(views.length === 1 && views[0]) };
}

/**
 * Undefined, an empty text or anything that is no text means the open table. With no table open
 * the id is empty, and the callers then depend on their check of the loaded table.
 */
const idOf = (tableId: unknown): string => (isText(tableId) && tableId ? tableId : (state?.tableId ?? ''));

type SettingsKind = TableKind<'views' | 'view' | 'templates' | 'history'>;

export const applyTableSettings = (action: TableAction & { readonly kind: SettingsKind }): Promise<unknown> =>
  settings[action.kind](action);

/**
 * The record type demands a handler for each kind, so a new kind without one does not compile.
 */
const settings: Readonly<Record<SettingsKind, (action: TableAction) => Promise<unknown>>> = {
  async 'table-undo'() {
    const from = getWorkspace();
    demand(await from.undo(), from.reason || 'No undo is available.');
    return { verified: true, undo: true };
  },
  async 'table-redo'() {
    const from = getWorkspace();
    demand(await from.redo(), from.reason || 'No redo is available.');
    return { verified: true, redo: true };
  },
  'table-view-save': (action) => applyViewBatch([action]),
  'table-view-delete': (action) => applyViewBatch([action]),
  'table-view-apply': lookOtherwise,
  'table-view-settings': lookOtherwise,
  async 'table-template-save'({ name, tableId }) {
    const template = await saveTemplate(getWorkspace(), await tableForTemplate(tableId), name);
    return { verified: true, template, recordsCopied: 0, scope: 'Local account library; no cell values copied.' };
  },
  async 'table-template-delete'({ id, tableId }) {
    // Called for its checks alone: without a current table or the right to edit, it throws before
    // anything is deleted.
    await tableForTemplate(tableId);
    return { verified: true, ...(await deleteTemplate(getWorkspace(), id)) };
  },
  'table-template-apply': applyTemplate,
};

async function tableForTemplate(tableId: unknown): Promise<StoredTable> {
  const from = getWorkspace();
  const { table } = await from.load(idOf(tableId), true);
  demand(!!table, 'Select a current table.');
  const { access } = from.catalog;
  demand(access === 'owner' || access === 'editor', 'View definitions and templates require Editor or owner access.');
  return table!;
}

async function applyTemplate({ id, replacements, tableId }: TableAction): Promise<unknown> {
  const from = getWorkspace();
  const table = await tableForTemplate(tableId);
  // Only the templates of the current user are searched, so the id of another user's template ends
  // in the error below.
  const template = readTemplates(from.catalog.me).find((template) => template.id === id);
  if (!template) throw new Error('Choose a template from this account library.');
  const next = templateSchema(template, table, from.catalog, fields(replacements));
  const { completion } = await from.replace(next);
  demand(await completion, from.reason || 'Template was not applied.');
  const { table: stored } = await from.load(next.id, true);
  // Reduces a table to the id, name and type of its columns, in order, such as
  // [["c1","Name","text"]]. Moving a column makes a difference; its other properties do not.
  const textOf = ({ columns }: StoredTable): string =>
    JSON.stringify(columns.map(({ id, name, type }) => [id, name, type]));
  // A table that can't be found fails at the row count, since undefined is not 0, and textOf is
  // then never called with it.
  demand(
    stored?.rows.length === 0 && textOf(stored) === textOf(next),
    'Template read-back differs. Inspect current table.',
  );
  return { verified: true, tableId: next.id, recordCount: 0, columns: stored!.columns };
}

/** Changes how this user looks at a table, as a step that can be undone. */
async function lookOtherwise(action: TableAction): Promise<unknown> {
  const from = getWorkspace();
  const tableId = idOf(action['tableId']);
  const { table } = await from.load(tableId, true);
  demand(!!table, 'Select a current table.');
  // Worked out before the table is selected. Afterwards settingsOf would take the table for the
  // open one and read the live view instead of the kept settings.
  const { config, viewId } = requestedView(table!, action, settingsOf(tableId), from.catalog.me);
  await selectTable(tableId);
  const key = `${place!.key}:${tableId}`;
  // Both entries go into one change, so the settings and the id of the active view can't part. The
  // first key has the form that settingsOf reads.
  const settings = new Map([
    [`table-view:${key}`, JSON.stringify(config)],
    [`table-active-view:${key}`, viewId],
  ]);
  await from.changeSettings(settings, true);
  return { verified: true, tableId, viewId: viewId || undefined, config };
}
