// Versions of tables as texts. Each is written as what differs from the one before it: after an edit of one cell that
// is a few hundred bytes, however large the table is.

import type { StoredTable } from '../../changes/requests.ts';
import type { Row } from '../../table.ts';

/** How many versions may build on each other before one is written whole again. */
const longestChain = 30;

/** `base` is the number of the version that the text refers to. */
type Written = { readonly text: string; readonly base?: number };
/** Where its records stand, by their texts: the next version refers to them. */
type Last = { readonly number: number; readonly places: ReadonlyMap<string, number>; readonly chain: number };

export class WrittenVersions {
  readonly #written = new Map<number, Written>();
  readonly #numbers = new WeakMap<StoredTable, number>();
  readonly #last = new Map<string, Last>();
  #count = 0;

  /** The number by which the version can be read again. */
  write(version: StoredTable): number {
    const known = this.#numbers.get(version);
    if (known !== undefined && this.#written.has(known)) return known;
    const last = this.#last.get(version.id);
    const base = last && last.chain < longestChain && this.#written.has(last.number) ? last : undefined;
    const records = version.rows.map((row) => JSON.stringify(row));
    const rows = records.map((record) => base?.places.get(record) ?? record);
    const text = `[${base?.number ?? null},${JSON.stringify({ ...version, rows: [] })},[${rows}]]`;
    const number = this.#note(version, { text, base: base?.number });
    const places = new Map(records.map((record, place) => [record, place]));
    this.#last.set(version.id, { number, places, chain: base ? base.chain + 1 : 0 });
    return number;
  }

  /** `versionOf` gives the version that this one refers to. */
  read(number: number, text: string, versionOf: (number: number) => StoredTable): StoredTable {
    const [base, table, rows] = JSON.parse(text) as [number | null, StoredTable, (Row | number)[]];
    const before = base === null ? [] : versionOf(base).rows;
    table.rows = rows.map((row) => (typeof row === 'number' ? before[row]! : row));
    this.#note(table, { text, base: base ?? undefined }, number);
    return table;
  }

  #note(version: StoredTable, written: Written, number = ++this.#count): number {
    this.#count = Math.max(this.#count, number);
    this.#numbers.set(version, number);
    this.#written.set(number, written);
    return number;
  }

  /** The texts of these versions and of all that they refer to. Others are forgotten. */
  keep(numbers: Iterable<number>): ReadonlyMap<number, string> {
    const kept = new Set(numbers);
    for (const number of kept) {
      const { base } = this.#written.get(number)!;
      // A set that grows while it is walked through is walked to its new end.
      if (base !== undefined) kept.add(base);
    }
    for (const number of this.#written.keys()) if (!kept.has(number)) this.#written.delete(number);
    return new Map([...this.#written].map(([number, { text }]) => [number, text]));
  }
}
