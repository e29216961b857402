// The tables of the open board, and the one that is open. Everything that changes a table goes through `mutate`: the
// change is seen at once, and stored behind it.

import pLimit from 'p-limit';
import { isolated } from '../../../model/isolated.ts';
import { announcement, openList } from '../../../page/announcement.ts';
import { nextFrame, painted } from '../../../page/frames.ts';
import { holdKeys } from '../../../page/hold-keys.ts';
import { run } from '../../../page/results.ts';
import { toast } from '../../../page/toast.ts';
import { isSameRecord, isUnchanged } from '../../changes/canonical-table.ts';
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
import { fitView, followOptions, keepInView, viewForTable } from './view.ts';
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

/** An undo or a redo has changed the record with this id, which is shown by now. */
export const stepShown = announcement<string>();

/** Asked before links are cleared, or fields or a table removed. */
export const impactQuestions = openList<(impact: TableImpact) => Promise<boolean>>();
/** While somebody types or chooses, nothing new of others comes. */
export const occupations = openList<() => boolean>();
/** Editors that write with a delay do so now. */
export const flushes = openList<() => Promise<unknown>>();

/** The sentence beside the table's name. */
export let saveStatus = '';

/** What the page does with the tables of one board. Another board has another, and this one ends alone what it has to send. */
class OpenTables {
  readonly place = openPlace();
  readonly workspace: TableWorkspace = new TableWorkspace({
    boardId: this.place.key,
    ask: this.place.ask,
    drafts: (accountId) => this.place.drafts(accountId),
    settings: localStorage,
    painted,
    notify: (status) => {
      if (this === open) setStatus(sentenceOf(status));
      else if (!this.isSending) left.delete(this.place.key);
      // What was cut off goes on behind the closed panel, too.
      if (!isOpen || this !== open) schedule(this);
    },
    async confirmImpact(impact) {
      for (const ask of impactQuestions) if (!(await ask(impact))) return false;
      return true;
    },
    onMoved: (change) => this === open && tableStored.tell(change),
  });
  /** How many wait to see another table, or a newer one. */
  readings = 0;
  /** The undo or redo that is under way. */
  step: Promise<void> | undefined;
  readonly inTurn = pLimit(1);
  /** By table: as it was before the changes that still wait, or of whose late arrival nobody has been told. */
  readonly untold = new Map<string, StoredTable>();
  timer = 0;

  /** What waits needs nobody's decision. */
  get isSending(): boolean {
    return this.workspace.status.saving || this.workspace.isCutOff;
  }

  get status(): 'reading' | 'ready' | 'saving' | 'stepping' | 'refused' {
    const { error, saving } = this.workspace.status;
    if (this.step) return 'stepping';
    if (this.readings) return 'reading';
    return error ? 'refused' : saving ? 'saving' : 'ready';
  }
}

let open: OpenTables | undefined;
/** By board: those that still have something to send. Whoever comes back to the board goes on with them. */
const left = new Map<string, OpenTables>();

/** The open table. Only for those who are shown with one. */
export const table = (): StoredTable => state!.table!;

/** This record of the open table as it is by now, or as it was before somebody deleted it. */
export const rowNow = (row: Row): Row => state?.table?.rows.find(({ id }) => id === row.id) ?? row;

/** A load or an undo is under way: nothing can be changed. */
export const isBusy = (): boolean => !!open && (open.status === 'reading' || open.status === 'stepping');

const isEditor = (): boolean => state?.access === 'owner' || state?.access === 'editor';

/** Whether fields, records, sections and tables can't be changed now, nor steps taken back. */
export const isLocked = (): boolean => isBusy() || !isEditor();

/** Whether the user can't change this cell, be it that nobody can. */
export function isCellLocked(row: Row, column: Column): boolean {
  // Sections are chosen in their cells, though no cell stores them.
  if (readonlyTypes.has(column.type) && column.type !== 'group') return true;
  // What is written during an undo comes after it.
  if (open?.status === 'reading') return true;
  if (isEditor()) return false;
  return state?.access !== 'assigned' || !canEditAssigned(row, column, state.workPolicy, state.me);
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
  if (isBusy()) return 'Please wait for the current change to finish.';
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

function setStatus(text: string): void {
  saveStatus = text;
  statusChanged.tell();
}

const sentenceOf = ({ error, saving }: WorkspaceStatus): string => error || (saving ? 'Saving…' : 'Saved');

function openTables(): OpenTables {
  const key = placeKey();
  if (open?.place.key !== key) {
    open = left.get(key) ?? new OpenTables();
    left.delete(key);
    ({ place, workspace } = open);
    state = undefined;
  }
  return open;
}

/** The workspace of the open board. */
export const getWorkspace = (): TableWorkspace => openTables().workspace;

/** Answers later whether the same table is still open. */
export function thisTable(): () => boolean {
  const [from, tableId] = [open, state?.tableId];
  return () => open === from && state?.tableId === tableId;
}

/** Why `mutate` answered false. With `retained`, the change waits to be sent again. */
export const notStored = (otherwise: string): Error =>
  Object.assign(new Error(workspace?.reason || otherwise), { retained: !!workspace?.status.pending });

/** The board leaves. The tables of the next one are read when they are wanted. */
export function forget(): void {
  close();
  // Those of this computer have left with their board.
  if (open?.place.askTeam && open.isSending) left.set(open.place.key, open);
  open = workspace = place = undefined;
  saveStatus = '';
  if (state) take(undefined);
}

/**
 * Shows what `read` answers, unless another board has come meanwhile: then this answers false. What may only bring `news`
 * of others waits for whoever is writing: he changes what he has seen, and is asked if it isn't there any more.
 */
async function show(
  from: OpenTables,
  read: (workspace: TableWorkspace) => Promise<WorkspaceState>,
  news = false,
): Promise<boolean> {
  const next = await read(from.workspace);
  if (from !== open || (news && isOccupied())) return false;
  take(next);
  return true;
}

/** Whether somebody types or chooses. */
export const isOccupied = (): boolean => [...occupations].some((isAt) => isAt());

const current = (from: TableWorkspace): Promise<WorkspaceState> => from.current();

/** As `show`, for what the user has asked for: nothing can be changed until it is there. */
async function reading(read: (workspace: TableWorkspace) => Promise<WorkspaceState>): Promise<boolean> {
  const from = openTables();
  from.readings++;
  statusChanged.tell();
  try {
    return await show(from, read);
  } finally {
    from.readings--;
    if (from === open) setStatus(sentenceOf(from.workspace.status));
  }
}

/** Reads the table that was open last, for those who need it without the panel. */
export async function prepare(): Promise<void> {
  // Somebody may be opening a table already, from a notification for instance.
  if (!openTables().readings && !state?.table && (await reading(newest))) toldStored();
}

function toldStored(): void {
  const after = state?.table;
  if (!after || !open) return;
  const before = open.workspace.status.pending ? undefined : open.untold.get(after.id);
  if (before) open.untold.delete(after.id);
  tableStored.tell({ ...(before && { before }), after });
}

/** In milliseconds: so long, keys wait while nothing moves. The service may be far away. */
const patience = 10_000;

/** Keys for the table wait until it is as `coming` will leave it. */
const holdTableKeys = <T>(coming: Promise<T>): Promise<T> =>
  holdKeys(
    coming,
    patience,
    // Cells have the focus as texts do, for input methods.
    ({ key, target }) => key !== 'Escape' && !(target as Element).matches(':read-write:not(td), iframe'),
    statusChanged,
  );

/** Opens the panel at once, though what it is to show may take its time: whoever closes it meanwhile is left alone. */
async function openWith(read: (workspace: TableWorkspace) => Promise<WorkspaceState>): Promise<void> {
  setOpen(true);
  try {
    // What is typed next is written into the table that was asked for.
    if (await holdTableKeys(reading(read))) toldStored();
  } catch (error) {
    // There is nothing to show.
    if (!state) close();
    throw error;
  }
}

/** Opens the panel with the table that was open last. */
export const load = (): Promise<void> => openWith(newest);

/** Others may have made the first table since the list was read. */
async function newest(from: TableWorkspace): Promise<WorkspaceState> {
  const now = await from.current(true);
  if (now.table) return now;
  await from.refresh();
  return from.current();
}

export async function selectTable(tableId: string): Promise<void> {
  await flush();
  await openWith((from) => from.select(tableId));
}

/**
 * Creates an empty table, and opens it if that `isWanted` by then. Fails with the reason; called again with the same `id`, it
 * makes no second one.
 */
export async function createTable(name: string, id?: string, isWanted = () => true): Promise<void> {
  const from = openTables();
  const made = await from.workspace.create(name, id);
  if (!made) throw new Error(from.workspace.reason || 'Table was not saved.');
  if (from === open && isWanted()) await selectTable(made.tableId);
  else await show(from, current);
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
  await workspace?.settled();
}

/** Whether anything waits for the way to storage: no network, perhaps, or a conflict that the user has to settle. */
export const hasPendingChanges = (): boolean => !!workspace?.status.pending || left.size > 0;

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
  await stepped();
  if (!maySave()) return false;
  const copy = copyTable(table()) as StoredTable;
  change(copy);
  return save(copy);
}

const maySave = (): boolean => !!state?.table && !isBusy() && state.access !== 'viewer';

/** Resolves when the last change is safe on this computer, stored or not. */
export async function settledInJournal(): Promise<void> {
  await stepped();
  await workspace?.journaled();
}

/** As `mutate`, for a changed copy of the open table. */
export async function save(changed: Table): Promise<boolean> {
  await stepped();
  if (!maySave()) return false;
  const next = toStore(changed, table());
  // Nobody wants to take back what has changed nothing. It is stored as soon as the last change is, if ever.
  return isUnchanged(next, table()) ? workspace!.settled() : store(next, open!);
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

async function store(next: StoredTable, from: OpenTables): Promise<boolean> {
  const { untold, workspace: its } = from;
  const before = table();
  let isStored = false;
  let message = '';
  tableChanges.tell();
  const replacing = its.replace(next);
  take({ ...state!, table: next });
  try {
    isStored = await (await replacing).completion;
    // The reason stands in the list of what was not saved.
    if (!isStored) message = its.status.error || (its.reason ? 'Not saved.' : 'Change cancelled.');
  } catch (error) {
    ({ message } = error as Error);
    toast(message, true);
  }
  const { pending, saving } = its.status;
  if (isStored && from === open) tableStored.tell({ before: untold.get(next.id) ?? before, after: next });
  if (isStored) untold.delete(next.id);
  else if (pending && !untold.has(next.id)) untold.set(next.id, before);
  // Whatever comes after it shows the table, too.
  if (!saving) await show(from, current, isStored || pending > 0);
  if (!saving && from === open && message) setStatus(message + (pending ? ' Your draft is retained.' : ''));
  return isStored;
}

/** As `save`, for changed copies of several tables, in one step. Another board may have come since they were read `from` there. */
export async function saveAll(from: TableWorkspace, changed: readonly StoredTable[]): Promise<boolean> {
  const { completion } = await from.commit(new Map(changed.map((each) => [each.id, each])));
  if (from === workspace) await show(open!, current);
  const isStored = await completion;
  if (from === workspace) await show(open!, current, isStored);
  return isStored;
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

/** Takes the last step back, or does it again. Whoever asks thirty times gets thirty steps, one after the other. */
export function tableHistory(direction: 'undo' | 'redo'): Promise<void> {
  const from = openTables();
  // What is typed next is written into cells as they are then.
  return holdTableKeys(from.inTurn(() => move(from, direction)));
}

/** Resolves when no step is under way: what is changed then is what it has left. */
export async function stepped(): Promise<void> {
  await open?.step?.catch(() => {});
}

async function move(from: OpenTables, direction: 'undo' | 'redo'): Promise<void> {
  if (from !== open || !isEditor()) return;
  await flush();
  const step = async (): Promise<void> => {
    await from.workspace.settled();
    const changed = new Map<string, string>();
    const stop = tableStored.hear(({ before, after }) => {
      const known = new Map(before?.rows.map((row) => [row.id, row]));
      const first = after.rows.find((row) => !isSameRecord(row, known.get(row.id)));
      if (first) changed.set(after.id, first.id);
    });
    if (!(await from.workspace[direction]().finally(stop))) return;
    tableChanges.tell();
    keepInView(...changed.values());
    if (!(await show(from, current))) return;
    // The step may have been one of these settings.
    viewForTable(from.place.key, state!.tableId);
    const record = changed.get(state!.tableId);
    if (record) nextFrame(() => stepShown.tell(record));
  };
  from.step = step().finally(() => {
    from.step = undefined;
    statusChanged.tell();
  });
  statusChanged.tell();
  await from.step;
}

/** Sends again what could not be stored, as `retry` of `TableWorkspace` does. */
export async function retryTables(...decision: Parameters<TableWorkspace['retry']>): Promise<void> {
  const from = openTables();
  await from.workspace.retry(...decision);
  await show(from, newest, true);
  if (from === open && !from.workspace.status.pending && from.untold.has(state?.table?.id ?? '')) toldStored();
}

/** Takes the newest state, after something else than `mutate` has changed the tables. */
export async function refresh(): Promise<void> {
  await show(openTables(), newest);
}

const interval = 5000;

/** What others do to the tables is seen every few seconds; nobody else changes those of a local board. */
function schedule(from = open): void {
  if (!from) return;
  clearTimeout(from.timer);
  const isWanted = (isOpen && from === open) || from.workspace.isCutOff;
  if (isWanted && from.place.askTeam)
    from.timer = window.setTimeout(
      run(() => lookAnew(from)),
      interval,
    );
}

async function lookAnew(from: OpenTables): Promise<void> {
  const { workspace: its } = from;
  try {
    if (from !== open) {
      await its.retry();
      return;
    }
    if (isBusy() || isOccupied()) return;
    if (its.isCutOff) return await retryTables();
    if (its.status.conflicts.length) {
      const { revision } = its.catalog;
      if ((await its.refresh()).revision !== revision) await retryTables();
    }
    if (from.status !== 'ready') return;
    await its.refresh();
    const { rows } = state?.table ?? {};
    if (!(await show(from, current, true))) return;
    if (state?.table?.rows !== rows) toldStored();
    // What was refused, or out of reach, has been read by now.
    setStatus(sentenceOf(its.status));
  } catch (error) {
    if (from === open) setStatus((error as Error).message);
  } finally {
    schedule(from);
  }
}
