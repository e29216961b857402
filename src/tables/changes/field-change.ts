// A field that is added, or gets other settings, and what that does to the records.

import { holds } from '../field-types.ts';
import { isInFormulas, renameColumn } from '../formulas/column-rename.ts';
import { type Column, copyTable, type Row, stored, type Table } from '../table.ts';
import { cellText } from '../values/cell-values.ts';
import { isList } from '../values/values.ts';

/** Whether records hold options that the field, as it is to be, doesn't have. */
export const losesOptions = ({ rows }: Table, { id, options = [] }: Column): boolean =>
  rows.some((row) => {
    const value = stored(row, id);
    return (isList(value) ? value : [value]).some((option) => option && !options.includes(option as string));
  });

/** Whether formulas could no longer tell which field they mean, if a new one had this name. */
export const isAmbiguous = (table: Table, name: string): boolean =>
  table.columns.some((column) => column.name === name) && isInFormulas(table, name);

/** The table with a new field, last or at a place; every record gets its default. */
export function withNewField<Kept extends Table>(table: Kept, field: Column, at = table.columns.length): Kept {
  const copy = copyTable(table) as Kept;
  copy.columns.splice(at, 0, field);
  if (field.default)
    for (const row of copy.rows)
      row.values[field.id] = holds(field.type) === 'choices' ? [field.default] : field.default;
  return copy;
}

/** The table with other settings of a field. Formulas that read it follow its name. Fails with the reason. */
export function withField<Kept extends Table>(table: Kept, field: Column): Kept {
  const copy = copyTable(table) as Kept;
  const before = table.columns.find(({ id }) => id === field.id);
  renameColumn(copy, field.id, field.name);
  const at = copy.columns.findIndex(({ id }) => id === field.id);
  const { formula } = copy.columns[at]!;
  // Its own formula may have been rewritten, too.
  copy.columns[at] = formula && field.formula === before?.formula ? { ...field, formula } : field;
  if (at === 0) namedBy(copy, table);
  return copy;
}

/** Records are named by the new formula, or keep what the old one had made. */
function namedBy(copy: Table, before: Table): void {
  const { id, type, formula } = copy.columns[0]!;
  const old = before.columns[0]!;
  // Otherwise a new description would cost the names that were typed in place of the formula.
  if (type === old.type && formula === old.formula) return;
  for (const [at, row] of copy.rows.entries()) {
    const was = before.rows[at]!;
    if (type === 'formula') {
      delete row.values[id];
      if (follows(was, old)) row.primaryCell = { mode: 'formula', formula: formula! };
    } else if (!row.primaryCell) row.values[id] = cellText(before, was, old);
  }
}

/** Whether the record's name is typed or made by the field's formula, and not in a way of its own. */
const follows = ({ primaryCell: mode }: Row, { formula }: Column): boolean =>
  mode?.mode === 'text' || (mode?.mode === 'formula' && mode.formula === formula);
