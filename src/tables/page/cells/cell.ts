// A cell, and what each kind of cells can do.

import type { Column, Row } from '../../table.ts';

/** By which a cell stays what it is when records are sorted anew or others add some. */
export type CellId = { readonly row: string; readonly column: string };

export type Cell = { readonly row: Row; readonly column: Column; readonly isLocked: boolean };

export type CellKind = {
  /** Writes what the cell shows. The element keeps what an earlier call made. Without it, the cell shows its text. */
  draw?(element: HTMLElement, cell: Cell): void;
  /**
   * Opens what changes the value, in the cell or beside it, after a click, F2 or a first letter. `typed` is that letter, or
   * '' for F2: a field that has the focus afterwards gets it by itself. It stores by `applyCellValue`. Without it, the cell
   * can't be changed.
   */
  edit?(element: HTMLElement, cell: Cell, typed?: string): void;
  /** A click into the cell begins to write. */
  readonly isText?: boolean;
  /** `edit` is for those, too, who may not change the cell: it shows more of it. */
  readonly isForReaders?: boolean;
};
