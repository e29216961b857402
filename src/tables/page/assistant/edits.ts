// What the assistant changes in the board's tables: only in those that it saw, and it reports only what storage has
// afterwards.

import { demand, fields, isList, isOneOf, isText } from '../../../model/reading.ts';
import { type TableKind, tableActionRow } from '../../assistant-actions.ts';
import { isSameTable } from '../../changes/canonical-table.ts';
import { canonicalText } from '../../changes/canonical-text.ts';
import type { NewGrant, StoredTable } from '../../changes/requests.ts';
import { proposeTable, type TableAction } from '../../changes/table-proposal.ts';
import type { WorkPolicy } from '../../records/work-policy.ts';
import { copyTable } from '../../table.ts';
import { placeKey } from '../board/key.ts';
import { getWorkspace, isBusy, place, refresh, selectTable, state, tableStored } from '../state/tables.ts';
import { viewForTable } from '../state/view.ts';
import { type TableIdentity, tableIdentity } from './context.ts';
import { applyTableSettings, applyViewBatch } from './settings.ts';

const intended = 'The intended table changed. Inspect current tables and select the intended table again.';

/**
 * An action whose kind is narrowed to certain sorts, so that it can be looked up in the handler
 * tables below without a missing case.
 */
type Only<Of extends ReturnType<typeof tableActionRow>['sort']> = TableAction & { readonly kind: TableKind<Of> };

/** Carries out actions that belong together, or fails with a sentence. Answers what the assistant may report. */
export async function applyTableAssistant(actions: readonly TableAction[], identity: TableIdentity): Promise<unknown> {
  // Only board and table are compared here. The revision is left to `editRecords`, which needs it
  // just where no record of what the model saw is given.
  const now = tableIdentity();
  const isIntended = now.id === identity.id && now.tableId === identity.tableId;
  demand(!!place && !isBusy() && placeKey() === now.id && isIntended, intended);
  const { known } = identity;
  // An action on a table that names none means the open one. If the model was last told of Days
  // while Shots is open, it would hit the wrong table, so this is refused.
  const meansOpenOne = actions.some(({ kind, tableId }) => tableActionRow(kind).ofTable && !tableId);
  demand(!known || !meansOpenOne || known.open === now.tableId, intended);
  const from = getWorkspace();
  // Read again before the checks below, so that they judge by the present access and not by what
  // the page last knew.
  const { access } = await from.refresh();
  const sorts = actions.map(({ kind }) => tableActionRow(kind).sort);
  type Sort = (typeof sorts)[number];
  const all = (allowed: Sort): boolean => sorts.every((sort) => sort === allowed);
  /** The only action, if there is one of these sorts. */
  const only = <Of extends Sort>(group: readonly Of[], sentence: string): Only<Of> | undefined => {
    // Undefined lets the caller try the next group. One action of the group among several fails
    // with the sentence: two creations give a length of 2 and are refused before either runs.
    if (!sorts.some((sort) => isOneOf(sort, group))) return undefined;
    demand(actions.length === 1, sentence);
    return actions[0] as Only<Of>;
  };
  // A viewer may only do what has the sort `view`. Changes to saved views have the sort `views`
  // and are refused.
  if (access === 'viewer' && !all('view')) throw refusal('This board is view only.', 403, 'PERMISSION');
  demand(
    from.status.pending === 0,
    'Resolve the retained table draft before Assistant edits. Retry uncertain saves; do not recreate records.',
  );

  try {
    // Has to come before `only`, which would refuse several actions on views. Here and below,
    // `return await` matters: without the `await`, the `finally` would look anew before the work
    // had ended.
    if (actions.length > 1 && all('views')) return await applyViewBatch(actions);
    const setting = only(
      ['views', 'view', 'templates', 'history'],
      'Change one saved view, template or history entry at a time.',
    );
    if (setting) return await applyTableSettings(setting);
    const batch = only(['batch'], 'Create a table batch separately from other actions.');
    if (batch) return await from.createBatch(batch['batch']);
    const rule = only(['security'], 'Configure one security policy or sharing grant at a time, then inspect it.');
    if (rule) return await configure(rule, identity);
    const table = only(
      ['tables'],
      'Create, select, reorder or delete one table, inspect its result, then edit its records.',
    );
    if (table) return await changeTables(table, identity);
    // What is left are actions on records and fields, the only ones that may span several tables.
    return await editRecords(actions, identity);
  } finally {
    // Runs after a failure too, since part of the work may have been stored by then.
    await seeAnew();
  }
}

/** Takes back what it did last. */
export async function undoAssistant(): Promise<void> {
  const from = getWorkspace();
  demand(from.canUndo, 'No table change is available to undo.');
  // A false answer means that nothing was undone, so the page is left as it is.
  demand(await from.undo(), 'The table changed; use its normal Undo history.');
  await seeAnew();
}

/** The change may have been one of the view. */
async function seeAnew(): Promise<void> {
  // Comes first, because the next line reads the table id from the `state` that this brings up to
  // date.
  await refresh();
  viewForTable(place!.key, state?.tableId ?? '');
}

/**
 * Status and code travel on the error, so that callers can tell refusals apart without reading the
 * sentence.
 */
const refusal = (sentence: string, status: number, code: string): Error =>
  Object.assign(new Error(sentence), { status, code });

/** Who may work on what, and what other boards may read: read back, as everything else. */
async function configure(action: Only<'security'>, identity: TableIdentity): Promise<string> {
  const ask = place?.askTeam;
  demand(!!ask, 'This operation needs a cloud board.');
  // Each handler throws if the service refuses, so the sentence below is reached only after
  // success.
  await security[action.kind](ask!, action, identity);
  await getWorkspace().refresh();
  return 'Verified security configuration saved through the same owner-checked operation as the UI.';
}

type Ask = NonNullable<NonNullable<typeof place>['askTeam']>;
type Configure = (ask: Ask, action: TableAction, identity: TableIdentity) => Promise<unknown>;
/**
 * Typed by kind, so a new security action without a handler doesn't compile. The details of a
 * policy or grant arrive in the action's `column`.
 */
const security: Readonly<Record<TableKind<'security'>, Configure>> = {
  'table-work-policy'(ask, { tableId, column }, identity) {
    const config = fields(column);
    const of = { tableId: isText(tableId) ? tableId : identity.tableId };
    // Only an exact `true` removes the policy. Anything else in `remove` is sent on as part of a
    // configuration.
    return ask(
      'tables-work-policy',
      config['remove'] === true ? { ...of, remove: true } : { ...of, config: config as unknown as WorkPolicy },
    );
  },
  async 'table-share-records'(ask, { column }) {
    const wanted = fields(column) as unknown as NewGrant;
    await ask('tables-reference-grant', { grant: wanted });
    const { grants } = await ask('tables-reference-grants');
    // Looks for the grant by its contents. `String` joins a list with commas, `['a', 'b']`
    // becoming 'a,b', so ids have to agree in their order as well.
    const isWanted = (grant: (typeof grants)[number]): boolean =>
      grant.source_table === wanted.sourceTable &&
      grant.destination_board === wanted.destinationBoard &&
      String(grant.recordIds) === String(wanted.recordIds) &&
      String(grant.fieldIds) === String(wanted.fieldIds);
    demand(grants.some(isWanted), 'Sharing verification did not match. Inspect current grants before retrying.');
  },
  async 'table-revoke-sharing'(ask, { id }) {
    await ask('tables-revoke-sharing', { grantId: String(id) });
    const { grants } = await ask('tables-reference-grants');
    // Success of the request isn't enough: the grant has to be gone from the list read afterwards.
    demand(!grants.some((grant) => grant.id === id), 'Sharing revocation was not verified.');
  },
};

async function changeTables(action: Only<'tables'>, identity: TableIdentity): Promise<string> {
  await tableChanges[action.kind](action, identity);
  // Read after the change, so the sentence lists the tables as they now are, such as `Days [Days],
  // Shots [Shots]`.
  const { tables } = getWorkspace().catalog;
  return `Verified tables: ${tables.map((table) => `${table.name} [${table.id}]`).join(', ')}`;
}

/**
 * The workspace's own reason goes first. An empty one counts as none and gives way to the sentence
 * passed in.
 */
const because = (otherwise: string): string => getWorkspace().reason || otherwise;

const tableChanges: Readonly<
  Record<TableKind<'tables'>, (action: TableAction, identity: TableIdentity) => Promise<void>>
> = {
  // The new table is opened only once it has been made, so a failed creation leaves the open table
  // alone.
  async 'table-create'({ name }) {
    demand(isText(name) && name.trim() !== '', 'Name the table.');
    const made = await getWorkspace().create(String(name));
    demand(!!made, because('Table was not saved.'));
    await selectTable(made!.tableId);
  },
  async 'table-select'({ tableId }) {
    demand(isText(tableId) && tableId !== '', 'Choose an exact table ID.');
    await selectTable(String(tableId));
  },
  async 'table-delete'(action, identity) {
    const { tableId } = action;
    demand(isText(tableId) && tableId !== '', 'Choose the exact table ID to delete.');
    const from = getWorkspace();
    // Loaded for the comparison with what the model saw. If there is no such table, nothing can be
    // compared and `remove` decides.
    const { table } = await from.load(String(tableId), true);
    if (table) requireSeen(action, table, identity);
    demand(await from.remove(String(tableId)), because('Deletion cancelled.'));
  },
  async 'table-reorder'({ ids }) {
    demand(await getWorkspace().reorder(ids as readonly string[]), because('Table changes were not saved.'));
  },
};

/** What somebody has changed since the assistant saw it, it neither writes over nor deletes. */
function requireSeen(action: TableAction, now: StoredTable, { known }: TableIdentity): void {
  const { overwrites } = tableActionRow(action.kind);
  // Without a record of what the model saw, or for a kind that overwrites nothing, there is
  // nothing to compare.
  if (!known || !overwrites) return;
  // One id is treated as a list of one. An action with neither gives `[undefined]`, for which the
  // table's own id is looked up below.
  const { id, ids = [id] } = action;
  for (const name of isList(ids) ? ids : []) {
    const seen = known.seen(isText(name) ? name : now.id);
    // Skips what the model never saw and what it saw in another table.
    if (seen?.id !== now.id) continue;
    // Compared one id at a time, because the model may have seen each record in a different copy
    // of the table.
    const mine = { ...action, ids: [name] };
    if (canonicalText(overwrites(seen, mine)) !== canonicalText(overwrites(now, mine))) throw changedSince();
  }
}
const changedSince = (): Error =>
  refusal('This table changed. Inspect its current records before editing.', 409, 'STALE_TARGET');

/**
 * Works in three steps: propose every change on copies, store them together, then read them back.
 * A refusal in the first step therefore stores nothing.
 */
async function editRecords(actions: readonly TableAction[], identity: TableIdentity): Promise<unknown> {
  const from = getWorkspace();
  const tables = new Map<string, StoredTable>();
  // The tables as loaded, kept apart from the proposals for the comparison and for telling others
  // what changed.
  const before = new Map<string, StoredTable>();
  for (const action of actions) {
    const id = isText(action['tableId']) && action['tableId'] ? action['tableId'] : identity.tableId;
    demand(id !== '', 'Select a target table first.');
    // A second action on the same table builds on the proposal of the first and doesn't load it
    // again.
    let table = tables.get(id);
    if (!table) {
      const read = await from.load(id, true);
      demand(!!read.table, 'Choose a current table.');
      // The coarser check, for callers that don't tell what the model saw: seen at revision 4 and
      // now at 5 is refused, whatever has changed.
      if (!identity.known && id === identity.tableId && read.revision !== identity.revision) throw changedSince();
      before.set(id, read.table!);
      table = copyTable(read.table!) as StoredTable;
    }
    // Held against the loaded table and not the proposal, or an earlier action of the same request
    // would pass for somebody else's change.
    requireSeen(action, before.get(id)!, identity);
    tables.set(id, proposeTable(table, [action], state?.members ?? []) as StoredTable);
  }
  const changed = [...tables.values()];
  // The prefix covers records, fields and whole tables alike.
  if (changed.length > 1)
    demand(
      !actions.some(({ kind }) => kind.startsWith('table-delete')),
      'Delete referenced data one table at a time to review affected links.',
    );
  // Several tables go into one commit, a single one replaces its stored version. Either way the
  // saving itself is awaited through `completion`.
  const { completion } = await (changed.length === 1 ? from.replace(changed[0]!) : from.commit(tables));
  demand(await completion, from.reason || 'Table changes were not saved.');
  for (const table of changed) {
    // Told before the read-back, as the change is stored by now even if the comparison below
    // fails.
    tableStored.tell({ before: before.get(table.id)!, after: table });
    identity.known?.learn(before.get(table.id)!, table);
    const stored = await from.load(table.id, true);
    const zone = table.timeZone ?? 'UTC';
    // A missing time zone counts as UTC on both sides, so a table without one equals its stored
    // copy that says UTC.
    demand(
      !!stored.table &&
        isSameTable({ ...stored.table, timeZone: stored.table.timeZone ?? 'UTC' }, { ...table, timeZone: zone }),
      'Storage verification differs. Inspect the current table before retrying.',
    );
  }
  // Reached only when every changed table matched its stored copy, so names and counts can be
  // taken from the proposals.
  return {
    verified: true,
    tables: changed.map(({ id, name, rows }) => ({ id, name, recordCount: rows.length })),
    actions: actions.map(({ kind, tableId = identity.tableId, id, ids, values }) => ({
      kind,
      tableId,
      id,
      ids,
      values,
    })),
    message: 'Saved values match storage read-back.',
  };
}
