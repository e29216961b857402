// The tables of the open board, and the one that is open. Everything that changes a table goes through `mutate`: the
// change is seen at once, and stored behind it.

import { isolated } from '../../../model/isolated.ts';
import { announcement, openList } from '../../../page/announcement.ts';
import { painted } from '../../../page/frames.ts';
import { holdKeys } from '../../../page/hold-keys.ts';
import { run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { isUnchanged } from '../../changes/canonical-table.ts';
import { renamesBetween } from '../../changes/meaning.ts';
import type { StoredTable } from '../../changes/requests.ts';
import { readonlyTypes } from '../../field-types.ts';
import { attachRelations, type Names } from '../../formulas/relations.ts';
import { canEditAssigned } from '../../records/work-policy.ts';
import { type Column, copyTable, type Member, type Row, stored, type Table } from '../../table.ts';
import { explicitPrimaryCells } from '../../values/primary-cells.ts';
import { placeKey } from '../board/key.ts';
import { boardNames } from '../board/objects.ts';
import { openPlace, type TablePlace } from '../board/place.ts';
import { keepAlike } from './alike.ts';
import { fitView, followOptions, viewForTable } from './view.ts';
import {
  type TableChange,
  type TableImpact,
  TableWorkspace,
  type WorkspaceState,
  type WorkspaceStatus,
} from './workspace.ts';

/** What is known of the board's tables; its `table` is the open one. Nothing before the first load. Never changed in place. */
export let state: WorkspaceState | undefined;
export let workspace: TableWorkspace | undefined;
/** Where the tables are kept, for what a workspace doesn't do. */
export let place: TablePlace | undefined;
export let isOpen = false;

/** Another table, or this one has changed: records, fields and sections that stayed the same are the same objects. */
export const tablesChanged = announcement();
/** The user is about to change the open table. */
export const tableChanges = announcement();
/** The panel opened or closed. */
export const openChanged = announcement();
/** What `saveStatus`, `isBusy` or the workspace's `status` say has changed. */
export const statusChanged = announcement();
/** A change was stored, or the table was read: then there is no `before`. */
export const tableStored = announcement<TableChange>();

/** Asked before links are cleared, or fields or a table removed. */
export const impactQuestions = openList<(impact: TableImpact) => Promise<boolean>>();
/** While somebody types or chooses, nothing is read anew. */
export const occupations = openList<() => boolean>();
/** Editors that write with a delay do so now. */
export const flushes = openList<() => Promise<unknown>>();

/** The sentence beside the table's name. */
export let saveStatus = '';
/** It says why the last change was not even tried. */
let isRefused = false;
let isLoading = false;
let hasFailed = false;
let isStepping = false;
/** Rises with each load, each other table, and each board: what was asked for before comes too late. */
export let epoch = 0;
let lastSave = 0;
/** Settle when the last change is stored or refused, and when the last undo has ended. */
let saving: Promise<unknown> = Promise.resolve();
/** Settles when it is in the journal. */
let journaled: Promise<unknown> = Promise.resolve();
let steps: Promise<unknown> = Promise.resolve();
/** By table: as it was before the changes that still wait, or of whose late arrival nobody has been told. */
const untold = new Map<string, StoredTable>();

/** The open table. Only for those who are shown with one. */
export const table = (): StoredTable => state!.table!;

/** A load or an undo is under way. */
export const isBusy = (): boolean => isLoading || isStepping;

/** Nothing can be changed before the tables are read again. */
export const isStale = (): boolean => isBusy() || hasFailed;

const isEditor = (): boolean => state?.access === 'owner' || state?.access === 'editor';

/** Whether fields, records, sections and tables can't be changed now, nor steps taken back. */
export const isLocked = (): boolean => isStale() || !isEditor();

/** Whether the user can't change this cell, be it that nobody can. */
export function isCellLocked(row: Row, column: Column): boolean {
  // Sections are chosen in their cells, though no cell stores them.
  if (readonlyTypes.has(column.type) && column.type !== 'group') return true;
  if (!isLocked()) return false;
  if (isStale() || state?.access !== 'assigned') return true;
  return !canEditAssigned(row, column, state.workPolicy, state.me);
}

/** Also of those who have left the board. */
export function personName(id: string): string | undefined {
  const isNamed = (person: Member): boolean => person.id === id;
  return (state?.members?.find(isNamed) ?? state?.catalog.others?.find(isNamed))?.name;
}

/** What the ids in cells stand for. */
export const names: Names = { ...boardNames, person: personName };

/** Why the user can't change a locked cell. */
export function lockReason({ type, name }: Column): string {
  if (isStale()) return 'Please wait for the current change to finish.';
  if (readonlyTypes.has(type)) return `${isolated(name)} is filled in by itself.`;
  if (state?.access === 'assigned') return `You cannot edit ${isolated(name)} on this record.`;
  return 'You do not have permission to edit these cells.';
}

/** Takes what the workspace says, and lets everybody see what is new in it. */
function take(next: WorkspaceState | undefined): void {
  const last = state;
  if (next?.table) {
    if (next.table !== last?.table) keepAlike(next.table, last?.table?.id === next.table.id ? last.table : undefined);
    attachRelations(next.table, next.relatedTables, place!.key, names);
  }
  state = next;
  if (next && (!last || next.tableId !== last.tableId)) viewForTable(place!.key, next.tableId, isLegacy(next));
  if (next?.table && last?.table && next.tableId === last.tableId)
    followOptions(renamesBetween(last.table, next.table));
  if (next?.table) fitView(next.table);
  tablesChanged.tell();
}

const isLegacy = ({ catalog, tableId }: WorkspaceState): boolean => !!tableId && catalog.legacy_table_id === tableId;

function setStatus(text: string, isRefusal = false): void {
  saveStatus = text;
  isRefused = isRefusal;
  statusChanged.tell();
}

/** The workspace of the open board, made anew for another one. */
export function getWorkspace(): TableWorkspace {
  if (workspace && place?.key === placeKey()) return workspace;
  const here = openPlace();
  const made: TableWorkspace = new TableWorkspace({
    boardId: here.key,
    ask: here.ask,
    drafts: (accountId) => here.drafts(accountId),
    settings: localStorage,
    painted,
    notify: (status) => {
      if (workspace !== made) return;
      setStatus(sentenceOf(status));
      // What was cut off goes on behind the closed panel, too.
      if (!isOpen && made.isCutOff) schedule();
    },
    async confirmImpact(impact) {
      for (const ask of impactQuestions) if (!(await ask(impact))) return false;
      return true;
    },
    onMoved: (change) => workspace === made && tableStored.tell(change),
  });
  place = here;
  state = undefined;
  return (workspace = made);
}

/** Why `mutate` answered false. With `retained`, the change waits to be sent again. */
export function notStored(otherwise: string): Error {
  const { reason = '', status } = workspace ?? {};
  const { pending = 0 } = status ?? {};
  return Object.assign(new Error(reason || (isRefused ? saveStatus : otherwise)), { retained: pending > 0 });
}

const sentenceOf = ({ error, saving }: WorkspaceStatus): string => error || (saving ? 'Saving…' : 'Saved');

/** Another board has come: its tables are read when they are wanted. */
export function forget(): void {
  epoch++;
  close();
  workspace = place = undefined;
  untold.clear();
  isLoading = hasFailed = false;
  saveStatus = '';
  if (state) take(undefined);
}

/** Runs what answers a new state. An answer that was overtaken is dropped; then this answers false. */
async function reading(work: (from: TableWorkspace) => Promise<WorkspaceState | undefined>): Promise<boolean> {
  const mine = ++epoch;
  const from = getWorkspace();
  isLoading = true;
  statusChanged.tell();
  try {
    const next = await work(from);
    if (mine !== epoch) return false;
    hasFailed = false;
    isLoading = false;
    if (next) take(next);
    setStatus(sentenceOf(from.status));
    return true;
  } catch (error) {
    if (mine !== epoch) return false;
    hasFailed = !state;
    throw error;
  } finally {
    if (mine === epoch) {
      isLoading = false;
      statusChanged.tell();
    }
  }
}

/** Reads the table that was open last, for those who need it without the panel. */
export async function prepare(): Promise<void> {
  getWorkspace();
  // Somebody may be opening a table already, from a notification for instance.
  if (!state?.table && !isLoading && (await reading(newest))) toldStored();
}

function toldStored(): void {
  const after = state?.table;
  if (!after) return;
  const before = workspace?.status.pending ? undefined : untold.get(after.id);
  if (before) untold.delete(after.id);
  tableStored.tell({ ...(before && { before }), after });
}

/** The panel has just been opened, and what it knows may be from long ago. */
export let isOpening = false;

/** Opens the panel with the table that was open last. */
export async function load(): Promise<void> {
  isOpening = true;
  setOpen(true);
  try {
    if (await reading(newest)) toldStored();
  } catch (error) {
    // There is nothing to show.
    if (!state) close();
    throw error;
  } finally {
    isOpening = false;
    statusChanged.tell();
  }
}

/** Others may have made the first table since the list was read. */
async function newest(from: TableWorkspace): Promise<WorkspaceState> {
  const now = await from.current(true);
  if (now.table) return now;
  await from.refresh();
  return from.current();
}

export async function selectTable(tableId: string): Promise<void> {
  await flush();
  if (!(await reading((from) => from.select(tableId)))) return;
  setOpen(true);
  toldStored();
}

/** Creates an empty table and opens it. Fails with the reason; called again with the same `id`, it makes no second one. */
export async function createTable(name: string, id?: string): Promise<void> {
  await reading(async (from) => {
    const made = await from.create(name, id);
    if (!made) throw new Error(from.reason || 'Table was not saved.');
    return made;
  });
  setOpen(true);
}

export function close(): void {
  setOpen(false);
}

/** Back to the table as it was left, if its board is still open. */
export function resume(): void {
  if (state && place?.key === placeKey()) setOpen(true);
}

function setOpen(isNowOpen: boolean): void {
  if (isOpen !== isNowOpen) {
    isOpen = isNowOpen;
    openChanged.tell();
  }
  schedule();
}

/** Resolves when nothing is being typed or stored any more, however that ended. */
export async function settled(): Promise<void> {
  await flush();
  await saving;
}

/** Whether anything waits for the way to storage: no network, perhaps, or a conflict that the user has to settle. */
export const hasPendingChanges = (): boolean => !!workspace?.status.pending;

/** What is still being typed is on its way to storage afterwards. */
export async function flush(): Promise<void> {
  if (state?.table) for (const write of flushes) await write();
}

/**
 * The way to change the open table: `change` works on a copy. Resolves when it is stored; false means that it isn't, and
 * the save status says why. Fails if `change` does.
 */
export async function mutate(change: (copy: StoredTable) => void): Promise<boolean> {
  // What is typed during an undo comes after it.
  if (isStepping) await steps;
  if (!maySave()) return false;
  const copy = copyTable(table()) as StoredTable;
  change(copy);
  return save(copy);
}

const maySave = (): boolean => !!state?.table && !isStale() && state.access !== 'viewer';

/** Resolves when the last change is safe on this computer, stored or not. */
export async function settledInJournal(): Promise<void> {
  if (isStepping) await steps;
  await journaled;
}

/** As `mutate`, for a changed copy of the open table. */
export async function save(changed: Table): Promise<boolean> {
  if (isStepping) await steps;
  if (!maySave()) return false;
  const next = toStore(changed, table());
  // Nobody wants to take back what has changed nothing. It is stored as soon as the last change is, if ever.
  if (isUnchanged(next, table())) return (await saving) !== false;
  const storing = store(next);
  saving = storing;
  return storing;
}

/** Fails with the reason if `save` would refuse this copy: whoever asks first can keep what was typed in view. */
export const check = (changed: Table): Promise<void> => getWorkspace().check(toStore(changed, table()));

const toStore = (changed: Table, before: Table): StoredTable =>
  withoutCalculated(keepEmpty(explicitPrimaryCells(changed, before), before)) as StoredTable;

/** Some cells are empty as '', some as nothing. One that stays empty hasn't changed. */
function keepEmpty(changed: Table, before: Table): Table {
  const known = new Map(before.rows.map((row) => [row.id, row]));
  for (const row of changed.rows) {
    const old = known.get(row.id);
    if (!old) continue;
    for (const { id } of changed.columns) {
      const [now, then] = [stored(row, id), stored(old, id)];
      if (now === then || (now ?? '') !== '' || (then ?? '') !== '') continue;
      if (then === undefined) delete row.values[id];
      else row.values[id] = then;
    }
  }
  return changed;
}

async function store(next: StoredTable): Promise<boolean> {
  const previous = state!;
  const from = workspace!;
  const mine = ++lastSave;
  const began = epoch;
  const isCurrent = (): boolean => mine === lastSave && began === epoch;
  tableChanges.tell();
  take({ ...previous, table: next });
  setStatus('Saving…');
  try {
    const replacing = from.replace(next);
    journaled = replacing.catch(() => {});
    const { completion } = await replacing;
    const isStored = await completion;
    if (isStored) {
      tableStored.tell({ before: untold.get(next.id) ?? previous.table!, after: next });
      untold.delete(next.id);
    } else if (from === workspace && from.status.pending && !untold.has(next.id)) untold.set(next.id, previous.table!);
    if (!isCurrent()) return isStored;
    const now = await from.current();
    if (!isCurrent()) return isStored;
    take(now);
    const { pending } = from.status;
    if (isStored) setStatus(sentenceOf(from.status));
    // The reason stands in the list of what was not saved.
    else
      setStatus(
        (from.status.error || (from.reason ? 'Not saved.' : 'Change cancelled.')) +
          (pending ? ' Your draft is retained.' : ''),
      );
    return isStored;
  } catch (error) {
    if (!isCurrent()) return false;
    if (!from.status.pending) take({ ...previous });
    const { message } = error as Error;
    setStatus(message, true);
    toast(message, true);
    return false;
  }
}

/** Calculated values are never stored, but for a name that was typed in place of its formula. */
function withoutCalculated(changed: Table): Table {
  const calculated = changed.columns.filter(({ type }) => readonlyTypes.has(type));
  for (const { id } of calculated)
    for (const row of changed.rows)
      if (id in row.values && !(id === changed.columns[0]!.id && row.primaryCell?.mode === 'text'))
        delete row.values[id];
  return changed;
}

/** In milliseconds: so long, keys wait for a step while nothing moves. The changes before it are stored first. */
const patience = 3000;

/** Takes the last step back, or does it again. Whoever asks thirty times gets thirty steps, one after the other. */
export function tableHistory(direction: 'undo' | 'redo'): Promise<void> {
  const step = steps.then(() => move(direction));
  steps = step.catch(() => {});
  // What is typed next is written into cells as they are then.
  return holdKeys(step, patience, undefined, statusChanged);
}

/** Resolves when no step is under way: what is changed then is what it has left. */
export async function stepped(): Promise<void> {
  if (isStepping) await steps;
}

async function move(direction: 'undo' | 'redo'): Promise<void> {
  if (!workspace || !isEditor()) return;
  const from = workspace;
  await flush();
  isStepping = true;
  statusChanged.tell();
  try {
    await saving;
    if (!(await from[direction]()) || from !== workspace) return;
    const now = await from.current();
    if (from !== workspace) return;
    tableChanges.tell();
    take(now);
    // The step may have been one of these settings.
    viewForTable(place!.key, now.tableId);
  } finally {
    isStepping = false;
    statusChanged.tell();
  }
}

/** Sends again what could not be stored, as `retry` of `TableWorkspace` does. */
export async function retryTables(...decision: Parameters<TableWorkspace['retry']>): Promise<void> {
  const from = getWorkspace();
  await from.retry(...decision);
  await refresh();
  if (!from.status.pending && untold.has(state?.table?.id ?? '')) toldStored();
}

/** Takes the newest state, after something else than `mutate` has changed the tables. */
export async function refresh(): Promise<void> {
  const from = getWorkspace();
  const began = epoch;
  const now = await from.current(true);
  if (began === epoch && from === workspace) take(now);
}

let timer = 0;
const interval = 5000;
/** The status line says why nothing could be read. */
let isMissed = false;

/** What others do to the tables is seen every few seconds; nobody else changes those of a local board. */
function schedule(): void {
  clearTimeout(timer);
  if ((isOpen || workspace?.isCutOff) && place?.askTeam) timer = window.setTimeout(run(lookAnew), interval);
}

async function lookAnew(): Promise<void> {
  const from = workspace;
  if (!from) return;
  try {
    if (isBusy() || [...occupations].some((isOccupied) => isOccupied())) return;
    if (from.isCutOff) return await retryTables();
    if (from.status.conflicts.length) {
      const { revision } = from.catalog;
      if ((await from.refresh()).revision !== revision) await retryTables();
      return;
    }
    if (from.status.pending) return;
    const began = epoch;
    await from.refresh();
    const now = await from.current();
    if (began !== epoch || from.status.pending) return;
    const { rows } = state?.table ?? {};
    take(now);
    if (state?.table?.rows !== rows) toldStored();
    // What was refused, or out of reach, has been read by now.
    if (isRefused || isMissed) setStatus(sentenceOf(from.status));
    isMissed = false;
  } catch (error) {
    isMissed = true;
    setStatus((error as Error).message);
  } finally {
    schedule();
  }
}
