// Formulas name fields by their names, so a field is renamed together with every formula that reads it.

import type { Table } from '../table.ts';

/** Renames the field in the table given. */
export function renameColumn(table: Table, id: string, name: string): void {
  const column = table.columns.find((column) => column.id === id);
  if (!column) throw new Error('Field no longer exists.');
  const old = column.name;
  if (name === old) return;
  if (table.columns.some((other) => other !== column && (other.name === name || other.name === old)))
    throw new Error('Use a unique field name before renaming formula references.');
  if (name.includes('}') && formulasOf(table).some((formula) => renamed(formula, old, name) !== formula))
    throw new Error('Formulas refer to this field. Use a name without }.');
  for (const each of table.columns)
    if (each.type === 'formula' && each.formula) each.formula = renamed(each.formula, old, name);
  for (const row of table.rows)
    if (row.primaryCell?.mode === 'formula')
      row.primaryCell = { ...row.primaryCell, formula: renamed(row.primaryCell.formula, old, name) };
  column.name = name;
}

function formulasOf(table: Table): string[] {
  const own = table.rows.flatMap(({ primaryCell }) => (primaryCell?.mode === 'formula' ? primaryCell.formula : []));
  return [...table.columns.flatMap(({ formula }) => formula ?? []), ...own];
}

/** The formula with one reference under another name. Quoted texts keep what looks like one. */
function renamed(formula: string, old: string, name: string): string {
  return formula.replace(/"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'|\{[^}]*\}/gs, (part) =>
    part === `{${old}}` ? `{${name}}` : part,
  );
}
