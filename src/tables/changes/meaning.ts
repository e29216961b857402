// What two versions of a table mean by the names in them. Formulas name fields and records name options, so whoever
// renames one would seem to have changed all of these. While versions are compared, formulas hold ids, and an option has
// the name that it had in the version that both were made from.

import { optionTypes } from '../field-types.ts';
import { withReferences } from '../formulas/column-rename.ts';
import { type Column, type Row, type SavedView, stored, type Value } from '../table.ts';
import { storedViews } from '../views/saved-views.ts';
import type { ViewConfig, ViewFilter } from '../views/view-config.ts';
import type { StoredTable } from './requests.ts';

/** No field has a name that begins like this. */
const idMark = '\0';

/** The table with the ids of fields in its formulas. A name that means no field, or several, stays. */
export function withIds(table: StoredTable): StoredTable {
  const ids = new Map<string, string | undefined>();
  for (const { id, name } of table.columns) ids.set(name, ids.has(name) ? undefined : id);
  return inFormulas(table, (name) => {
    const id = ids.get(name);
    return id === undefined ? name : idMark + id;
  });
}

type Version = StoredTable | null | undefined;

/** The names of fields by their ids. Those of the first version count most. */
const namesIn = (versions: readonly Version[]): ReadonlyMap<string, string> =>
  new Map(
    versions.toReversed().flatMap((version) => (version?.columns ?? []).map(({ id, name }) => [id, name] as const)),
  );

/** The table with names in its formulas again. Fields that it has no more are called as in `others`. */
export function withNames(table: StoredTable, ...others: readonly Version[]): StoredTable {
  const names = namesIn([table, ...others]);
  return inFormulas(table, (name) => (name.startsWith(idMark) ? (names.get(name.slice(1)) ?? name.slice(1)) : name));
}

/** The same for anything that stands in a table. */
export function namedIn(value: unknown, versions: readonly Version[]): unknown {
  const text = JSON.stringify(value);
  if (!text?.includes('{\\u0000')) return value;
  const names = namesIn(versions);
  const nameOf = (id: string): string => JSON.stringify(names.get(id) ?? id).slice(1, -1);
  return JSON.parse(text.replace(/(?<=\{)\\u0000([^}]*)/g, (_, id: string) => nameOf(id)));
}

function inFormulas(table: StoredTable, rename: (name: string) => string): StoredTable {
  const columns = table.columns.map((column) =>
    column.formula ? { ...column, formula: withReferences(column.formula, rename) } : column,
  );
  const rows = table.rows.map((row) => {
    const { primaryCell } = row;
    if (primaryCell?.mode !== 'formula') return row;
    return { ...row, primaryCell: { ...primaryCell, formula: withReferences(primaryCell.formula, rename) } };
  });
  return { ...table, columns, rows };
}

/** By field, the new names of options by their old ones. */
export type Renames = ReadonlyMap<string, ReadonlyMap<string, string>>;

/** An option has another name if that stands in its very place, and records have gone along. Anything else removed it. */
export function renamesBetween(before: StoredTable, after: StoredTable): Renames {
  const found = new Map<string, ReadonlyMap<string, string>>();
  for (const { id, type, options: is = [] } of after.columns) {
    const old = before.columns.find((column) => column.id === id);
    if (!old || !optionTypes.has(type) || !optionTypes.has(old.type)) continue;
    const was = old.options ?? [];
    const names = was.flatMap((name, at) => {
      const next = is[at];
      const isOther = next !== undefined && !is.includes(name) && !was.includes(next);
      return isOther && isFollowed(before, after, id, name, next) ? [[name, next] as const] : [];
    });
    if (names.length) found.set(id, new Map(names));
  }
  return found;
}

function isFollowed(before: StoredTable, after: StoredTable, field: string, name: string, next: string): boolean {
  const holding = (table: StoredTable, option: string) =>
    table.rows.filter((row) => [stored(row, field)].flat().includes(option)).map(({ id }) => id);
  const [had, has] = [holding(before, name), new Set(holding(after, next))];
  return !had.length || had.some((id) => has.has(id)) || !after.rows.some(({ id }) => had.includes(id));
}

/** Where somebody else has removed the option, its new name is one of an option of its own. */
export const notRemoved = (renames: Renames, { columns }: StoredTable, theirs: Renames): Renames =>
  new Map(
    [...renames].map(([id, names]) => {
      const options = new Set(columns.find((column) => column.id === id)?.options);
      return [id, new Map([...names].filter(([name]) => options.has(name) || theirs.get(id)?.has(name)))];
    }),
  );

export const reversed = (renames: Renames): Renames =>
  new Map([...renames].map(([id, names]) => [id, new Map([...names].map(([old, next]) => [next, old]))]));

/** The table with other names for its options, wherever it has them. */
export function withOptions(table: StoredTable, renames: Renames): StoredTable {
  if (!renames.size) return table;
  const columns = table.columns.map((column): Column => {
    const names = renames.get(column.id);
    if (!names || !column.options) return column;
    const { options, colors, default: usual } = column;
    return {
      ...column,
      options: [...new Set(options.map((name) => names.get(name) ?? name))],
      ...(colors && {
        colors: Object.fromEntries(Object.entries(colors).map(([name, color]) => [names.get(name) ?? name, color])),
      }),
      ...(usual !== undefined && { default: names.get(usual) ?? usual }),
    };
  });
  const rows = table.rows.map((row): Row => {
    const changed = [...renames].flatMap(([id, names]) => {
      const value = Object.hasOwn(row.values, id) ? row.values[id] : undefined;
      const next = renamed(value, names);
      return next === value ? [] : [[id, next as Value] as const];
    });
    return changed.length ? { ...row, values: { ...row.values, ...Object.fromEntries(changed) } } : row;
  });
  return { ...table, columns, rows };
}

function renamed(value: Value | undefined, names: ReadonlyMap<string, string>): Value | undefined {
  if (typeof value === 'string') return names.get(value) ?? value;
  if (!Array.isArray(value) || !value.some((name) => names.has(name))) return value;
  return [...new Set(value.map((name) => names.get(name) ?? name))];
}

/** Conditions ask for the same options as before. */
export const renamedFilters = (filters: readonly ViewFilter[], renames: Renames): ViewFilter[] =>
  filters.map((filter) => {
    const names = renames.get(filter?.column);
    if (!names) return filter;
    const { value, values } = filter;
    return {
      ...filter,
      ...(value !== undefined && { value: names.get(value) ?? value }),
      ...(values && { values: values.map((name) => names.get(name) ?? name) }),
    };
  });

/** The same for saved views. */
export const renamedViews = (views: unknown, renames: Renames): SavedView[] =>
  storedViews(views).map((view) => {
    const { workflow, ...config } = view.config as ViewConfig;
    if (!workflow?.filters) return view;
    return {
      ...view,
      config: { ...config, workflow: { ...workflow, filters: renamedFilters(workflow.filters, renames) } },
    };
  });
