// Texts that their cells couldn't take. They stay there, marked, until they are mended or something else is written, however
// far the user has gone on meanwhile.

import type { Column, Row, Value } from '../../table.ts';
import { stored } from '../../table.ts';
import { plainValue } from '../../values/values.ts';
import { place, table } from '../state/tables.ts';
import type { CellId } from './cell.ts';

type Refused = {
  readonly text: string;
  readonly reason: string;
  readonly type: Column['type'];
  /** What the cell has held meanwhile. */
  readonly value: Value | undefined;
  /** Takes it out of the cell, if that is in the page. */
  readonly drop: () => void;
};

const texts = new Map<string, Refused>();
/** Copies of a board have the same records. */
const keyOf = ({ row, column }: CellId): string => [place!.key, table().id, row, column].join(' ');

export const keepRefused = (row: Row, column: Column, text: string, reason: string, drop: () => void): void =>
  void texts.set(keyOf({ row: row.id, column: column.id }), {
    ...{ text, reason, drop, type: column.type },
    value: stored(row, column.id),
  });

/** The text that waits in this cell, unless the cell has got another value. */
export function refusedIn(row: Row, column: Column): Refused | undefined {
  const cell = { row: row.id, column: column.id };
  const found = texts.get(keyOf(cell));
  if (!found) return undefined;
  if (found.type === column.type && plainValue(found.value) === plainValue(stored(row, column.id))) return found;
  dropRefused([cell]);
  return undefined;
}

/** Something else has been written there. */
export function dropRefused(cells: readonly CellId[]): void {
  for (const key of cells.map(keyOf)) {
    const found = texts.get(key);
    texts.delete(key);
    found?.drop();
  }
}
