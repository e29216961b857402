// An online service for tests, behind a network on which requests and answers get lost, come late and come twice.

import { assertAllowed, assertValid } from '../src/tables/changes/allowed.ts';
import { tableCatalog } from '../src/tables/changes/catalog.ts';
import type {
  AskTables,
  Catalog,
  StoredTable,
  TableAccess,
  TableState,
  Transaction,
} from '../src/tables/changes/requests.ts';
import { assertCurrent, type KeptTables, transacted } from '../src/tables/changes/transaction.ts';
import type { DraftStorage } from '../src/tables/page/state/journal.ts';
import { TableWorkspace, type WorkspaceOptions } from '../src/tables/page/state/workspace.ts';
import type { WorkPolicy } from '../src/tables/records/work-policy.ts';
import { type Row, TABLE_LIMIT } from '../src/tables/table.ts';
import { TableValidationError } from '../src/tables/validation/refusal.ts';
import { mergeViews, visibleViews } from '../src/tables/views/saved-views.ts';

/**
 * Plays the service in memory, while a test decides what becomes of each request on its way. What
 * is asked goes as JSON text; in slow mode it waits in the network list until the test calls its
 * entry with a fate, otherwise it is answered at once. Reads are made from the kept tables, and
 * transactions pass the application's own checks before they replace them. The test computer is
 * the other end: its drafts and settings outlive a workspace, so the next one can start from what
 * a killed one left.
 */
export type Fate = 'deliver' | 'lose request' | 'lose answer' | 'deliver twice';
/** Requests on their way. Each waits for its fate. */
export type Network = ((fate: Fate) => void)[];

/**
 * One instance serves several members: they share the kept tables, the receipts and the time,
 * while name and access belong to each asker.
 */
export class PlayedService {
  kept: KeptTables;
  /** Without it every request is answered at once. */
  isSlow = false;
  /** What transactions came to: "stored", "repeated" or the status of the refusal. */
  readonly outcomes: string[] = [];
  /** Statuses with which the next transactions are refused, whatever they say. */
  readonly refusals: number[] = [];
  /** Who may do what. Without any, everybody may do what he says. */
  readonly access = new Map<string, TableAccess>();
  workPolicies: Record<string, WorkPolicy> = {};
  /**
   * The JSON text of each stored transaction by its operation id, to tell the same request sent
   * again from another one under a used id.
   */
  readonly #receipts = new Map<string, string>();
  /**
   * Counts changed records and has nothing to do with the clock, so the dates are the same in each
   * run.
   */
  #time = 0;

  constructor(...tables: StoredTable[]) {
    this.kept = { revision: 1, tables: tables.map((table) => ({ table, revision: 0 })), trash: {} };
  }

  table(id: string): StoredTable | undefined {
    return this.kept.tables.find(({ table }) => table.id === id)?.table;
  }

  /** Asks for one member. */
  asks(me: string, network: Network = [], access: TableAccess = 'editor'): AskTables {
    return ((action: string, data: object = {}) => {
      // Turned into text at once, so what the caller changes afterwards can't reach a request that
      // still waits. Each delivery parses it anew.
      const sent = JSON.stringify(data);
      const run = () => JSON.parse(JSON.stringify(this.#answer(me, access, action, JSON.parse(sent))));
      // Running inside the promise turns a refusal into a rejection, never into an exception at
      // the call.
      if (!this.isSlow) return Promise.resolve().then(run);
      return new Promise((resolve, reject) => {
        // The entry stays in the list after its fate; taking it out is left to the test.
        network.push((fate) => {
          const isLost = fate === 'lose request' || fate === 'lose answer';
          try {
            // A lost request never reaches the service. A lost answer does its work there first,
            // yet the caller sees the same error in both cases and can't tell whether anything was
            // stored.
            const answer = fate === 'lose request' ? undefined : run();
            if (isLost) reject(new Error('No connection.'));
            else resolve(fate === 'deliver twice' ? run() : answer);
          } catch (error) {
            // If the answer is lost, so is a refusal: the caller learns only that there was no
            // connection.
            reject(isLost ? new Error('No connection.') : error);
          }
        });
      });
    }) as AskTables;
  }

  #answer(me: string, access: TableAccess, action: string, data: { tableId: string; payload: Transaction }): unknown {
    // Looked up on delivery, so a change of rights also applies to requests that were already
    // waiting.
    access = this.access.get(me) ?? access;
    if (action === 'tables-get') return this.#stateOf(data.tableId, me, access);
    if (action === 'tables-transaction') this.#transact(data.payload, this.#catalogOf(me, access));
    // Made again after the transaction, because the one it was checked against still has the old
    // revisions.
    const catalog = this.#catalogOf(me, access);
    return action === 'tables-list' ? catalog : { catalog };
  }

  #catalogOf(me: string, access: TableAccess): Catalog {
    // With no access set, the asker is the only member.
    const members = this.access.size ? [...this.access.keys()] : [me];
    return {
      ...{ revision: this.kept.revision, me, access, members: members.map((id) => ({ id, name: id })) },
      ...{ workPolicies: this.workPolicies },
      tables: this.kept.tables.map(({ table, revision }, place) => tableCatalog(table, revision, place)),
    };
  }

  #stateOf(tableId: string, me: string, access: TableAccess): TableState {
    const found = this.kept.tables.find(({ table }) => table.id === tableId);
    if (!found) throw Object.assign(new Error('This table is unavailable.'), { status: 404 });
    const others = this.kept.tables.flatMap(({ table }) => (table.id === tableId ? [] : [[table.id, table] as const]));
    const table = { ...found.table, savedViews: visibleViews(found.table.savedViews, me) };
    // The filtered table must come after the spread, which would otherwise bring back the views
    // that others keep to themselves.
    return { ...found, table, tableId, relatedTables: Object.fromEntries(others), me, access };
  }

  #transact(payload: Transaction, catalog: Catalog): void {
    const text = JSON.stringify(payload);
    const isRepeated = this.#receipts.get(payload.operationId) === text;
    try {
      // Comes before every other check, so even a repeated transaction is refused. Each status is
      // used up by one transaction.
      const status = this.refusals.shift();
      if (status) throw Object.assign(new Error('Refused.'), { status });
      if (isRepeated) return;
      if (this.#receipts.has(payload.operationId)) throw Object.assign(new Error('Used.'), { status: 409 });
      assertCurrent(this.kept, payload);
      const changes = new Map(payload.operations.map(({ tableId, table }) => [tableId, table]));
      // The state as this member sees it, null for a table that doesn't exist yet, since he can be
      // judged only by what he was shown.
      const before = new Map([...changes.keys()].map((id) => [id, this.#shown(id, catalog.me)]));
      for (const [id, table] of changes) if (table) assertValid(table, before.get(id), catalog.members);
      assertAllowed({ changes, before, order: payload.order }, catalog);
      const operations = payload.operations.map((each) => {
        const { table } = each;
        if (!table) return each;
        // The sender never received the views hidden from him, so his list is merged with the kept
        // one; storing it alone would lose them.
        const savedViews = mergeViews(this.table(table.id)?.savedViews, table.savedViews, catalog.me);
        return {
          ...each,
          table: { ...this.#dated(table), ...((table.savedViews || savedViews.length) && { savedViews }) },
        };
      });
      const next = transacted(this.kept, { ...payload, operations });
      // Checked on the result and before it is kept, so a refusal here changes nothing.
      if (next.tables.length > TABLE_LIMIT) throw new TableValidationError(400, 'Use at most 32 tables.');
      this.kept = next;
      // Noted only after storing, so a refused transaction may be sent again under the same id.
      this.#receipts.set(payload.operationId, text);
    } catch (error) {
      // An error without a status is listed as "undefined", which points to a failure that isn't a
      // refusal.
      this.outcomes.push(String((error as { status: number }).status));
      throw error;
    }
    this.outcomes.push(isRepeated ? 'repeated' : 'stored');
  }

  #shown(id: string, me: string): StoredTable | null {
    const table = this.table(id);
    return table ? { ...table, savedViews: visibleViews(table.savedViews, me) } : null;
  }

  /** Says when a record was changed, as only storage does. */
  #dated(table: StoredTable): StoredTable {
    const before = new Map(this.table(table.id)?.rows.map((row) => [row.id, row]));
    // The audit is left out, or a record would differ by its date alone.
    const content = ({ audit: _, ...row }: Row) => JSON.stringify(row);
    const rows = table.rows.map((row) => {
      const old = before.get(row.id);
      // An unchanged record keeps the stored audit, whatever was sent. At time 4, two changed
      // records get 5 and 6. In a new table every record counts as changed.
      return { ...row, audit: old && content(old) === content(row) ? old.audit : { modified: ++this.#time } };
    });
    return { ...table, rows };
  }
}

/** A computer: what it keeps survives the application. */
export class TestComputer {
  readonly texts = new Map<string, string>();
  readonly #settings = new Map<string, string>();
  readonly settings = {
    getItem: (key: string) => this.#settings.get(key) ?? null,
    setItem: (key: string, value: string) => void this.#settings.set(key, value),
    removeItem: (key: string) => void this.#settings.delete(key),
  };
  /** Why nothing can be written at the moment. */
  failure = '';
  /** How long the disk takes for each write, in milliseconds. */
  pauses: number[] = [];

  /** Starts the application. Once it is killed, nothing that it still does is kept. */
  start(ask: AskTables, options: Partial<WorkspaceOptions> = {}): { workspace: TableWorkspace; kill(): void } {
    let isAlive = true;
    const drafts: DraftStorage = {
      // A copy, so the workspace can't alter the disk without a write.
      read: async () => new Map(this.texts),
      write: async (changes) => {
        // Never settles, so a killed application hears of neither success nor failure.
        if (!isAlive) return new Promise(() => {});
        if (this.failure) throw new Error(this.failure);
        const pause = this.pauses.shift();
        if (pause) await new Promise((done) => setTimeout(done, pause));
        // Null deletes a draft. One write's entries go in together, after the pause.
        for (const [key, text] of changes) text === null ? this.texts.delete(key) : this.texts.set(key, text);
      },
    };
    const workspace = new TableWorkspace({
      boardId: 'b',
      ask,
      drafts: () => drafts,
      settings: this.settings,
      ...options,
    });
    // The workspace itself runs on; only its later writes are cut off.
    return { workspace, kill: () => void (isAlive = false) };
  }
}
