// The tables of a board as storage has them: the list of all, and the last few that were read with their records.

import type { AskTables, Catalog, StoredTable, TableState, Transacted } from '../../changes/requests.ts';

/** Beside those that are needed. */
const mostStates = 8;

export class BoardTables {
  catalog!: Catalog;
  /** The revision under which storage has exactly this version. */
  readonly revisions = new WeakMap<StoredTable, number>();
  readonly #ask: AskTables;
  readonly #isNeeded: (tableId: string) => boolean;
  /** The one that was read last comes last. `listed` is the revision that the list had then. */
  readonly #states = new Map<string, { readonly state: TableState; readonly listed: number }>();

  constructor(ask: AskTables, isNeeded: (tableId: string) => boolean) {
    this.#ask = ask;
    this.#isNeeded = isNeeded;
  }

  get order(): string[] {
    return this.catalog.tables.map(({ id }) => id);
  }

  has(tableId: string): boolean {
    return this.catalog.tables.some(({ id }) => id === tableId);
  }

  async open(): Promise<void> {
    const catalog = await this.#ask('tables-list');
    const isDue = catalog.migrationRequired && catalog.access !== 'viewer';
    this.catalog = isDue ? await this.#ask('tables-bootstrap') : catalog;
  }

  async refresh(): Promise<void> {
    const { revision } = this.catalog;
    const catalog = await this.#ask('tables-list');
    if (catalog.me !== this.catalog.me) throw new Error('Account changed. Reopen the board before editing tables.');
    this.#take(catalog, revision);
  }

  /** What a transaction left. The records are read anew. */
  accept({ catalog, members, me, access }: Transacted): void {
    const { members: knownMembers, me: account, access: knownAccess } = this.catalog;
    this.#take({ ...catalog, members: members ?? knownMembers, me: me ?? account, access: access ?? knownAccess });
    this.#states.clear();
  }

  /**
   * An answer that was long on its way may be older than what is known. One that is older than what was known when it was
   * asked for isn't late: storage has gone back.
   */
  #take(catalog: Catalog, asked = 0): void {
    const { others, referenceSources, workPolicies, revision } = this.catalog;
    if (catalog.revision >= revision || catalog.revision < asked)
      this.catalog = { others, referenceSources, workPolicies, ...catalog };
  }

  /**
   * Reads anew only if something on the board has changed since, as far as its list tells; a table that it reads is
   * enough. Tables that read other boards are always read anew: nobody says when those change.
   */
  async read(tableId: string, fresh = false): Promise<TableState> {
    const known = this.#states.get(tableId);
    const listed = this.catalog.revision;
    if (known && !fresh && known.listed === listed && !readsOtherBoards(known.state)) return known.state;
    const state = await this.#ask('tables-get', { tableId });
    this.revisions.set(state.table, state.revision);
    this.#states.delete(tableId);
    this.#states.set(tableId, { state, listed });
    this.#makeRoom();
    const listedRevision = () => this.catalog.tables.find(({ id }) => id === tableId)?.revision ?? state.revision;
    // Somebody else has been here, or storage has gone back. With such a list no change would be taken any more.
    if (listedRevision() !== state.revision) await this.refresh();
    // A later answer was here first.
    return listedRevision() > state.revision ? this.read(tableId, true) : state;
  }

  #makeRoom(): void {
    for (const id of [...this.#states.keys()].slice(0, -1)) {
      if (this.#states.size <= mostStates) return;
      if (!this.#isNeeded(id)) this.#states.delete(id);
    }
  }

  /** Lets go of what was read. */
  forget(): void {
    this.#states.clear();
  }
}

function readsOtherBoards({ table, relatedTables }: TableState): boolean {
  const reads = ({ columns }: Pick<StoredTable, 'columns'>) => columns.some(({ targetBoard }) => targetBoard);
  return (
    reads(table) ||
    Object.values(relatedTables).some(reads) ||
    Object.keys(relatedTables).some((key) => key.includes(':'))
  );
}
