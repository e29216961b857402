// A change of tables, taken apart: each field, record, section, view and cell by itself. What can't be stored as a whole
// is stored as far as it can.

import { same } from '../../model/shared.ts';
import { readonlyTypes } from '../field-types.ts';
import { type Column, copyTable, fullTable, type Row, stored, type Table } from '../table.ts';
import { cellRule } from '../validation/cell-rules.ts';
import { cellText } from '../values/cell-values.ts';
import { plainValue } from '../values/values.ts';
import { isSameRecord } from './canonical-table.ts';
import { conflictTexts } from './conflict-text.ts';
import { mergeEntries } from './list-merge.ts';
import { withIds, withNames } from './meaning.ts';
import type { StoredTable } from './requests.ts';
import { withoutLost } from './table-merge.ts';

/**
 * By table id. In `before`, null or no entry means that there is no such table yet; in `wanted`,
 * null deletes it.
 */
type Versions = ReadonlyMap<string, StoredTable | null>;

/**
 * One change that can be made or left out by itself. An empty path stands for the table as such:
 * that it is created or deleted.
 */
export type Part = {
  readonly tableId: string;
  /** From the table down to what has changed. */
  readonly path: readonly string[];
  /** Parts that it makes no sense without, by their paths. */
  readonly needs: readonly string[];
  /** Changes the table given. */
  make(table: StoredTable): void;
};

/**
 * The joined path is what `needs` and the maps of reasons go by, so both must build it here. An
 * empty path gives ''.
 */
const nameOf = (path: readonly string[]): string => path.join(' / ');

/** What makes `wanted` of the tables `before`. Each comes after those that it needs. */
export function partsOf(before: Versions, wanted: Versions): Part[] {
  // Only tables in `wanted` are looked at. One that is in `before` alone counts as unchanged.
  return [...wanted].flatMap(([tableId, table]) => {
    const old = before.get(tableId) ?? null;
    // Deleting has nothing to make: `withParts` answers null for such a table as soon as its part
    // is among those given.
    if (!table) return old ? [{ tableId, path: [], needs: [], make: () => {} }] : [];
    // Formulas are compared with ids in them. Otherwise renaming one field would make a part of
    // every formula that names it.
    const from = old ? withIds(old) : blank(table);
    const parts = differences(from, withIds(table)).map((part) => ({ ...part, tableId }));
    if (old) return parts;
    // The part with the empty path creates the table. All others need it by its name '', so when
    // it is refused, they are refused with it.
    return [
      { tableId, path: [], needs: [], make: () => {} },
      ...parts.map((part) => ({ ...part, needs: ['', ...part.needs] })),
    ];
  });
}

/**
 * What a new table is compared with. It has the first field already, as plain text, so that field
 * becomes a part only if it has another type or further settings. The table must have at least one
 * field.
 */
const blank = ({ id, name, columns }: StoredTable): StoredTable => ({
  ...{ id, name },
  columns: [{ id: columns[0]!.id, name: columns[0]!.name, type: 'text' }],
  rows: [],
});

type Made = Omit<Part, 'tableId'>;

/**
 * The order matters: fields come before the cells that need them, and a record before its own
 * cells. `withParts` makes the parts in this order.
 */
function differences(from: StoredTable, to: StoredTable): Made[] {
  const settings = (['name', 'timeZone'] as const).filter((key) => !same(from[key], to[key]));
  const lists = (['columns', 'sections', 'savedViews'] as const).flatMap((list) => elements(list, from, to));
  return [
    ...settings.map(
      (key): Made => ({ path: [key], needs: [], make: (table) => void Object.assign(table, { [key]: to[key] }) }),
    ),
    ...lists,
    ...records(from, to),
  ];
}

type Element = { readonly id: string };

/**
 * A field, section or view is one part as a whole, even if only its name differs. Without a
 * counterpart in `to`, `element` is undefined and `put` takes the old one away.
 */
function elements(list: 'columns' | 'sections' | 'savedViews', from: StoredTable, to: StoredTable): Made[] {
  const [before, after] = [byId<Element>(from[list]), byId<Element>(to[list])];
  return [...new Set([...before.keys(), ...after.keys()])].flatMap((id): Made[] => {
    const [old, element] = [before.get(id), after.get(id)];
    // Lists are compared by id, so an element that has only moved makes no part. `arrange` sees to
    // the order.
    if (same(old, element)) return [];
    const isRetyped = list === 'columns' && old && element && (old as Column).type !== (element as Column).type;
    const make = (table: StoredTable): void => {
      put(table, list, id, element);
      // What stood in its cells was made to fit the new type.
      if (isRetyped) for (const row of table.rows) Object.assign(row, cellOf(to, row, id));
    };
    return [{ path: [list, id], needs: [], make }];
  });
}

/**
 * What to assign to a record when a field gets a new type: its other values as they are, and this
 * field's value from `to`, or none if it has none there. A record that `to` no longer has stays
 * untouched.
 */
function cellOf(to: StoredTable, row: Row, field: string): Partial<Row> {
  const next = to.rows.find(({ id }) => id === row.id);
  if (!next) return {};
  const { [field]: _, ...others } = row.values;
  const value = Object.hasOwn(next.values, field) ? { [field]: next.values[field]! } : {};
  return { values: { ...others, ...value }, ...(next.primaryCell && { primaryCell: next.primaryCell }) };
}

function records(from: StoredTable, to: StoredTable): Made[] {
  const [before, after] = [byId(from.rows), byId(to.rows)];
  const gone = [...before.keys()].filter((id) => !after.has(id));
  const made = to.rows.flatMap((row): Made[] => {
    const old = before.get(row.id);
    if (isSameRecord(old, row)) return [];
    const path = ['rows', row.id];
    // `audit` is left out here and below, so a difference in it makes no part of its own.
    const { id, values, audit: _, ...rest } = row;
    const was: Partial<Row> = old ?? { values: {} };
    // Keys of both versions are compared. One that only the old record has is found too, and `set`
    // then deletes it.
    const keys = (Object.keys({ ...was, ...rest }) as (keyof typeof rest)[]).filter(
      (key) => !['id', 'values', 'audit'].includes(key) && !same(was[key], rest[key]),
    );
    const cells = Object.keys({ ...was.values, ...values }).filter((field) => !same(was.values![field], values[field]));
    // Only a new record is a part that its cells depend on. With an old one, each cell can be
    // stored without the others.
    const needed = old ? [] : [nameOf(path)];
    // The record is looked up when the change is made, because each trial works on another copy of
    // the table. If it isn't there, nothing happens.
    const inRow = (change: (row: Row) => void) => (table: StoredTable) => {
      const found = table.rows.find((other) => other.id === id);
      if (found) change(found);
    };
    // A new record starts with empty values, and its cells follow as parts. The object is made
    // anew for each trial, since cells are written into it. A cell also names its field as needed,
    // which matters only if a part for that field was refused.
    return [
      ...(old
        ? []
        : [{ path, needs: [], make: (table: StoredTable) => put(table, 'rows', id, { id, values: {} } as Row) }]),
      ...keys.map((key) => ({
        ...{ path: [...path, key], needs: needed },
        make: inRow((found) => set(found as Record<string, unknown>, key, rest[key])),
      })),
      ...cells.map((field) => ({
        ...{ path: [...path, 'values', field], needs: [...needed, nameOf(['columns', field])] },
        make: inRow((found) => set(found.values, field, values[field])),
      })),
    ];
  });
  // Removed records come first, so that the room they leave counts when new ones are tried.
  return [
    ...gone.map((id) => ({ path: ['rows', id], needs: [], make: (table: StoredTable) => put(table, 'rows', id) })),
    ...made,
  ];
}

/**
 * An undefined value removes the key instead of staying behind as a key without a value.
 */
function set(record: Record<string, unknown>, key: string, value: unknown): void {
  if (value === undefined) delete record[key];
  else record[key] = value;
}

/**
 * A list that the table doesn't have counts as empty. Of two elements with the same id, the last
 * one counts.
 */
const byId = <E extends Element>(list: readonly E[] = []): ReadonlyMap<string, E> =>
  new Map(list.map((element) => [element.id, element]));

/** Without an element, the one of this id goes. */
function put(
  table: StoredTable,
  list: 'columns' | 'sections' | 'savedViews' | 'rows',
  id: string,
  element?: Element,
): void {
  const elements: Element[] = (table[list] ??= []);
  const at = elements.findIndex((each) => each.id === id);
  // An element that is there is replaced in its place, and a new one goes to the end. The copy
  // keeps later changes to its own keys out of `wanted`.
  if (element) elements.splice(at < 0 ? elements.length : at, at < 0 ? 0 : 1, { ...element });
  else if (at >= 0) elements.splice(at, 1);
}

/** The tables with some of the parts alone. */
export function withParts(before: Versions, wanted: Versions, parts: readonly Part[]): Map<string, StoredTable | null> {
  const result = new Map<string, StoredTable | null>();
  for (const [id, to] of wanted) {
    const old = before.get(id) ?? null;
    const own = parts.filter(({ tableId }) => tableId === id);
    // No parts of its own leave a table as it was, which is null for a new one. A deletion among
    // the parts gives null; a refused deletion keeps the old table.
    if (!to || !own.length) {
      result.set(id, own.length ? null : old);
      continue;
    }
    // Each call starts from a copy, because `make` changes the table it gets. It must be the same
    // starting point that `partsOf` compared with, including the ids in formulas.
    const table = copyTable(old ? withIds(old) : blank(to)) as StoredTable;
    for (const part of own) part.make(table);
    for (const list of ['columns', 'sections', 'savedViews', 'rows'] as const) arrange(table, list, old, to);
    // Names return to the formulas last. For fields that the table doesn't have, they are taken
    // from `old` first and then from `to`.
    result.set(id, withNames(withoutLost(table), old, to));
  }
  return result;
}

function arrange(
  table: StoredTable,
  list: 'columns' | 'sections' | 'savedViews' | 'rows',
  old: StoredTable | null,
  to: StoredTable,
): void {
  const found = byId<Element>(table[list]);
  const ids = (version: Table | null) => (version?.[list] ?? []).map(({ id }) => id);
  const order = mergeEntries(ids(old), ids(to), ids(old), (id) => found.has(id));
  // A list that the table doesn't have isn't added, not even as an empty one.
  if (table[list]) Object.assign(table, { [list]: order.map((id) => found.get(id)!) });
}

/** What has no place in the tables as they are now. */
export type Unfit = {
  /** Where it was to be, in names. */
  readonly place: string;
  /** The user's own words in it; empty where there were none. */
  readonly words: string;
  readonly reason: string;
};

/** Everybody may be in a field of people, as far as it can be told here. */
const anybody = { has: () => true } as unknown as ReadonlySet<string>;

/** Cells whose fields take no such value. To find hundreds of them by trying would take its time. */
function misfitsIn(wanted: Versions): ReadonlySet<string> {
  const found = new Set<string>();
  for (const [id, table] of wanted) {
    // The first field is left out here; its values are left to the check.
    for (const column of table?.columns.slice(1) ?? []) {
      const { read } = cellRule(column, anybody);
      for (const row of table!.rows) {
        const value = stored(row, column.id);
        // Empty cells are no misfits, whatever the field. For others, `read` answers undefined if
        // the field can't take the value.
        const isMisfit = value !== undefined && value !== null && value !== '' && read(value) === undefined;
        if (isMisfit) found.add(keyOf(id, nameOf(['rows', row.id, 'values', column.id])));
      }
    }
  }
  return found;
}

const outdated = 'It no longer fits the table, which others have changed meanwhile.';

type Refusal = { readonly part: Part; readonly reason: string };

/** As much of the change as passes the check, which fails with a reason. Most changes pass whole. */
export async function fitting(
  before: Versions,
  wanted: Versions,
  check: (changes: Versions) => Promise<void>,
): Promise<{ changes: Versions; unfit: Unfit[] }> {
  /** Why there is no room for another record. To try each of a long file would take its time. */
  let full: string | undefined;
  // Turns the check into an answer: undefined if it passes, otherwise the reason. `isOne` says
  // that a single part was added to what had already passed.
  const reasonOf = (changes: Versions, isOne = false): Promise<string | undefined> =>
    check(changes).then(
      () => undefined,
      (error: Error & { isUnread?: true; status?: number }) => {
        // This error is no verdict on the change, so it ends the whole attempt instead of refusing
        // a part.
        if (error.isUnread) throw error;
        // Only a single part shows that there is no room left. A group may be too large while some
        // of it would still fit.
        if (isOne && (error.status === 413 || error.message === fullTable)) full = error.message;
        // Each side was valid by itself.
        return error.message.includes('Invalid value.') ? outdated : error.message;
      },
    );
  if ((await reasonOf(wanted)) === undefined) return { changes: wanted, unfit: [] };
  const taken: Part[] = [];
  const refused: Refusal[] = [];
  const reasons = new Map<string, string>();
  const refuse = (part: Part, reason: string): void => {
    refused.push({ part, reason });
    reasons.set(keyOf(part.tableId, nameOf(part.path)), reason);
  };
  // Tries a group together with all that was taken before, and halves it if it fails. In the test,
  // 900 records with two cells each are 2,700 parts. Groups of 2,700, 1,350, 675 and 337 fail, and
  // 168 parts, which are 56 records, pass.
  const take = async (parts: readonly Part[]): Promise<void> => {
    // Goes through the parts in order and notes each refusal at once, so that cells later in the
    // same group fall with their record and cost no check.
    const possible = parts.filter((part) => {
      const isRecord = part.path[0] === 'rows' && part.path.length === 2;
      const needed = part.needs.map((name) => reasons.get(keyOf(part.tableId, name))).find(Boolean);
      const reason = needed ?? (isRecord ? full : undefined);
      if (reason) refuse(part, reason);
      return !reason;
    });
    if (!possible.length) return;
    const reason = await reasonOf(withParts(before, wanted, [...taken, ...possible]), possible.length === 1);
    if (reason === undefined) taken.push(...possible);
    else if (possible.length === 1) refuse(possible[0]!, reason);
    else {
      // Five parts become two and three. The first half has to be settled before the second is
      // tried, which builds on what was taken and on the reasons found.
      const half = possible.length >> 1;
      await take(possible.slice(0, half));
      await take(possible.slice(half));
    }
  };
  // Misfits are sorted out beforehand, since each one scattered through a long file would cause a
  // series of halvings of its own.
  const misfits = misfitsIn(wanted);
  await take(
    partsOf(before, wanted).filter((part) => {
      const isMisfit = misfits.has(keyOf(part.tableId, nameOf(part.path)));
      if (isMisfit) refuse(part, outdated);
      return !isMisfit;
    }),
  );
  // This needs no further check: `taken` grows only by groups that passed together with all that
  // was in it.
  return { changes: withParts(before, wanted, taken), unfit: listed(refused, before, wanted) };
}

/** The same for all of the change. */
export const unfitting = (before: Versions, wanted: Versions, reason: string): Unfit[] =>
  listed(
    partsOf(before, wanted).map((part) => ({ part, reason })),
    before,
    wanted,
  );

/**
 * The table's id belongs to the key because parts of different tables can have the same path, such
 * as `name`.
 */
const keyOf = (tableId: string, name: string): string => `${tableId} ${name}`;

/** A record, say, together with what stands in it. */
function listed(refused: readonly Refusal[], before: Versions, wanted: Versions): Unfit[] {
  const roots = new Map<string, Refusal & { readonly words: Set<string> }>();
  const known = new Set(refused.map(({ part }) => keyOf(part.tableId, nameOf(part.path))));
  for (const { part, reason } of refused) {
    // The first needed part that was refused too gathers the words of this one. A refused record
    // with two cells is thus one entry, and a refused new table is one entry for all that it
    // holds.
    const needed = part.needs.find((name) => known.has(keyOf(part.tableId, name)));
    const key = keyOf(part.tableId, needed ?? nameOf(part.path));
    const root = roots.get(key) ?? { part, reason, words: new Set() };
    roots.set(key, root);
    for (const text of wordsOf(part, before, wanted)) root.words.add(text);
  }
  return [...new Set(refused.map(({ part }) => part.tableId))].flatMap((tableId) => {
    // Places are looked up table by table, and `places` is read by the same index as `own`.
    const own = [...roots.values()].filter(({ part }) => part.tableId === tableId);
    const table = wanted.get(tableId) ?? before.get(tableId);
    const paths = own.map(({ part }) => ({ path: nameOf(part.path), tableId }));
    const places = conflictTexts(paths, table ? [table] : [], []);
    return own.map(({ reason, words }, at) => ({
      place: places[at]!.place,
      words: [...words].filter(Boolean).join('\n'),
      reason,
    }));
  });
}

/** What the user has written himself in a part. What a field puts into every record isn't his. */
function wordsOf({ tableId, path }: Part, before: Versions, wanted: Versions): string[] {
  const [old, table] = [before.get(tableId), wanted.get(tableId)];
  // A deletion holds no words of the user.
  if (!table) return [];
  const [list, id, key, field] = path;
  if (list !== 'rows') {
    // Paths without an id, such as that of the table itself or of its name, are read from the
    // table as a whole.
    const element = (version: Table | null | undefined): unknown =>
      id === undefined ? version : byId<Element>(version?.[list as 'columns']).get(id);
    // Texts that the old version had are left out. If an option was added to a field, only that
    // option is listed, not the field's name.
    const known = new Set(textsIn(element(old)));
    return textsIn(element(table)).filter((text) => !known.has(text));
  }
  const row = table.rows.find((row) => row.id === id);
  // Only cells have words here. The part for a new record itself gives none, as its cells bring
  // their own.
  const column = key === 'values' && table.columns.find((column) => column.id === field);
  if (!row || !column) return [];
  const text = readonlyTypes.has(column.type) ? plainValue(stored(row, column.id)) : cellText(table, row, column);
  return text === column.default ? [] : [text];
}

/**
 * Reads tables, fields, sections and views alike, taking whichever of these texts they have.
 * Without an element, the list is empty.
 */
const textsIn = (element: unknown): string[] => {
  const { name, description, formula, options = [] } = (element ?? {}) as Partial<Column>;
  return [name, description, formula, ...options].filter((text) => text !== undefined);
};
