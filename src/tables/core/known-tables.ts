// The tables of the open team board as this computer knows them. Should the service go back to an older copy, the user
// gets them with his copy of the board.

import { localStores } from '../changes/local-copy.ts';
import type { LocalTables } from '../changes/local-tables.ts';
import type { Catalog, TableState, Transaction } from '../changes/requests.ts';
import type { Older } from '../routes.ts';
import type { Table } from '../table.ts';

type Known = { readonly board: string; readonly list: Catalog; readonly tables: Map<string, Table> };

export class KnownTables {
  readonly #keep: (board: string) => Promise<unknown>;
  #known: Known | undefined;
  /** What the service has lost, until the user has it. */
  #lost: Known | undefined;

  /** `keep` gives the user a copy of the board, with what `take` answers. */
  constructor(keep: (board: string) => Promise<unknown> = async () => {}) {
    this.#keep = keep;
  }

  /** The revision that the service has to know, or it has gone back. */
  since(board: string): string | undefined {
    const list = this.#of(board)?.list;
    return list && `${list.revision}`;
  }

  #of = (board: string): Known | undefined => (this.#known?.board === board ? this.#known : undefined);

  /** Whether something is lost that no copy has yet. */
  get hasLost(): boolean {
    return !!this.#lost;
  }

  /** All that is known, as local boards keep it: one store for each copy. It is handed out once. */
  take(board: string): LocalTables[] {
    const known = this.#lost?.board === board ? this.#lost : this.#of(board);
    this.#lost = this.#known = undefined;
    if (!known) return [];
    const { me, members, others = [], tables } = known.list;
    const found = tables.flatMap(({ id }) => known.tables.get(id!) ?? []);
    return localStores(found, me, [...others, ...members]);
  }

  async #lose(board: string): Promise<void> {
    const known = this.#of(board);
    if (!known) return;
    this.#known = undefined;
    if (!known.tables.size) return;
    this.#lost = known;
    await this.#keep(board);
  }

  async hearList<Answer extends Catalog & Older>(board: string, list: Answer): Promise<Answer> {
    if (list.isOlder) await this.#lose(board);
    const known = this.#of(board);
    // It may have been overtaken on its way.
    if (known && known.list.revision > list.revision) return list;
    const { others = known?.list.others } = list;
    const ids = new Set(list.tables.map(({ id }) => id));
    const tables = new Map([...(known?.tables ?? [])].filter(([id]) => ids.has(id)));
    this.#known = { board, list: { ...list, ...(others && { others }) }, tables };
    return list;
  }

  async hearTable<Answer extends TableState & Older>(board: string, state: Answer): Promise<Answer> {
    if (state.isOlder) await this.#lose(board);
    const tables = this.#of(board)?.tables;
    for (const [id, table] of Object.entries(state.relatedTables)) {
      // Those of other boards aren't this one's to keep, and its own come without their views.
      const savedViews = tables?.get(id)?.savedViews;
      if (!id.includes(':')) tables?.set(id, { ...table, ...(savedViews && { savedViews }) });
    }
    tables?.set(state.tableId, state.table);
    return state;
  }

  /** The service has stored it. */
  hearStored(board: string, { operations }: Transaction): void {
    for (const { tableId, table } of operations) if (table) this.#of(board)?.tables.set(tableId, table);
  }
}
