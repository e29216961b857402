// Copying cells to other programs and back: as text with a tab between fields and a line for each record.

import { readonlyTypes } from '../../field-types.ts';
import { withCalculationCache } from '../../formulas/calculation-scope.ts';
import { type Column, stored, type Value } from '../../table.ts';
import { pasteBlock } from '../../values/block-paste.ts';
import { encodeDelimited, parseDelimited } from '../../values/delimited-text.ts';
import { typedNumber } from '../../values/typed-number.ts';
import { display } from '../cells/display.ts';
import { shown } from '../state/records.ts';
import { bounds, type CellAt, clearCells } from '../state/selection.ts';
import { isBusy, place, save, state, table } from '../state/tables.ts';

const longest = 1_048_576;

/** What was copied last, with the values themselves: links, instants and the like are more than their texts. */
let copied:
  | { readonly from: string; readonly text: string; readonly cells: readonly (readonly CellAt[])[] }
  | undefined;

export function copyCells(event: ClipboardEvent): void {
  const at = bounds();
  if (!at) return;
  event.preventDefault();
  const { unfolded, columns } = shown();
  const across = columns.slice(at.left, at.right + 1);
  const cells = unfolded.slice(at.top, at.bottom + 1).map((row) => across.map((column) => ({ row, column })));
  const text = withCalculationCache(() =>
    encodeDelimited(cells.map((line) => line.map(({ row, column }) => display(row, column)))),
  );
  event.clipboardData!.setData('text/plain', text);
  copied = { from: place!.key, text, cells };
}

/** Is this text what was copied last from a table, on whichever board? */
export const isCopied = (text: string): boolean => copied?.text.trimEnd() === text.replaceAll('\r\n', '\n').trimEnd();

export async function cutCells(event: ClipboardEvent): Promise<void> {
  if (!bounds()) return;
  copyCells(event);
  await clearCells();
}

/** From the range's first cell on; records that are missing come at the end of the table. */
export async function pasteCells(event: ClipboardEvent): Promise<void> {
  const at = bounds();
  if (!at) return;
  event.preventDefault();
  if (state?.access === 'viewer' || isBusy()) return;
  const text = event.clipboardData!.getData('text/plain');
  if (!text) return;
  if (text.length > longest) throw new Error('Paste less than 1 MB at a time.');
  const { unfolded, columns } = shown();
  const [rows, fields] = [unfolded, columns].map((list) => list.map(({ id }) => id)) as [string[], string[]];
  // Records, people and media of another board are unknown here.
  const isOurs = isCopied(text);
  const known = isOurs && copied?.from === place!.key ? copied.cells : [];
  /** Where the value itself can be taken, since the field is of the same sort. */
  const valueFor = (y: number, x: number): Value | undefined => {
    const from = known[y]?.[x];
    const to = columns[at.left + x];
    if (!from || !to || plain.has(to.type) || !isAlike(from.column, to)) return undefined;
    return stored(from.row, from.column.id);
  };
  /** Spreadsheets copy numbers as they show them, and we copy them plain. */
  const textFor = (cell: string, x: number): string =>
    columns[at.left + x]?.type === 'number' && !isOurs ? typedNumber(cell) : cell;
  const block = parseDelimited(text);
  const texts = block.map((line, y) => line.map((cell, x) => (valueFor(y, x) === undefined ? textFor(cell, x) : '')));
  const pasted = pasteBlock(table(), rows, fields, at.top, at.left, texts, state?.members);
  const there = new Map(pasted.rows.map((row) => [row.id, row]));
  const added = pasted.rows.slice(table().rows.length);
  for (const [y, line] of block.entries())
    for (const x of line.keys()) {
      const value = valueFor(y, x);
      const row = there.get(rows[at.top + y] ?? '') ?? added[at.top + y - rows.length];
      if (value !== undefined && row) row.values[fields[at.left + x]!] = value;
    }
  await save(pasted);
}

const isAlike = (a: Column, b: Column): boolean =>
  a.type === b.type && a.targetBoard === b.targetBoard && a.targetTable === b.targetTable;

/** Their text says all; calculated ones are nobody's to write. */
const plain: ReadonlySet<Column['type']> = new Set<Column['type']>([
  ...(['text', 'longtext', 'number', 'duration', 'timecode', 'date', 'checkbox', 'choice'] as const),
  ...readonlyTypes,
]);
