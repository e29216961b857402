// Brings together what two people made of the same table. Only values that both changed, each in another way, are
// left for the user to decide.

import { isList, isObject } from '../../model/reading.ts';
import { own, same } from '../../model/shared.ts';
import { holds } from '../field-types.ts';
import type { Column, Row, Section, Value } from '../table.ts';
import { plainValue } from '../values/values.ts';
import { hasSameRecords, isSameRecord } from './canonical-table.ts';
import { mergeEntries } from './list-merge.ts';
import { namedIn, notRemoved, renamesBetween, reversed, withIds, withNames, withOptions } from './meaning.ts';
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
  if (!base || !local || !remote) {
    const table = merged(base ?? undefined, local ?? undefined, remote ?? undefined, [], decide) as Version | undefined;
    return { table: table ?? null, conflicts };
  }
  const [was, here, there] = [base, local, remote].map(withIds) as [StoredTable, StoredTable, StoredTable];
  const [ours, theirs] = [
    notRemoved(renamesBetween(was, here), there, renamesBetween(was, there)),
    notRemoved(renamesBetween(was, there), here, renamesBetween(was, here)),
  ];
  const sides = new Sides(was, withOptions(here, reversed(ours)), withOptions(there, reversed(theirs)));
  const table = merged(was, sides.here, sides.there, [], decide, sides) as StoredTable;
  const whole = consistent(table, sides, preferLocal, decide);
  for (const [field, names] of ours)
    for (const [name, mine] of names) {
      const other = theirs.get(field)?.get(name);
      if (other !== undefined && other !== mine) decide(['columns', field, 'options', name], mine, other);
    }
  const [first, last] = preferLocal ? [ours, theirs] : [theirs, ours];
  const named = withOptions(withOptions(whole, first), last);
  const versions = [named, remote, local, base] as const;
  return {
    table: withNames(...versions),
    conflicts: conflicts.map((conflict) => {
      const [server, mine] = [conflict.server, conflict.mine].map((value) => namedIn(value, versions));
      return { ...conflict, server, mine };
    }),
  };
}

/** Three versions of a table, and what the program itself has written into records while somebody changed fields. */
class Sides {
  readonly base: StoredTable;
  readonly here: StoredTable;
  readonly there: StoredTable;
  /** Their cells hold several entries, each of which is a thing of its own. */
  readonly pictures: ReadonlySet<string>;

  constructor(base: StoredTable, here: StoredTable, there: StoredTable) {
    [this.base, this.here, this.there] = [base, here, there];
    const fields = [...here.columns, ...there.columns].filter(({ type }) => holds(type) === 'pictures');
    this.pictures = new Set(fields.map(({ id }) => id));
  }

  /** Whether somebody has done something to the record itself. */
  isTouched(row: Row, isMine: boolean): boolean {
    const before = this.base.rows.find(({ id }) => id === row.id);
    if (!before) return true;
    const { columns, sections = [] } = isMine ? this.here : this.there;
    const old = new Map(this.base.columns.map((column) => [column.id, column]));
    const now = new Map(columns.map((column) => [column.id, column]));
    const isKept = (id: string): boolean => old.get(id)?.type === now.get(id)?.type;
    const isByHand = ([id, value]: [string, Value]): boolean =>
      now.has(id) && value !== '' && (old.has(id) ? isKept(id) : !isUsual(value, now.get(id)!));
    const byHand = ({ values, sectionId, primaryCell, ...rest }: Row): Row => ({
      ...rest,
      ...(isKept(this.base.columns[0]!.id) && primaryCell && { primaryCell }),
      values: Object.fromEntries(Object.entries(values).filter(isByHand)),
      ...(sections.some(({ id }) => id === sectionId) && { sectionId: sectionId! }),
    });
    return !isSameRecord(byHand(before), byHand(row));
  }
}

const isUsual = (value: Value, { default: usual }: Column): boolean =>
  usual !== undefined && (value === usual || (isList(value) && value.length === 1 && value[0] === usual));

/** An absent value is `undefined`, here and in what comes back. */
function merged(
  base: unknown,
  local: unknown,
  remote: unknown,
  path: readonly string[],
  decide: Decide,
  sides?: Sides,
): unknown {
  const isRow = path.length === 2 && path[0] === 'rows';
  const isSame = path.length === 0 ? isSameWhole : isRow ? isSameRow : same;
  if (isSame(local, base)) return remote;
  if (isSame(remote, base) || isSame(local, remote)) return local;
  // Storage writes it.
  if (path.at(-1) === 'audit') return remote;
  // A record that nobody has touched goes with whoever deletes it.
  if (isRow && sides && base && !(local && remote) && !sides.isTouched((local ?? remote) as Row, !!local))
    return undefined;
  if (isEntries(path, sides) && [base ?? [], local ?? [], remote ?? []].every(isTexts))
    return mergeEntries(...([base ?? [], local ?? [], remote ?? []] as [string[], string[], string[]]));
  if (isWhole(base, local, remote, path)) return decide(path, local, remote);
  const within = (key: string) => [...path, key];
  if (isRecordList(local) && isRecordList(remote) && (base === undefined || isRecordList(base))) {
    const [before, here, there] = [byId(base ?? []), byId(local), byId(remote)];
    const found = new Map(
      [...new Set([...here.keys(), ...there.keys()])].map((id) => [
        id,
        merged(before.get(id), here.get(id), there.get(id), within(id), decide, sides),
      ]),
    );
    const isKept = (id: string) => found.get(id) !== undefined;
    return mergeEntries([...before.keys()], [...here.keys()], [...there.keys()], isKept).map((id) => found.get(id));
  }
  if (isObject(base) && isObject(local) && isObject(remote)) {
    const keys = new Set([base, local, remote].flatMap(Object.keys));
    const values = [...keys].map((key) =>
      merged(own(base, key), own(local, key), own(remote, key), within(key), decide, sides),
    );
    return Object.fromEntries([...keys].map((key, at) => [key, values[at]]).filter(([, value]) => value !== undefined));
  }
  return decide(path, local, remote);
}

/** Options of a field, and pictures of a record or a section. */
function isEntries([list, , key, field]: readonly string[], sides: Sides | undefined): boolean {
  if (list === 'columns') return key === 'options';
  if (list === 'sections') return key === 'images';
  return list === 'rows' && key === 'values' && !!sides?.pictures.has(field!);
}

const isTexts = (value: unknown): value is string[] =>
  isList(value) && value.every((entry) => typeof entry === 'string');

const isSameRow = (a: unknown, b: unknown): boolean => isSameRecord(a as Row | undefined, b as Row | undefined);

/** A table that was deleted and made again has other dates in its records, but is the same to its users. */
function isSameWhole(a: unknown, b: unknown): boolean {
  if (!isObject(a) || !isObject(b)) return a === b;
  const [one, other] = [a, b] as unknown as [StoredTable, StoredTable];
  return same({ ...one, rows: [] }, { ...other, rows: [] }) && hasSameRecords(one, other);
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

/**
 * The table without references to what only one side deleted. Words that would go with a field are a conflict. Fields that
 * the user's own values need come back if he wants them.
 */
function consistent(
  table: StoredTable,
  { base, here, there }: Sides,
  preferLocal: boolean,
  decide: Decide,
): StoredTable {
  const known = new Set(table.columns.map(({ id }) => id));
  const needed = new Set<string>();
  const [before, mine, theirs] = [base, here, there].map(
    ({ rows }) => new Map(rows.map((row) => [row.id, row.values])),
  );
  for (const { id, values } of table.rows)
    for (const [field, value] of Object.entries(values)) {
      if (known.has(field) || !plainValue(value)) continue;
      const column = [...here.columns, ...there.columns].find((column) => column.id === field);
      const [was, own, other] = [before, mine, theirs].map((rows) => rows!.get(id)?.[field]);
      if (same(value, was) || (was === undefined && column && isUsual(value, column))) continue;
      if (decide(['rows', id, 'values', field], own, other) !== undefined && preferLocal) needed.add(field);
    }
  const returning = here.columns.filter(({ id }) => needed.has(id));
  return withoutLost(returning.length > 0 ? { ...table, columns: [...table.columns, ...returning] } : table);
}

/** The table without references to fields, sections, options and pictures that it doesn't have. */
export function withoutLost(table: StoredTable): StoredTable {
  const columnIds = new Set(table.columns.map(({ id }) => id));
  const columns = table.columns.map(withoutLostOptions);
  const sections = table.sections && withoutLostParents(table.sections).map(withoutLostCover);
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

function withoutLostOptions(column: Column): Column {
  const { options, colors = {}, default: usual, ...rest } = column;
  const lost = [...Object.keys(colors), usual].filter((option) => option !== undefined && !options?.includes(option));
  if (!options || !lost.length) return column;
  const kept = Object.entries(colors).filter(([option]) => !lost.includes(option));
  return {
    ...{ ...rest, options, colors: Object.fromEntries(kept) },
    ...(usual !== undefined && !lost.includes(usual) && { default: usual }),
  };
}

function withoutLostCover(section: Section): Section {
  const { coverImage, ...rest } = section;
  return !coverImage || section.images?.includes(coverImage) ? section : rest;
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
