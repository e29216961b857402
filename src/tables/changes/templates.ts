// Templates: the fields of a table without its records, to start another table with.

import { isolated } from '../../model/isolated.ts';
import type { Column, Table } from '../table.ts';
import type { Catalog } from './requests.ts';

export type TableTemplate = {
  readonly id: string;
  readonly name: string;
  /** The table that it was made from. */
  readonly sourceId: string;
  /** The board's tables as they were then: what is gone since is known by its name. */
  readonly targets: readonly Pick<Table & { id: string }, 'id' | 'name' | 'columns'>[];
  readonly columns: readonly Column[];
};

const templateLimit = 50;

/** What a template keeps of a field. Templates are compared by their texts, so the order counts. */
const kept = [
  ...(['imageAttachments', 'id', 'name', 'type', 'description', 'formula', 'fps', 'format', 'decimals'] as const),
  ...(['separator', 'currency', 'options', 'colors', 'colorize', 'default', 'targetBoard', 'linkColumn'] as const),
  ...(['lookupColumn', 'targetTable', 'multiple', 'sourceTable', 'sourceLinkColumn', 'aggregate'] as const),
];

const templateColumns = ({ columns }: Pick<Table, 'columns'>): Column[] =>
  columns.map(
    (column) =>
      structuredClone(
        Object.fromEntries(kept.flatMap((key) => (column[key] === undefined ? [] : [[key, column[key]]]))),
      ) as Column,
  );

/** The library with one more template, and that one. The same again changes nothing. */
export function addTemplate(
  library: readonly TableTemplate[],
  table: Table & { readonly id: string },
  name: unknown,
  { tables }: Pick<Catalog, 'tables'>,
): { library: readonly TableTemplate[]; template: TableTemplate } {
  if (typeof name !== 'string' || !name.trim() || name.length > 80)
    throw new Error('Choose a template name of 1–80 characters.');
  if (library.length >= templateLimit) throw new Error('Your template library is full (50 templates).');
  const columns = templateColumns(table);
  const named = library.filter((template) => template.name === name.trim());
  const [same] = named;
  if (same && named.length === 1 && JSON.stringify(same.columns) === JSON.stringify(columns))
    return { library, template: same };
  if (same)
    throw new Error(
      `A template named ${isolated(name.trim())} already exists with another definition. Choose another name or explicitly delete the old template.`,
    );
  const targets = tables.map(({ id, name, columns }) => structuredClone({ id, name, columns: columns as Column[] }));
  const template = { id: crypto.randomUUID(), name: name.trim(), sourceId: table.id, targets, columns };
  return { library: [...library, template], template };
}

/** The tables of its own board that it links to. */
export const linkTargets = ({ columns }: Pick<TableTemplate, 'columns'>): string[] => [
  ...new Set(
    columns.flatMap(({ targetBoard, targetTable, sourceTable }) =>
      [targetBoard ? undefined : targetTable, sourceTable].filter((id): id is string => !!id),
    ),
  ),
];

/** Its fields with other tables of the board in place of those that it names. */
export const withTargets = (columns: readonly Column[], places: ReadonlyMap<string, string>): Column[] =>
  columns.map((column) => {
    const { targetBoard, targetTable = '', sourceTable = '' } = column;
    const target = targetBoard ? undefined : places.get(targetTable);
    const source = places.get(sourceTable);
    return { ...column, ...(target && { targetTable: target }), ...(source && { sourceTable: source }) };
  });

/** Whether another board shares what a field links to. */
export const isShared = ({ targetBoard, targetTable }: Column, { referenceSources = [] }: Catalog): boolean =>
  referenceSources.some(({ sourceBoard, sourceTable }) => sourceBoard === targetBoard && sourceTable === targetTable);

export type Replacements = {
  /** New ids of tables and fields, by the old ones. */
  readonly tables?: Readonly<Record<string, string>>;
  readonly fields?: Readonly<Record<string, string>>;
};

/** An empty table as the template has it. Fails if it has records, or where a target is missing. */
export function templateSchema<Kept extends Table & { readonly id: string }>(
  template: TableTemplate,
  table: Kept,
  catalog: Catalog,
  { tables = {}, fields = {} }: Replacements = {},
): Kept {
  if (table.rows.length) throw new Error(`${isolated(table.name)}: Use templates only in a zero-record table.`);
  const places = new Map([[template.sourceId, table.id]]);
  for (const old of linkTargets(template)) {
    if (old === template.sourceId) continue;
    const next = Object.hasOwn(tables, old) ? tables[old]! : old;
    if (!catalog.tables.some(({ id }) => id === next)) {
      const name = template.targets.find(({ id }) => id === old)?.name ?? old;
      throw new Error(
        `Template target ${isolated(name)} is unavailable. Choose replacements.tables[${old}] from the current board; inspect template targets first.`,
      );
    }
    places.set(old, next);
  }
  for (const column of template.columns)
    if (column.targetBoard && !isShared(column, catalog))
      throw new Error(
        `Template shared target for ${isolated(column.name)} is unavailable. Use the native template picker to choose a permitted shared or local replacement.`,
      );
  const renamed = (id: string | undefined): string | undefined => (id && Object.hasOwn(fields, id) ? fields[id] : id);
  const columns = withTargets(structuredClone(template.columns), places).map((column) => ({
    ...column,
    ...(column.lookupColumn && { lookupColumn: renamed(column.lookupColumn)! }),
    ...(column.sourceLinkColumn && { sourceLinkColumn: renamed(column.sourceLinkColumn)! }),
  }));
  return { ...table, columns: withPrimary(columns, table), rows: [], savedViews: [] };
}

/** The first field keeps the id that the table's first field has; what looked it up here finds it there. */
export function withPrimary(columns: Column[], table: Table & { readonly id: string }): Column[] {
  const [first] = columns;
  const id = table.columns[0]?.id;
  if (!first || !id) return columns;
  const looksHere = ({ sourceTable, linkColumn }: Column): boolean => {
    if (sourceTable) return sourceTable === table.id;
    const link = columns.find((column) => column.id === linkColumn);
    return !!link && !link.targetBoard && (link.targetTable || table.id) === table.id;
  };
  return columns.map((column, at) => ({
    ...column,
    ...(at === 0 && { id }),
    ...(column.lookupColumn === first.id && looksHere(column) && { lookupColumn: id }),
  }));
}
