// Tables as CSV files: the shown records out, new records in.

import { fileNameWith } from '../../../boards/archive.ts';
import { make } from '../../../page/elements.ts';
import { call, run } from '../../../page/results.ts';
import { mediaTypes } from '../../field-types.ts';
import { withCalculationCache } from '../../formulas/calculation-scope.ts';
import type { Table } from '../../table.ts';
import { pasteBlock } from '../../values/block-paste.ts';
import { encodeDelimited, parseDelimited } from '../../values/delimited-text.ts';
import { display } from '../cells/display.ts';
import type { TableEntry } from '../chrome/side-actions.ts';
import { shown } from '../state/records.ts';
import { isLocked, save, state, table } from '../state/tables.ts';
import { readBack } from './read-back.ts';

const largest = 1_048_576;

export const csvEntries: readonly TableEntry[] = [
  () => ({ label: 'Export visible rows', icon: 'download', run: exportRows }),
  () => ({ label: 'Import rows', icon: 'upload', run: chooseFile, isDisabled: isLocked() }),
];

export async function exportRows(): Promise<void> {
  if (!state?.table) throw new Error('Create a table on this board first.');
  const { rows, columns } = shown();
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
      const text = await file.text();
      await save(withRows(table(), text));
    }),
  );
  field.click();
}

/** The table with the records of a file behind its own. The file's first line names the fields. */
function withRows(table: Table, text: string): Table {
  const [names, ...block] = parseDelimited(text.replace(/^\uFEFF/, ''), ',');
  if (!names || !block.length) throw new Error('Include a header row and at least one data row.');
  const ids = names.map((header) => {
    const named = table.columns.filter(({ name }) => name === header);
    if (named.length !== 1) throw new Error(`CSV header must match one existing column: ${header}`);
    return named[0]!.id;
  });
  if (new Set(ids).size < ids.length) throw new Error('Duplicate CSV headers.');
  const columns = ids.map((id) => table.columns.find((column) => column.id === id)!);
  const values = block.map((texts) => texts.map((text, at) => columns[at] && readBack(table, columns[at], text)));
  const isMedium = (at: number): boolean => !!columns[at] && mediaTypes.has(columns[at].type);
  const written = block.map((texts, row) =>
    texts.map((text, at) => {
      const value = values[row]![at];
      return value === undefined ? text : isMedium(at) ? '' : value;
    }),
  );
  const copy = pasteBlock(table, [], ids, 0, 0, written, state?.members);
  // Nobody types media into a cell.
  for (const [at, row] of copy.rows.slice(-block.length).entries())
    for (const [place, { id }] of columns.entries()) if (isMedium(place)) row.values[id] = values[at]![place] ?? '';
  return copy;
}
