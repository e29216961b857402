// The tables of one board, as the panel works with them. It hands out copies and takes back changed ones; each change is
// checked, kept in the journal and sent over the very version that the copy was made from.

import { sameMembers } from '../../../model/shared.ts';
import { isUnchanged } from '../../changes/canonical-table.ts';
import { blankTable } from '../../changes/catalog.ts';
import type { Unfit } from '../../changes/parts.ts';
import type { AskTables, Catalog, StoredTable, TableState } from '../../changes/requests.ts';
import type { TableBatch } from '../../changes/table-batch.ts';
import { assertColumnRemoval } from '../../formulas/column-delete.ts';
import {
  clearDeletedLinks,
  type DeletionImpact,
  deletionImpact,
  incomingTables,
} from '../../formulas/deletion-impact.ts';
import type { WorkPolicy } from '../../records/work-policy.ts';
import { copyTable, own, TABLE_LIMIT, type Table } from '../../table.ts';
import { type BatchReceipt, createTableBatch } from './batch.ts';
import { BoardTables } from './board-tables.ts';
import { assertChange, assertRoom, type BoardContext } from './change-checks.ts';
import { cloudSaveHistory, type HistoryCheckpoint } from './cloud-history.ts';
import type { Drafts, Versions } from './drafts.ts';
import { type Settings, TableHistory } from './history.ts';
import { type DraftStorage, Journal } from './journal.ts';
import { type Conflict, type Decision, SaveQueue } from './save-queue.ts';

export type WorkspaceOptions = {
  readonly boardId: string;
  readonly ask: AskTables;
  /** Where the drafts of an account for this board are kept. */
  drafts(accountId: string): DraftStorage;
  readonly settings: Settings;
  notify?(status: WorkspaceStatus): void;
  /** Whether to go on with a change that clears links or removes fields or tables. */
  confirmImpact?(impact: TableImpact): boolean | Promise<boolean>;
  /** An undo or a redo has changed this table. */
  onMoved?(change: TableChange): void;
  /** Lets the user see his change before it is checked, which takes a while for a large table. */
  painted?(): Promise<void>;
};

/** Without `before`, it was made or only read. */
export type TableChange = { readonly before?: StoredTable; readonly after: StoredTable };

export type TableImpact = DeletionImpact & {
  /** The table that loses something. */
  readonly tableId: string;
  readonly clearedLinks: number;
};

export type WorkspaceStatus = {
  readonly saving: boolean;
  /** How many changes aren't stored yet. */
  readonly pending: number;
  /** A sentence, or nothing. */
  readonly error: string;
  readonly conflicts: readonly Conflict[];
  /** What could not be stored, until the user drops it. */
  readonly unfit: readonly Unfit[];
  readonly activeId: string;
};

/** A table as the user sees it: with his own changes, also those that aren't stored yet. */
export type WorkspaceState = {
  readonly tableId: string;
  /** -1 before it was stored. */
  readonly revision: number;
  /** A copy to work on; null if the board has no table. */
  readonly table: StoredTable | null;
  /** What its links reach. Not to be changed. */
  readonly relatedTables: TableState['relatedTables'];
  readonly workPolicy: WorkPolicy | undefined;
  readonly catalog: Catalog;
} & Pick<Catalog, 'me' | 'access' | 'members'>;

/** A change that is safe in the journal. `completion` tells whether storage took it. */
export type Saving = { readonly completion: Promise<boolean> };

/** On a copy: the version that it was made from. Copies of the copy have it too. */
const origin = Symbol('origin');
type Copy = Table & { [origin]?: StoredTable };

export class TableWorkspace {
  readonly #options: WorkspaceOptions;
  readonly #drafts: Drafts = { activeId: '', pending: [], history: [], future: [] };
  readonly #tables: BoardTables;
  readonly #queue: SaveQueue;
  readonly #history: TableHistory;
  #journal!: Journal;
  #opening: Promise<void> | undefined;
  /** Changes that are being checked. */
  #preparing: readonly Versions[] = [];
  #lastChange: Promise<Saving | undefined> = Promise.resolve(undefined);
  /** What a version was made from, until storage is to have it. */
  readonly #sources = new WeakMap<StoredTable, StoredTable>();
  /** The version that was handed out or taken back last, by table. */
  readonly #seen = new Map<string, StoredTable>();

  constructor(options: WorkspaceOptions) {
    this.#options = options;
    const { ask, boardId, settings } = options;
    const drafts = this.#drafts;
    const isNeeded = (id: string) => id === drafts.activeId || this.#queue.latest(id) !== undefined;
    const tables = (this.#tables = new BoardTables(ask, isNeeded));
    const persist = () => this.persist();
    const emit = () => this.#emit();
    this.#queue = new SaveQueue({
      ...{ ask, tables, drafts, persist, emit },
      onStored: (step) => this.#history.add(step),
      check: (changes, before) => this.#checkMerged(changes, before),
    });
    const isPreparing = () => this.#preparing.length > 0;
    this.#history = new TableHistory({
      ...{ boardId, tables, drafts, settings, persist, emit },
      get isPreparing() {
        return isPreparing();
      },
      save: async (changes, before, order) => {
        const { completion } = await this.#save(changes, before, { order, record: false, isWhole: true });
        const isStored = await completion;
        if (!isStored && this.#queue.refusal) throw this.#queue.refusal;
        return isStored;
      },
      onMoved: (changes, stored) => {
        for (const [id, after] of changes) {
          const before = stored.get(id);
          if (after) options.onMoved?.({ ...(before && { before }), after });
        }
      },
      show: (ids) => {
        if (ids.length && !ids.includes(drafts.activeId)) this.#choose(ids[0]!);
      },
    });
  }

  get catalog(): Catalog {
    return this.#tables.catalog;
  }
  get canUndo(): boolean {
    return this.#history.canMove('history');
  }
  get canRedo(): boolean {
    return this.#history.canMove('future');
  }

  /** What waits could not be sent just now: trying again may be all that it needs. */
  get isCutOff(): boolean {
    return !!this.status.error && this.#queue.isCutOff;
  }

  /** Why the last change wasn't stored; empty if it was, or if the user gave it up. */
  get reason(): string {
    return (this.#queue.error ?? this.#queue.refusal)?.message ?? '';
  }

  get status(): WorkspaceStatus {
    const { error, conflicts, isRunning } = this.#queue;
    const { pending, activeId, unfit = [] } = this.#drafts;
    const isWaiting = pending.length > 0 && !error;
    return {
      saving: this.#history.isRunning || this.#preparing.length > 0 || isRunning || isWaiting,
      pending: pending.length,
      error: error?.message ?? '',
      conflicts,
      unfit,
      activeId,
    };
  }

  #emit(): void {
    this.#options.notify?.(this.status);
  }

  /** Reads the list of tables, and what was left unsaved. Everything else does this by itself. */
  open(): Promise<void> {
    this.#opening ??= this.#open().catch((error) => {
      this.#opening = undefined;
      throw error;
    });
    return this.#opening;
  }

  async #open(): Promise<void> {
    await this.#tables.open();
    const { me } = this.catalog;
    const owner = { boardId: this.#options.boardId, accountId: me };
    this.#journal = new Journal(this.#options.drafts(me), this.#tables.revisions, owner);
    const kept = await this.#journal.read();
    const selected = this.#options.settings.getItem(this.#activeKey);
    this.#drafts.activeId = selected ?? this.#tables.order[0] ?? '';
    if (kept === 'unreadable')
      this.#queue.fail(new Error('Unsaved table changes could not be read. They were set aside on this computer.'));
    else if (kept) {
      const { activeId, pending, history, future, unfit = [] } = kept;
      Object.assign(this.#drafts, { history, future, unfit });
      if (pending.length === 0) return;
      this.#drafts.activeId = activeId || this.#drafts.activeId;
      this.#queue.recover(pending);
    }
  }

  get #activeKey(): string {
    return `table-active:${this.catalog.me}:${this.#options.boardId}`;
  }

  async load(tableId: string, fresh = false): Promise<WorkspaceState> {
    await this.open();
    const stored = this.#tables.has(tableId) ? await this.#tables.read(tableId, fresh) : undefined;
    const version = this.#unsent(tableId, stored?.table) ?? null;
    return this.#stateOf(tableId, version, stored?.revision, stored?.relatedTables);
  }

  /** What the user has made of a table, on top of what is `stored`; as `latest` of the queue, also while it is checked. */
  #unsent(tableId: string, stored?: StoredTable): StoredTable | null | undefined {
    const changes = this.#preparing.findLast((changes) => changes.has(tableId));
    if (changes) return changes.get(tableId);
    return stored ? this.#queue.onTopOf(stored) : this.#queue.latest(tableId);
  }

  #stateOf(
    tableId: string,
    version: StoredTable | null,
    revision = -1,
    related: TableState['relatedTables'] = {},
  ): WorkspaceState {
    const { catalog } = this;
    const { me, access, members, workPolicies } = catalog;
    const relatedTables = Object.entries(related).flatMap(([id, table]) => {
      const unsent = this.#unsent(id);
      return unsent === null ? [] : [[id, unsent ?? table] as const];
    });
    return {
      ...{ tableId: version ? tableId : '', revision, catalog, me, access, members },
      table: version && this.#handOut(version),
      relatedTables: Object.fromEntries(relatedTables),
      workPolicy: own(workPolicies, tableId),
    };
  }

  #handOut(version: StoredTable): StoredTable {
    this.#seen.set(version.id, version);
    return Object.assign(copyTable(version) as StoredTable, { [origin]: version });
  }

  /** The table that is open by the time of the answer. */
  async current(fresh = false): Promise<WorkspaceState> {
    await this.open();
    if (!this.#tables.has(this.#drafts.activeId) && !this.#unsent(this.#drafts.activeId))
      this.#drafts.activeId = this.#tables.order[0] ?? '';
    const { activeId } = this.#drafts;
    const state = await this.load(activeId, fresh);
    return activeId === this.#drafts.activeId ? state : this.current(fresh);
  }

  async select(tableId: string): Promise<WorkspaceState> {
    await this.open();
    if (!this.#tables.has(tableId)) throw new Error('Choose a current table.');
    this.#choose(tableId);
    return this.current();
  }

  #choose(tableId: string): void {
    this.#drafts.activeId = tableId;
    try {
      this.#options.settings.setItem(this.#activeKey, tableId);
    } catch {
      // Then the first table is open at the next start.
    }
  }

  /** Reads the list of tables again. */
  async refresh(): Promise<Catalog> {
    await this.open();
    await this.#tables.refresh();
    return this.catalog;
  }

  /**
   * Saves a changed copy. `confirm` asks the user before links are cleared or fields removed; if he declines, nothing is
   * saved. Changes are taken in the order of the calls, also while others are on their way.
   */
  async replace(next: Table, { record = true, confirm = true } = {}): Promise<Saving> {
    const id = next.id || this.#drafts.activeId;
    if (!id) throw new Error('Create or select a table first.');
    const version = this.#takeBack(next, id);
    return this.#inOrder(new Map([[id, version]]), async () => {
      const base = await this.#baseOf(version);
      if (!base) return this.#save(new Map([[id, version]]), new Map([[id, null]]), { record });
      assertColumnRemoval(base, version, this.catalog.tables);
      const kept = new Set(version.rows.map((row) => row.id));
      const removed = new Set(base.rows.flatMap((row) => (kept.has(row.id) ? [] : [row.id])));
      const own = clearDeletedLinks(version, id, removed);
      if (own.count > 0) version.rows = own.table.rows;
      const others = await this.#withoutLinksTo(id, removed);
      const clearedLinks = own.count + others.clearedLinks;
      const impact = { ...deletionImpact(base, version, this.catalog.tables), tableId: id, clearedLinks };
      const isAsked = confirm && (clearedLinks > 0 || impact.removedFields.length > 0);
      if (isAsked && !(await this.#confirm(impact))) return cancelled;
      const changes = new Map([[id, version], ...others.changes]);
      return this.#save(changes, new Map([[id, base], ...others.before]), { record });
    });
  }

  /** Fails if the table can't be kept like this, as `replace` does, and changes nothing. */
  async check(next: StoredTable): Promise<void> {
    await this.open();
    const before = await this.#latest(next.id);
    await assertChange({ changes: new Map([[next.id, next]]), before: new Map([[next.id, before]]) }, this.#context);
  }

  /** Saves several tables in one, as they are; null deletes one. `order` names all tables that there will be. */
  async commit(tables: ReadonlyMap<string, Table | null>, options: SaveOptions = {}): Promise<Saving> {
    const changes = new Map([...tables].map(([id, table]) => [id, table && this.#takeBack(table, id)]));
    return this.#inOrder(changes, async () => {
      const before = new Map<string, StoredTable | null>();
      for (const [id, version] of changes) before.set(id, await (version ? this.#baseOf(version) : this.#latest(id)));
      return this.#save(changes, before, options);
    });
  }

  /** Nothing if it could not be stored. Another table may be open: whoever wants to see this one selects it. */
  async create(
    name: string,
    id: string = crypto.randomUUID(),
    timeZone = localZone(),
  ): Promise<WorkspaceState | undefined> {
    await this.open();
    if (this.#tables.order.length >= TABLE_LIMIT) throw new Error(`Use at most ${TABLE_LIMIT} tables.`);
    const { completion } = await this.commit(new Map([[id, blankTable(id, name, timeZone)]]));
    return (await completion) ? this.load(id) : undefined;
  }

  /** Creates several linked tables, as the assistant asks for them. The last one is open then. */
  async createBatch(request: unknown): Promise<BatchReceipt> {
    await this.open();
    const save = async ({ changes }: TableBatch) =>
      (await this.commit(new Map(Object.entries(changes)), { isWhole: true })).completion;
    const receipt = await createTableBatch({ tables: this.#tables, queue: this.#queue, save }, request);
    await this.select(receipt.tables.at(-1)!.id);
    return receipt;
  }

  /** Deletes a table, and the links to its records. Always asks the user. */
  async remove(id: string): Promise<boolean> {
    const wasOpen = this.#drafts.activeId === id;
    const { completion } = await this.#inOrder(new Map(), async () => {
      const version = await this.#latest(id);
      if (!version) throw new Error('Choose a current table.');
      const others = await this.#withoutLinksTo(id, new Set(version.rows.map((row) => row.id)));
      const { clearedLinks } = others;
      const impact = { ...deletionImpact(version, undefined, this.catalog.tables), tableId: id, clearedLinks };
      if (!(await this.#confirm(impact))) return cancelled;
      const changes = new Map<string, StoredTable | null>([[id, null], ...others.changes]);
      const order = this.#tables.order.filter((other) => other !== id);
      return this.#save(changes, new Map([[id, version], ...others.before]), { order });
    });
    if (!(await completion)) return false;
    const [first] = this.#tables.order;
    if (first && wasOpen) await this.select(first);
    return true;
  }

  async reorder(order: readonly string[]): Promise<boolean> {
    const { completion } = await this.#inOrder(new Map(), async () => {
      const [first] = this.#tables.order;
      if (!first) throw new Error('Create a table first.');
      const unchanged = new Map([[first, await this.#latest(first)]]);
      return this.#save(unchanged, unchanged, { order });
    });
    return completion;
  }

  /** Each change waits until the one before it is in the journal. */
  async #inOrder(changes: Versions, change: () => Promise<Saving>): Promise<Saving> {
    if (this.#history.isRunning)
      throw new Error('Undo or Redo is still saving. Wait for it to finish, then try this change again.');
    this.#preparing = [...this.#preparing, changes];
    this.#queue.refusal = undefined;
    const saving = Promise.all([this.#lastChange, this.#options.painted?.()])
      .then(() => this.open())
      .then(change);
    this.#lastChange = saving.catch(() => undefined);
    try {
      this.#emit();
      return await saving;
    } catch (error) {
      this.#queue.refusal = error as Error;
      throw error;
    } finally {
      this.#preparing = this.#preparing.filter((others) => others !== changes);
      this.#emit();
    }
  }

  /** Ends when all changes so far are safe on this computer, or refused. */
  async journaled(): Promise<void> {
    await this.#lastChange;
  }

  /** Ends when they are stored, or stopped on their way. Answers whether the last one was. */
  async settled(): Promise<boolean> {
    return (await this.#lastChange)?.completion ?? true;
  }

  async #save(changes: Versions, before: Versions, { order, record = true, isWhole }: SaveOptions): Promise<Saving> {
    await assertChange({ changes, before, order }, this.#context);
    const isKept = ([id, version]: [string, StoredTable | null]) => isUnchanged(version, before.get(id));
    if (this.#drafts.pending.length === 0 && sameMembers(order ?? this.#tables.order, this.#tables.order))
      if ([...changes].every(isKept)) {
        await this.persist();
        this.#emit();
        return { completion: Promise.resolve(true) };
      }
    const beforeOrder = this.#tables.order;
    const id = crypto.randomUUID();
    for (const version of changes.values()) if (version) this.#sources.delete(version);
    return this.#queue.add({ id, changes, before, order, beforeOrder, record, ...(isWhole && { isWhole }) });
  }

  /** As storage will, for what has been merged: each side was right by itself. */
  async #checkMerged(changes: Versions, before: Versions): Promise<void> {
    let unread: Error | undefined;
    const reading = <Read>(read: Promise<Read>): Promise<Read> =>
      read.catch((error: Error & { status?: number }) => {
        if (!error.status || error.status >= 500) unread = error;
        throw error;
      });
    const { recordsOf, sharedRecordsOf, catalog } = this.#context;
    const context: BoardContext = {
      catalog,
      recordsOf: (id) => reading(recordsOf(id)),
      sharedRecordsOf: (board, id) => reading(sharedRecordsOf(board, id)),
    };
    try {
      await assertChange({ changes, before }, context);
      assertRoom({ changes, before }, catalog);
    } catch (error) {
      throw unread ? Object.assign(unread, { isUnread: true }) : error;
    }
  }

  get #context(): BoardContext {
    return {
      catalog: this.catalog,
      recordsOf: (id) => this.#latest(id, true),
      sharedRecordsOf: async (targetBoard, targetTable) =>
        (await this.#options.ask('related-table', { targetBoard, targetTable })).table,
    };
  }

  /** A version of its own, which nobody changes any more. The copy counts as one of it from now on. */
  #takeBack(copy: Copy, id: string): StoredTable {
    const { [origin]: source = this.#seen.get(id), ...table } = copyTable({ ...copy, id }) as Copy;
    const version = table as StoredTable;
    if (source) this.#sources.set(version, source);
    copy[origin] = version;
    this.#seen.set(id, version);
    return version;
  }

  /** The last version before this one that storage has or will get. What was refused in between never was. */
  async #baseOf(version: StoredTable): Promise<StoredTable | null> {
    const isReal = (source: StoredTable) => this.#tables.revisions.has(source) || this.#queue.hasHeld(source);
    let source = this.#sources.get(version);
    while (source && !isReal(source)) source = this.#sources.get(source);
    // Whoever goes on from this version must not keep all those before it in memory.
    if (source) this.#sources.set(version, source);
    return source ?? this.#latest(version.id);
  }

  /** The newest version, stored or not. */
  async #latest(id: string, fresh = false): Promise<StoredTable | null> {
    const unsent = this.#queue.latest(id);
    if (unsent !== undefined) return unsent;
    return this.#tables.has(id) ? (await this.#tables.read(id, fresh)).table : null;
  }

  async #withoutLinksTo(id: string, records: ReadonlySet<string>) {
    const changes: [string, StoredTable][] = [];
    const before: [string, StoredTable][] = [];
    let clearedLinks = 0;
    for (const incoming of records.size > 0 ? incomingTables(this.catalog.tables, id) : []) {
      const version = await this.#latest(incoming);
      if (!version) continue;
      const { table, count } = clearDeletedLinks(version, id, records);
      if (count === 0) continue;
      clearedLinks += count;
      changes.push([incoming, table as StoredTable]);
      before.push([incoming, version]);
    }
    return { changes, before, clearedLinks };
  }

  async #confirm(impact: TableImpact): Promise<boolean> {
    return (await this.#options.confirmImpact?.(impact)) ?? true;
  }

  /** Writes what isn't stored yet, and the steps that can be undone, to the journal. */
  persist(): Promise<void> {
    return this.#journal.write(this.#drafts);
  }

  /** Sends again what could not be stored. A decision counts for the conflicts that were `shown`; others are asked about. */
  async retry(decision?: Decision, shown?: readonly Conflict[]): Promise<boolean> {
    await this.open();
    return !this.#preparing.length && this.#queue.retry(decision, shown);
  }

  /** Gives up what isn't stored. */
  async discard(): Promise<WorkspaceState> {
    await this.open();
    if (this.#preparing.length) throw new Error('Wait for the in-flight save to finish.');
    this.#queue.discard();
    this.#tables.forget();
    this.#emit();
    await this.persist();
    await this.#tables.refresh();
    return this.current(true);
  }

  /** Forgets what could not be stored. */
  async drop(unfit: readonly Unfit[]): Promise<void> {
    this.#drafts.unfit = this.#drafts.unfit?.filter((each) => !unfit.includes(each)) ?? [];
    this.#emit();
    await this.persist();
  }

  /** The steps that can be taken back now, and what isn't stored, for the board that this one becomes. */
  get checkpoint(): HistoryCheckpoint {
    const { activeId, pending, history, future, unfit = [] } = this.#drafts;
    const unsent = new Map(pending.flatMap(({ changes }) => [...changes]));
    return { boardId: this.#options.boardId, activeId, history, future, unsent, unfit };
  }

  /** Takes over from the board that this one was. Only its owner can, before anything is done here. */
  async adopt(checkpoint: HistoryCheckpoint): Promise<void> {
    await this.open();
    const { pending, history, future } = this.#drafts;
    if (this.catalog.access !== 'owner' || pending.length || history.length || future.length) return;
    const { activeId, ...steps } = cloudSaveHistory(checkpoint, this.#options.boardId, this.catalog.me);
    Object.assign(this.#drafts, { history: steps.history, future: steps.future, unfit: checkpoint.unfit });
    if (this.#tables.has(activeId)) this.#drafts.activeId = activeId;
    await this.persist();
    this.#emit();
    if (steps.unsent.size > 0) await this.commit(steps.unsent);
  }

  /** Answers whether there was a step to take back, and it could be. */
  async undo(): Promise<boolean> {
    await this.open();
    return this.#history.move(true);
  }

  async redo(): Promise<boolean> {
    await this.open();
    return this.#history.move(false);
  }

  /** Changes what this computer keeps for the account and this board, as one step that can be undone. */
  async changeSettings(values: ReadonlyMap<string, string | null>, viewOnly = false): Promise<void> {
    await this.open();
    return this.#history.changeSettings(values, viewOnly);
  }
}

type SaveOptions = {
  readonly order?: readonly string[];
  /** Whether it can be undone. */
  readonly record?: boolean;
  /** Stored as it is or not at all. */
  readonly isWhole?: boolean;
};

const cancelled: Saving = { completion: Promise.resolve(false) };

const localZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC';
