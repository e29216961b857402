// Brings together what two people made of the same table. Only values that both changed, each in another way, are
// left for the user to decide.

import { isList, isObject } from '../../model/reading.ts';
import type { Column, Row, Section } from '../table.ts';
import { hasSameRecords, isSameRecord } from './canonical-table.ts';
import type { StoredTable } from './requests.ts';

export type TableConflict = {
  /** From the table down to the value: "rows / <record id> / values / <field id>". Empty for the table itself. */
  path: string;
  /** What is stored, and what the user wants. Absent where it was deleted. */
  server?: unknown;
  mine?: unknown;
};

type Version = StoredTable | null;
type Decide = (path: readonly string[], mine: unknown, server: unknown) => unknown;

/**
 * What both made of `base`; null stands for no table. Where their changes collide, the value stays as it is stored, or
 * with `preferLocal` as it is here.
 */
export function mergeTableDraft(
  base: Version,
  local: Version,
  remote: Version,
  preferLocal = false,
): { table: Version; conflicts: TableConflict[] } {
  const conflicts: TableConflict[] = [];
  const decide: Decide = (path, mine, server) => {
    conflicts.push({ path: path.join(' / '), server, mine });
    return preferLocal ? mine : server;
  };
  const table = merged(base ?? undefined, local ?? undefined, remote ?? undefined, [], decide) as Version | undefined;
  return { table: table ? consistent(table, preferLocal ? local : null) : null, conflicts };
}

/** An absent value is `undefined`, here and in what comes back. */
function merged(base: unknown, local: unknown, remote: unknown, path: readonly string[], decide: Decide): unknown {
  const isSame = path.length === 0 ? isSameWhole : path.length === 2 && path[0] === 'rows' ? isSameRow : isSameValue;
  if (isSame(local, base)) return remote;
  if (isSame(remote, base) || isSame(local, remote)) return local;
  // Storage writes it.
  if (path.at(-1) === 'audit') return remote;
  if (isWhole(base, local, remote, path)) return decide(path, local, remote);
  const within = (key: string) => [...path, key];
  if (isRecordList(local) && isRecordList(remote) && (base === undefined || isRecordList(base))) {
    const [before, here, there] = [byId(base ?? []), byId(local), byId(remote)];
    return [...new Set([...here.keys(), ...there.keys()])]
      .map((id) => merged(before.get(id), here.get(id), there.get(id), within(id), decide))
      .filter((record) => record !== undefined);
  }
  if (isObject(base) && isObject(local) && isObject(remote)) {
    const keys = new Set([base, local, remote].flatMap(Object.keys));
    const values = [...keys].map((key) =>
      merged(own(base, key), own(local, key), own(remote, key), within(key), decide),
    );
    return Object.fromEntries([...keys].map((key, at) => [key, values[at]]).filter(([, value]) => value !== undefined));
  }
  return decide(path, local, remote);
}

const isSameValue = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b);

const isSameRow = (a: unknown, b: unknown): boolean => isSameRecord(a as Row | undefined, b as Row | undefined);

/** A table that was deleted and made again has other dates in its records, but is the same to its users. */
function isSameWhole(a: unknown, b: unknown): boolean {
  if (!isObject(a) || !isObject(b)) return a === b;
  const [one, other] = [a, b] as unknown as [StoredTable, StoredTable];
  return isSameValue({ ...one, rows: [] }, { ...other, rows: [] }) && hasSameRecords(one, other);
}

/** A mixture of two cells, say the start of one range with the end of another, is what nobody has written. */
function isWhole(base: unknown, local: unknown, remote: unknown, path: readonly string[]): boolean {
  const [list, , field] = path;
  if (list === 'rows') return field === 'primaryCell' || (field === 'values' && path.length === 4);
  const [was, mine, theirs] = [base, local, remote].map((column) => (column as Column | undefined)?.type);
  return list === 'columns' && path.length === 2 && mine !== theirs && mine !== was && theirs !== was;
}

type Records = readonly { readonly id: string }[];
const isRecordList = (value: unknown): value is Records =>
  isList(value) && value.every((entry) => isObject(entry) && typeof entry['id'] === 'string');
const byId = (records: Records) => new Map(records.map((record) => [record.id, record]));

const own = (record: object, key: string): unknown =>
  Object.hasOwn(record, key) ? (record as Record<string, unknown>)[key] : undefined;

/**
 * The table without references to what only one side deleted. Fields that the user's own values need come back from
 * `mine`.
 */
function consistent(table: StoredTable, mine: Version): StoredTable {
  const used = new Set(table.rows.flatMap(({ values }) => Object.keys(values)));
  for (const { id } of table.columns) used.delete(id);
  const returning = mine?.columns.filter(({ id }) => used.has(id)) ?? [];
  const columns = returning.length > 0 ? [...table.columns, ...returning] : table.columns;
  const columnIds = new Set(columns.map(({ id }) => id));
  const sections = table.sections && withoutLostParents(table.sections);
  const sectionIds = new Set(sections?.map(({ id }) => id));
  const rows = table.rows.map((row): Row => {
    const { values, sectionId, primaryCell, ...rest } = row;
    const isInSection = !sectionId || sectionIds.has(sectionId);
    const isBuilt = primaryCell?.mode !== 'builder' || primaryCell.columns.every((id) => columnIds.has(id));
    const isFilled = Object.keys(values).every((id) => columnIds.has(id));
    if (isInSection && isBuilt && isFilled) return row;
    return {
      ...rest,
      values: Object.fromEntries(Object.entries(values).filter(([id]) => columnIds.has(id))),
      ...(isInSection && sectionId !== undefined && { sectionId }),
      ...(isBuilt && primaryCell && { primaryCell }),
    };
  });
  return { ...table, columns, rows, ...(sections && { sections }) };
}

/** Sections whose parent has gone, or that now lie within themselves, come up to the top level. */
function withoutLostParents(sections: readonly Section[]): Section[] {
  const byId = new Map(sections.map((section) => [section.id, { ...section }]));
  for (const section of byId.values()) {
    const passed = new Set<string>();
    let above = section.parentId;
    while (above && above !== section.id && !passed.has(above)) {
      passed.add(above);
      above = byId.get(above)?.parentId;
    }
    if (above === section.id || !byId.has(section.parentId ?? section.id)) delete section.parentId;
  }
  return [...byId.values()];
}
