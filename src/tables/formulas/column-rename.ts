// Formulas name fields by their names, so a field is renamed together with every formula that reads it.

import type { Column, Table } from '../table.ts';

/** Renames the field in the table given. */
export function renameColumn(table: Table, id: string, name: string): void {
  const column = table.columns.find((column) => column.id === id);
  if (!column) throw new Error('Field no longer exists.');
  const old = column.name;
  if (name === old) return;
  const isNamed = isInFormulas(table, old);
  // Two fields of one name can be told apart again, as long as no formula means one of them.
  const isUnclear = ({ name: other }: Column): boolean => other === name || (isNamed && other === old);
  if (table.columns.some((other) => other !== column && isUnclear(other)))
    throw new Error('Use a unique field name before renaming formula references.');
  if (isNamed && name.includes('}')) throw new Error('Formulas refer to this field. Use a name without }.');
  for (const each of table.columns)
    if (each.type === 'formula' && each.formula) each.formula = renamed(each.formula, old, name);
  for (const row of table.rows)
    if (row.primaryCell?.mode === 'formula')
      row.primaryCell = { ...row.primaryCell, formula: renamed(row.primaryCell.formula, old, name) };
  column.name = name;
}

/** Whether a formula reads a field of this name. */
export function isInFormulas({ columns, rows }: Table, name: string): boolean {
  const own = rows.flatMap(({ primaryCell }) => (primaryCell?.mode === 'formula' ? primaryCell.formula : []));
  const formulas = [...columns.flatMap(({ formula }) => formula ?? []), ...own];
  return formulas.some((formula) => formula.match(parts)?.includes(`{${name}}`));
}

/** Of a formula: quoted texts, which may hold what looks like a reference, and references. */
const parts = /"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'|\{[^}]*\}/gs;

/** The formula with one reference under another name. */
const renamed = (formula: string, old: string, name: string): string =>
  withReferences(formula, (each) => (each === old ? name : each));

/** The formula with other names for what it reads. */
export const withReferences = (formula: string, rename: (name: string) => string): string =>
  formula.replace(parts, (part) => (part.startsWith('{') ? `{${rename(part.slice(1, -1))}}` : part));
