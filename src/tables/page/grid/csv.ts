// Tables as CSV files: the shown records out, new records in.

import { fileNameWith } from '../../../boards/archive.ts';
import { make } from '../../../page/elements.ts';
import { call, run } from '../../../page/results.ts';
import { withCalculationCache } from '../../formulas/calculation-scope.ts';
import type { Column, Table } from '../../table.ts';
import { pasteBlock } from '../../values/block-paste.ts';
import { encodeDelimited, parseDelimited } from '../../values/delimited-text.ts';
import { readNumber } from '../../values/values.ts';
import { display } from '../cells/display.ts';
import { typedValue } from '../cells/typed-value.ts';
import type { TableEntry } from '../chrome/block.ts';
import { shown } from '../state/records.ts';
import { isLocked, save, state, table } from '../state/tables.ts';
import { keepAdded } from '../state/view.ts';
import { cellReader } from './read-back.ts';

/**
 * In bytes, compared with the file's size before its content is read.
 */
const largest = 1_048_576;

/**
 * Entries are functions, so `isLocked()` is asked whenever the entry is made and not once at
 * loading.
 */
export const csvEntries: readonly TableEntry[] = [
  () => ({ label: 'Export visible rows', icon: 'download', run: exportRows }),
  () => ({ label: 'Import rows', icon: 'upload', run: chooseFile, isDisabled: isLocked() }),
];

export async function exportRows(): Promise<void> {
  if (!state?.table) throw new Error('Create a table on this board first.');
  const { rows, columns } = shown();
  // Cells go out as the texts the grid displays, not as stored values, and all of them are worked
  // out within one calculation cache.
  const texts = withCalculationCache(() => rows.map((row) => columns.map((column) => display(row, column))));
  const text = encodeDelimited([columns.map(({ name }) => name), ...texts], ',');
  await call(board.exportTable({ name: `${fileNameWith('-', table().name).trim() || 'Table'}.csv`, text }));
}

function chooseFile(): void {
  const field = make('input', { type: 'file', accept: '.csv', title: 'Import rows' });
  field.addEventListener(
    'change',
    run(async () => {
      const [file] = field.files!;
      if (!file) return;
      if (file.size > largest) throw new Error('Use a file smaller than 1 MB.');
      const text = await textOf(file);
      // A header that does not fit throws here, before `keepAdded` and `save`, so nothing of such
      // a file is stored.
      const changed = withCalculationCache(() => withRows(table(), text));
      keepAdded(table(), changed);
      await save(changed);
    }),
  );
  field.click();
}

/** Older spreadsheets write the letters of western Europe in one byte each. */
async function textOf(file: File): Promise<string> {
  const bytes = await file.arrayBuffer();
  try {
    // Without `fatal`, bytes that are no UTF-8 would quietly become replacement characters and the
    // fallback below would never run. A lone byte 0x80, for instance, throws here and is read as €
    // there.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}

/** Where commas stand between cells, 1.200 is a fraction, wherever the user lives. */
const plainFirst = (column: Column, text: string): string =>
  readNumber(text) === undefined ? typedValue(column, text) : text;

/** The table with the records of a file behind its own. The file's first line names the fields. */
function withRows(table: Table, text: string): Table {
  const isField = (header: string): boolean => table.columns.some(({ name }) => name === header);
  // Spreadsheets write semicolons between cells where numbers have commas.
  const [first = ''] = text.split(/[\r\n]/, 1);
  // The line "Name;Due" is no field as a whole, but both of its parts are, so semicolons separate
  // the cells. A field that is itself called "Name;Due" keeps the comma. Quotes around a name are
  // taken off just for this comparison.
  const isWritten = !isField(first) && first.split(';').every((name) => isField(name.replace(/^"(.*)"$/, '$1')));
  const [names, ...block] = parseDelimited(text, isWritten ? ';' : ',');
  if (!names || !block.length) throw new Error('Include a header row and at least one data row.');
  const ids = names.map((header) => {
    const named = table.columns.filter(({ name }) => name === header);
    // Two fields of the same name are refused like an unknown one, since nothing tells which of
    // them is meant.
    if (named.length !== 1) throw new Error(`CSV header must match one existing column: ${header}`);
    return named[0]!.id;
  });
  // A header that stands twice in the file gives the same id twice, which makes the set smaller
  // than the list.
  if (new Set(ids).size < ids.length) throw new Error('Duplicate CSV headers.');
  // With no record ids to write over and a start at 0, 0, each line of the block needs a record of
  // its own.
  return pasteBlock(
    table,
    [],
    ids,
    0,
    0,
    block,
    cellReader(table, state?.members, isWritten ? typedValue : plainFirst),
  );
}
