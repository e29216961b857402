// Several connected new tables at once, as the assistant asks for them. Nobody can know yet which ids they will get, so
// the request names its tables, fields and records by keys of its own: "@clients", "@clients.city", "@clients.c1".
// First everything gets its id, then all that is named by a key is linked by id. Keys are never stored.

import { demand, type Fields, fields, isList, isObject, isText } from '../../model/reading.ts';
import { holds, linkReadingTypes, readonlyTypes } from '../field-types.ts';
import { calculationIssues, issueKey } from '../formulas/calculation-issues.ts';
import { type Column, linkedIds, type Member, rowLimit, TABLE_LIMIT, type Table } from '../table.ts';
import { assertFieldConfig } from '../validation/field-settings.ts';
import { isFilled } from '../validation/refusal.ts';
import { validateTable } from '../validation/table-validation.ts';
import { blankTable, type TableSchema } from './catalog.ts';
import { proposeTable } from './table-proposal.ts';

/**
 * What a compiled batch hands back: complete tables rather than differences, together with the
 * keys that led to their ids.
 */
export type TableBatch = {
  /** The new tables by their ids. */
  readonly changes: Readonly<Record<string, Table & { id: string }>>;
  /** The ids behind all keys, so that a corrected batch can have the same ones. */
  readonly aliases: {
    readonly tables: Readonly<Record<string, string>>;
    readonly columns: Readonly<Record<string, string>>;
    readonly records: Readonly<Record<string, string>>;
  };
  readonly recordCount: number;
};

/** Existing tables, with their records if the batch links to them. */
type Known = TableSchema & Partial<Pick<Table, 'rows'>>;

/** Answers the id for "table:@key", "column:@key.key" or "record:@key.key". */
type NewId = (label: string) => string;

/**
 * What the envelope check vouches for. It has counted the columns and rows of each table but not
 * looked into them, so their entries still have to be read with care.
 */
type Request = { readonly tables: readonly Fields[]; readonly timeZone?: unknown };

/** Refuses a batch that is too large, before anything else is read of it. */
export function assertBatchEnvelope(request: unknown): asserts request is Request {
  const { tables } = fields(request);
  // `isList` has to come first, as the length of anything else means nothing. The size is that of
  // the request written as JSON, counted in characters.
  demand(
    isList(tables, 8) && tables.length > 0 && JSON.stringify(request).length <= 250_000,
    'Batch needs 1–8 new tables and at most 250 KB.',
  );
  // A table whose lists are missing or too long counts as infinitely many rows, so the one
  // comparison of the sum below refuses it too. Two tables of 600 rows give 1,200 and fail as
  // well.
  const sizes = tables.map((table) => {
    const { columns, rows } = fields(table);
    return isList(columns, 39) && isList(rows) ? rows.length : Infinity;
  });
  demand(
    sizes.reduce((sum, size) => sum + size, 0) <= rowLimit,
    'Batch supports 39 additional columns per table and 1,000 records total.',
  );
}

/**
 * Works in passes over all tables: ids, then fields, then records, then checks of the finished
 * whole. The first fault throws, so a result is returned only for a batch without one. Catalog
 * tables need their rows here if the batch links to their records.
 */
export function compileTableBatch(
  request: unknown,
  catalog: readonly Known[],
  members: readonly Member[],
  newId: NewId,
): TableBatch {
  // The casts to lists in `readTable` rely on this check, so it has to stay in front.
  assertBatchEnvelope(request);
  demand(catalog.length + request.tables.length <= TABLE_LIMIT, `Use at most ${TABLE_LIMIT} tables.`);
  // Shared by the passes: `readTable` fills these maps, `addFields` and `addRecords` look ids up
  // in them.
  const aliases: Aliases = { tables: new Map(), columns: new Map(), records: new Map() };
  // `readTable` adds each new name to this set, so it catches clashes within the batch as well as
  // with the catalog.
  const names = new Set(catalog.map(({ name }) => name.trim().toLowerCase()));
  // This must be finished for the last table before fields are added to the first, because a table
  // may refer to one declared after it.
  const drafts = request.tables.map((table) => readTable(table, request.timeZone, names, aliases, newId));
  const withFields = drafts.map((draft) => ({ ...draft, table: addFields(draft, aliases) }));
  const tables = withFields.map((draft) => addRecords(draft, catalog, aliases, members));

  // New tables may link to each other and to existing ones, so links are checked against both, and
  // not before the records of every new table are in place.
  const all = [...catalog, ...tables];
  for (const table of tables) for (const column of table.columns) checkLinks(table, column, all);
  const memberIds = new Set(members.map(({ id }) => id));
  for (const table of tables) validateTable(table, memberIds);
  // Faults that the catalog had before are left out, or an old broken formula elsewhere would
  // block every new batch.
  const known = new Set(calculationIssues(catalog).map(issueKey));
  const issue = calculationIssues(all).find((issue) => !known.has(issueKey(issue)));
  if (issue) throw new Error(issue.message);
  return {
    changes: Object.fromEntries(tables.map((table) => [table.id, table])),
    aliases: {
      tables: Object.fromEntries(aliases.tables),
      columns: Object.fromEntries(aliases.columns),
      records: Object.fromEntries(aliases.records),
    },
    recordCount: tables.reduce((sum, { rows }) => sum + rows.length, 0),
  };
}

type Aliases = { readonly [Kind in keyof TableBatch['aliases']]: Map<string, string> };

type NewTable = Table & { id: string };

/**
 * What the first pass knows of a table. `columns` and `rows` keep the order of the request, which
 * is how ids find their owners later.
 */
type Draft = {
  readonly alias: string;
  readonly table: NewTable;
  /** All but the primary one. */
  readonly columns: readonly Named[];
  readonly rows: readonly Named[];
};

type Named = { readonly id: string; readonly request: Fields };

const localKey = /^[\w-]{1,48}$/;

function aliasOf({ key }: Fields, around = '@'): string {
  demand(isText(key) && localKey.test(key), 'Use unique local keys of 1–48 letters, numbers, underscores or hyphens.');
  return around + key;
}

/** Gives everything in the table its id. */
function readTable(request: Fields, zone: unknown, names: Set<string>, aliases: Aliases, newId: NewId): Draft {
  const alias = aliasOf(request);
  demand(!aliases.tables.has(alias), `Duplicate table key: ${alias.slice(1)}`);
  const { name, timeZone } = request;
  // Length has no limit at this point; a name of 101 characters passes here and is refused later
  // with a sentence of its own.
  demand(
    isFilled(name, Infinity) && !names.has(name.trim().toLowerCase()),
    `Table already exists or has no name: ${name}. Inspect and use its stable ID instead of creating a duplicate.`,
  );
  names.add(name.trim().toLowerCase());
  // The zone of the table wins over that of the batch. An empty text counts as none and falls
  // through to the next.
  const table = blankTable(newId(`table:${alias}`), name, (timeZone || zone || 'UTC') as string);
  aliases.tables.set(alias, table.id);

  const primary = `${alias}.name`;
  // Set before any column is read, so the primary field can be referred to even if the request
  // does not declare it.
  aliases.columns.set(primary, 'name');
  const columns: Named[] = [];
  const keys = new Set<string>();
  const taken = new Set<string>();
  for (const column of (request['columns'] as unknown[]).map(fields)) {
    const { name, type, config = {} } = column;
    const key = aliasOf(column, `${alias}.`);
    demand(
      isFilled(name, Infinity) && !taken.has(name.toLowerCase()),
      `${table.name} / columns.name: Give each field one unique name; declare the primary Name field at most once.`,
    );
    taken.add(name.toLowerCase());
    // Settings are checked while they still hold aliases; `addFields` replaces these afterwards.
    assertFieldConfig(type, config, `${table.name} / ${name}`);
    demand(!keys.has(key), `Duplicate column key: ${key}`);
    keys.add(key);
    // A declared primary field gets no id and no entry in `columns`. Its key merely becomes one
    // more alias of `name`.
    if (name === 'Name') {
      demand(
        type === 'text' && Object.keys(fields(config)).length === 0,
        `${table.name} / Name: Primary Name text is automatic; omit it or declare plain text without settings.`,
      );
      aliases.columns.set(key, 'name');
      continue;
    }
    // Any other field with the key `name` would take the alias away from the primary one.
    demand(key !== primary, `Duplicate column key: ${key}; name is reserved for the primary Name field.`);
    const id = newId(`column:${key}`);
    aliases.columns.set(key, id);
    columns.push({ id, request: column });
  }
  const rows = (request['rows'] as unknown[]).map(fields).map((row): Named => {
    const key = aliasOf(row, `${alias}.`);
    demand(!aliases.records.has(key), `Duplicate record key: ${key}`);
    // Records get ids before their values are read, so a record can link to a later one or to
    // itself.
    const id = newId(`record:${key}`);
    aliases.records.set(key, id);
    return { id, request: row };
  });
  return { alias, table, columns, rows };
}

function addFields({ table, columns }: Draft, aliases: Aliases): NewTable {
  const actions = columns.map(({ request: { name, type, options, config } }) => {
    // `resolve` writes into these settings, so they are a copy and the request stays as it came.
    const settings: Record<string, unknown> = { ...fields(config) };
    demand(
      !settings['targetBoard'],
      'Batch creation supports same-board links only. Configure explicit cross-board grants separately.',
    );
    for (const key of ['targetTable', 'sourceTable']) resolve(settings, key, aliases.tables, 'table');
    for (const key of ['linkColumn', 'lookupColumn', 'sourceLinkColumn'])
      resolve(settings, key, aliases.columns, 'column');
    return { kind: 'table-column', name, fieldType: type, options, column: settings };
  });
  // Actions and ids are made from the same list, so the nth field gets the nth id.
  return proposeTable(table, actions, [], idsOf(columns)) as NewTable;
}

/** Puts an id in the place of an alias. Anything else is an id already. */
function resolve(settings: Record<string, unknown>, key: string, ids: ReadonlyMap<string, string>, kind: string) {
  const alias = settings[key];
  // A wrong id passes here without a word. `checkLinks` finds it later: `b` without the `@` ends
  // as an unavailable target table.
  if (!isText(alias) || !alias.startsWith('@')) return;
  const id = ids.get(alias);
  demand(id !== undefined, `Unknown ${kind} alias: ${alias}`);
  settings[key] = id;
}

function addRecords(
  { alias, table, rows }: Draft,
  catalog: readonly Known[],
  { columns: columnIds, records }: Aliases,
  members: readonly Member[],
): NewTable {
  // Fields of read-only types are left out first, so a value for one of them is refused like an
  // unknown name.
  const editable = table.columns.filter(({ type }) => !readonlyTypes.has(type));
  const fieldOf = (key: string, place: string): Column => {
    const own = key.startsWith('@') ? key : `${alias}.${key}`;
    // The primary field has the same id in every table.
    const id = own.startsWith(`${alias}.`) ? columnIds.get(own) : undefined;
    // One key may hit two fields, by the name of the first and the local key of the second. With
    // `x` named Y and `y` named x, the key `x` is ambiguous and refused.
    const [column, ...others] = editable.filter((column) => column.name === key || column.id === id);
    if (column && !others.length) return column;
    const names = editable.map(({ name }) => name).join(', ');
    throw new Error(
      `${place}.values.${key}: Choose an editable batch column: ${key}. Accepted display names: ${names}. Local column keys and @table.columnKey also work when unambiguous.`,
    );
  };
  // Empty values pass unchanged, and a single record becomes a list of one. An alias of a record
  // in the wrong table gets its id here too; `checkLinks` refuses it once all records exist.
  const linked = ({ targetTable }: Column, value: unknown): unknown => {
    if (value === undefined || value === null || value === '') return value;
    const existing = catalog.find(({ id }) => id === targetTable)?.rows;
    return (isList(value) ? value : [value]).map((record) => {
      const id = records.get(record as string) ?? existing?.find(({ id }) => id === record)?.id;
      return id ?? fail(`Unknown record alias: ${record}`);
    });
  };
  const actions = rows.map(({ request: { key, values } }) => {
    demand(isObject(values), 'Each record needs values keyed by exact column names.');
    const place = `${table.name} / ${key}`;
    // Kept by display name, however the field was addressed, so `x` and `X` for the same field are
    // noticed as duplicates.
    const cells = new Map<string, unknown>();
    for (const [name, value] of Object.entries(values)) {
      const column = fieldOf(name, place);
      demand(!cells.has(column.name), `${place}: Duplicate values for ${column.name}`);
      cells.set(column.name, holds(column.type) === 'records' ? linked(column, value) : value);
    }
    return { kind: 'table-row', values: Object.fromEntries(cells) };
  });
  return proposeTable(table, actions, members, idsOf(rows)) as NewTable;
}

/** One after the other: each action adds one thing. */
function idsOf(all: readonly Named[]): () => string {
  const ids = all.values();
  // There must be an entry for every call: one call too many finds no value and throws.
  return () => ids.next().value!.id;
}

/** Fields that read other tables must find there what they read. */
function checkLinks(table: NewTable, column: Column, all: readonly Known[]): void {
  const { type, linkColumn, lookupColumn, sourceTable, sourceLinkColumn, aggregate } = column;
  if (holds(type) !== 'records' && !linkReadingTypes.has(type)) return;
  const check = (holds: boolean, reason: string) => demand(holds, `${table.name} / ${column.name}: ${reason}`);
  const link = holds(type) === 'records' ? column : table.columns.find(({ id }) => id === linkColumn);
  // A record field points to its own target, a calculation with a source table to that one, and
  // any other calculation to where its link leads. A link without a target means the table itself.
  const targetId = (holds(type) !== 'records' && sourceTable) || link?.targetTable || table.id;
  const target =
    all.find(({ id }) => id === targetId) ?? fail(`${table.name} / ${column.name}: target table is unavailable.`);
  if (holds(type) === 'records') {
    // A catalog table that came without rows gives an empty set, so links to its records are
    // refused.
    const records = new Set(target.rows?.map(({ id }) => id));
    check(
      table.rows.every((row) => linkedIds(row, column).every((id) => records.has(id))),
      'referenced record is unavailable.',
    );
    return;
  }
  // A calculation goes either backwards from a source table or forwards through a record field of
  // its own table.
  check(!!sourceTable || (!!link && holds(link.type) === 'records'), 'choose a record-link field.');
  // Counting needs no field to read from; a lookup and the other rollups do.
  const readsValue = type === 'lookup' || (type === 'rollup' && aggregate !== 'count');
  check(!readsValue || target.columns.some(({ id }) => id === lookupColumn), 'source field is unavailable.');
  if (!sourceTable) return;
  const back = target.columns.find(({ id }) => id === sourceLinkColumn);
  check(
    !!back && holds(back.type) === 'records' && (back.targetTable || target.id) === table.id,
    'choose a reverse record-link field.',
  );
}

/**
 * Never returns, so it can stand behind `??` where an expression is needed.
 */
function fail(message: string): never {
  throw new Error(message);
}
