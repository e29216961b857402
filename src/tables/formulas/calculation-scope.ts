// What one paint of a table works out, kept until the paint ends: each cell once, each formula parsed once, and
// all within one budget. A scope must only span work on tables that don't change meanwhile.

import type { Column, Row, Table, Value } from '../table.ts';
import type { Formula } from './formula.ts';

/** In place of a value that could not be worked out. */
export class Failure {
  readonly error: Error;

  constructor(error: Error) {
    this.error = error;
  }
}

/** What the scope knows about one table object. Two copies of a table never share a cell. */
class TableScope {
  /** The fields by name; nothing where several have it. */
  readonly columns = new Map<string, Column | undefined>();
  /** Per record field: the records that link to an id. */
  readonly backlinks = new Map<Column, Map<string, Row[]>>();
  /** A record's cells stand in one list, each field at its place. */
  readonly #cells = new Map<Row, (Value | Failure | undefined)[]>();
  readonly #places = new Map<Column, number>();

  constructor(table: Table) {
    for (const column of table.columns) {
      this.#places.set(column, this.#places.size);
      this.columns.set(column.name, this.columns.has(column.name) ? undefined : column);
    }
  }

  cellsOf(row: Row): (Value | Failure | undefined)[] {
    let cells = this.#cells.get(row);
    if (!cells) this.#cells.set(row, (cells = new Array(this.#places.size)));
    return cells;
  }

  placeOf(column: Column): number {
    let place = this.#places.get(column);
    if (place === undefined) this.#places.set(column, (place = this.#places.size));
    return place;
  }
}

class Scope {
  steps = 0;
  /** By their text. One that can't be read isn't tried again. */
  readonly formulas = new Map<string, Formula | Failure>();
  readonly #tables = new Map<Table, TableScope>();
  /** Most of a paint reads one table. */
  #latest?: Table;
  #latestScope?: TableScope;

  of(table: Table): TableScope {
    if (this.#latest === table) return this.#latestScope!;
    let scope = this.#tables.get(table);
    if (!scope) this.#tables.set(table, (scope = new TableScope(table)));
    this.#latest = table;
    return (this.#latestScope = scope);
  }
}

let open: Scope | undefined;

/** Runs `work` in a fresh scope. */
export function withCalculationCache<Result>(work: () => Result): Result {
  const outer = open;
  open = new Scope();
  try {
    return work();
  } finally {
    open = outer;
  }
}

/** The scope of the work that is going on. */
export const openScope = (): Scope | undefined => open;
