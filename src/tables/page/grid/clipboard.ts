// Copying cells to other programs and back: as text with a tab between fields and a line for each record.

import { copiedNumber } from '../../../page/typed.ts';
import { holds, readonlyTypes } from '../../field-types.ts';
import { withCalculationCache } from '../../formulas/calculation-scope.ts';
import { type Column, stored } from '../../table.ts';
import { pasteBlock } from '../../values/block-paste.ts';
import { cellResult } from '../../values/cell-values.ts';
import { encodeDelimited, parseDelimited } from '../../values/delimited-text.ts';
import { readNumber } from '../../values/values.ts';
import { display } from '../cells/display.ts';
import { dropRefused } from '../cells/refused.ts';
import { writtenValue } from '../cells/typed-value.ts';
import { shown } from '../state/records.ts';
import { bounds, type CellAt, clearCells } from '../state/selection.ts';
import { isBusy, place, save, state, stepped, table } from '../state/tables.ts';
import { keepAdded } from '../state/view.ts';
import { cellReader } from './read-back.ts';

const longest = 1_048_576;

type Copied = {
  readonly from: string;
  readonly text: string;
  readonly texts: readonly (readonly string[])[];
  readonly cells: readonly (readonly CellAt[])[];
};

/** What was copied last, with the values themselves: links, instants and the like are more than their texts. */
let copied: Copied | undefined;

export function copyCells(event: ClipboardEvent): void {
  if (!bounds()) return;
  event.preventDefault();
  copied = selected();
  event.clipboardData!.setData('text/plain', copied.text);
}

function selected(): Copied {
  const at = bounds();
  const { unfolded, columns } = shown();
  const across = at ? columns.slice(at.left, at.right + 1) : [];
  const cells = (at ? unfolded.slice(at.top, at.bottom + 1) : []).map((row) =>
    across.map((column) => ({ row, column })),
  );
  return withCalculationCache(() => {
    const texts = cells.map((line) => line.map(({ row, column }) => display(row, column)));
    const written = texts.map((line, y) =>
      line.map((text, x) => {
        const { row, column } = cells[y]![x]!;
        const isNumber = typeof cellResult(table(), row, column) === 'number' && readNumber(text) !== undefined;
        return isNumber ? copiedNumber(text) : text;
      }),
    );
    return { from: place!.key, text: encodeDelimited(written), texts, cells };
  });
}

export async function cutCells(event: ClipboardEvent): Promise<void> {
  if (!bounds()) return;
  copyCells(event);
  await clearCells();
}

/** Whether it brings cells that were copied here, on whatever board. */
export function isCopiedHere({ clipboardData }: ClipboardEvent): boolean {
  const text = clipboardData!.getData('text/plain').replaceAll('\r\n', '\n');
  // An empty cell leaves nothing there at all.
  return copied?.text === text && (!!text || !clipboardData!.types.length);
}

/** One cell that was copied here is written into a field as its user would: the clipboard has quotes, and plain numbers. */
export function pasteWritten(field: HTMLElement, column: Column): void {
  field.addEventListener('paste', (event) => {
    const [[text, ...more] = [], ...lines] = (isCopiedHere(event) && copied?.texts) || [];
    if (event.defaultPrevented || text === undefined || more.length || lines.length) return;
    event.preventDefault();
    document.execCommand('insertText', false, writtenValue(column, text));
  });
}

/** From the range's first cell on; records that are missing come at the end of the table. */
export async function pasteCells(event: ClipboardEvent): Promise<void> {
  if (!bounds()) return;
  event.preventDefault();
  const text = event.clipboardData!.getData('text/plain');
  const ours = isCopiedHere(event) && copied;
  await stepped();
  if (ours) await paste(ours.texts, ours);
  else if (text.length > longest) throw new Error('Paste less than 1 MB at a time.');
  else if (text) await paste(parseDelimited(text));
}

async function paste(copies: Copied['texts'], ours?: Copied): Promise<void> {
  const at = bounds();
  if (!at || state?.access === 'viewer' || isBusy()) return;
  const { unfolded, columns } = shown();
  const [rows, fields] = [unfolded, columns].map((list) => list.map(({ id }) => id)) as [string[], string[]];
  // Records, people and media of another board are unknown here.
  const known = ours?.from === place!.key ? ours.cells : [];
  // Our own texts are plain; spreadsheets copy numbers and dates as they show them.
  const read = cellReader(table(), state?.members, ours ? (_, text) => text : undefined);
  const pasted = withCalculationCache(() =>
    pasteBlock(table(), rows, fields, at.top, at.left, copies, (to, text, y, x) => {
      const from = known[y]?.[x];
      const value = from && !isPlain(to) && isAlike(from.column, to) ? stored(from.row, from.column.id) : undefined;
      // A name may be made of other fields.
      const isTaken = value !== undefined && (holds(to.type) !== 'text' || value === text);
      return isTaken ? value : read(to, text, y, x);
    }),
  );
  const row = (y: number): string => rows[at.top + y] ?? '';
  dropRefused(copies.flatMap((line, y) => line.map((_, x) => ({ row: row(y), column: fields[at.left + x]! }))));
  keepAdded(table(), pasted);
  await save(pasted);
}

const isAlike = (a: Column, b: Column): boolean =>
  a.type === b.type &&
  a.targetBoard === b.targetBoard &&
  a.targetTable === b.targetTable &&
  (holds(a.type) !== 'choices' || !!a.options?.every((option) => b.options?.includes(option)));

/** Their text says all; calculated ones are nobody's to write. */
const isPlain = ({ type }: Column): boolean =>
  readonlyTypes.has(type) || ['number', 'seconds', 'timecode', 'day', 'tick', 'choice'].includes(holds(type));
