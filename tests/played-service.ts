// An online service for tests, behind a network on which requests and answers get lost, come late and come twice.

import { tableCatalog } from '../src/tables/changes/catalog.ts';
import type {
  AskTables,
  Catalog,
  StoredTable,
  TableAccess,
  TableState,
  Transaction,
} from '../src/tables/changes/requests.ts';
import { type KeptTables, transacted } from '../src/tables/changes/transaction.ts';
import type { DraftStorage } from '../src/tables/page/state/journal.ts';
import { TableWorkspace, type WorkspaceOptions } from '../src/tables/page/state/workspace.ts';
import type { Row } from '../src/tables/table.ts';
import { validateTable } from '../src/tables/validation/table-validation.ts';

export type Fate = 'deliver' | 'lose request' | 'lose answer' | 'deliver twice';
/** Requests on their way. Each waits for its fate. */
export type Network = ((fate: Fate) => void)[];

export class PlayedService {
  kept: KeptTables;
  /** Without it every request is answered at once. */
  isSlow = false;
  /** What transactions came to: "stored", "repeated" or the status of the refusal. */
  readonly outcomes: string[] = [];
  /** Statuses with which the next transactions are refused, whatever they say. */
  readonly refusals: number[] = [];
  readonly #receipts = new Map<string, string>();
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
      const sent = JSON.stringify(data);
      const run = () => JSON.parse(JSON.stringify(this.#answer(me, access, action, JSON.parse(sent))));
      if (!this.isSlow) return Promise.resolve().then(run);
      return new Promise((resolve, reject) => {
        network.push((fate) => {
          const isLost = fate === 'lose request' || fate === 'lose answer';
          try {
            const answer = fate === 'lose request' ? undefined : run();
            if (isLost) reject(new Error('No connection.'));
            else resolve(fate === 'deliver twice' ? run() : answer);
          } catch (error) {
            reject(isLost ? new Error('No connection.') : error);
          }
        });
      });
    }) as AskTables;
  }

  #answer(me: string, access: TableAccess, action: string, data: { tableId: string; payload: Transaction }): unknown {
    if (action === 'tables-get') return this.#stateOf(data.tableId, me, access);
    if (action === 'tables-transaction') this.#transact(data.payload);
    const catalog: Catalog = {
      ...{ revision: this.kept.revision, me, access, members: [{ id: me, name: me }] },
      tables: this.kept.tables.map(({ table, revision }, place) => tableCatalog(table, revision, place)),
    };
    return action === 'tables-list' ? catalog : { catalog };
  }

  #stateOf(tableId: string, me: string, access: TableAccess): TableState {
    const found = this.kept.tables.find(({ table }) => table.id === tableId);
    if (!found) throw Object.assign(new Error('This table is unavailable.'), { status: 404 });
    const others = this.kept.tables.flatMap(({ table }) => (table.id === tableId ? [] : [[table.id, table] as const]));
    return { ...found, tableId, relatedTables: Object.fromEntries(others), me, access };
  }

  #transact(payload: Transaction): void {
    const text = JSON.stringify(payload);
    const isRepeated = this.#receipts.get(payload.operationId) === text;
    try {
      const status = this.refusals.shift();
      if (status) throw Object.assign(new Error('Refused.'), { status });
      if (isRepeated) return;
      if (this.#receipts.has(payload.operationId)) throw Object.assign(new Error('Used.'), { status: 409 });
      for (const { table } of payload.operations) if (table) validateTable(table, new Set());
      const operations = payload.operations.map((each) => ({ ...each, table: each.table && this.#dated(each.table) }));
      this.kept = transacted(this.kept, { ...payload, operations });
      this.#receipts.set(payload.operationId, text);
    } catch (error) {
      this.outcomes.push(String((error as { status: number }).status));
      throw error;
    }
    this.outcomes.push(isRepeated ? 'repeated' : 'stored');
  }

  /** Says when a record was changed, as only storage does. */
  #dated(table: StoredTable): StoredTable {
    const before = new Map(this.table(table.id)?.rows.map((row) => [row.id, row]));
    const content = ({ audit: _, ...row }: Row) => JSON.stringify(row);
    const rows = table.rows.map((row) => {
      const old = before.get(row.id);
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

  /** Starts the application. Once it is killed, nothing that it still does is kept. */
  start(ask: AskTables, options: Partial<WorkspaceOptions> = {}): { workspace: TableWorkspace; kill(): void } {
    let isAlive = true;
    const drafts: DraftStorage = {
      read: async () => new Map(this.texts),
      write: async (changes) => {
        if (!isAlive) return new Promise(() => {});
        if (this.failure) throw new Error(this.failure);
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
    return { workspace, kill: () => void (isAlive = false) };
  }
}
