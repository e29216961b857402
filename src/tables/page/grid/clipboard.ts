// Copying cells to other programs and back: as text with a tab between fields and a line for each record.

import { withCalculationCache } from '../../formulas/calculation-scope.ts';
import { pasteBlock } from '../../values/block-paste.ts';
import { encodeDelimited, parseDelimited } from '../../values/delimited-text.ts';
import { display } from '../cells/display.ts';
import { shown } from '../state/records.ts';
import { bounds, clearCells } from '../state/selection.ts';
import { isBusy, save, state, table } from '../state/tables.ts';

const longest = 1_048_576;

export function copyCells(event: ClipboardEvent): void {
  const at = bounds();
  if (!at) return;
  event.preventDefault();
  const { unfolded, columns } = shown();
  const across = columns.slice(at.left, at.right + 1);
  const texts = withCalculationCache(() =>
    unfolded.slice(at.top, at.bottom + 1).map((row) => across.map((column) => display(row, column))),
  );
  event.clipboardData!.setData('text/plain', encodeDelimited(texts));
}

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
  await save(pasteBlock(table(), rows, fields, at.top, at.left, parseDelimited(text), state?.members));
}
