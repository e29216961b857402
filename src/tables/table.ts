// A project table: typed fields (columns), records (rows), nested sections and saved views, in one JSON
// document that is stored, sent and compared whole. `validateTable` in table-validation.ts is the law.
// Records may be edited in place on a copy (`copyTable`); what stands in a cell is only ever replaced.

import type { FieldType } from './field-types.ts';

export const numberFormats = ['number', 'currency', 'percent'] as const;
export const aggregates = ['count', 'sum', 'minimum', 'maximum', 'average'] as const;
export type Aggregate = (typeof aggregates)[number];

/** The most tables of one board. */
export const TABLE_LIMIT = 32;
/** The largest table, in bytes of its JSON text as UTF-8. */
export const TABLE_BYTES = 1_900_000;
export const columnLimit = 40;
export const rowLimit = 1000;
export const fullTable = `This table already has ${rowLimit.toLocaleString('en')} records.`;
export const sectionLimit = 100;
export const cellTextLimit = 10_000;

export type Table = {
  /** Absent in a draft that was never stored. */
  id?: string;
  name: string;
  /** An IANA name; absent means UTC. */
  timeZone?: string;
  /** The first is the primary field: it names the record, and is a text or a formula. */
  columns: Column[];
  rows: Row[];
  /** In display order; `parentId` makes them a tree. */
  sections?: Section[];
  /** Not validated with the table: read them with `storedViews`. */
  savedViews?: SavedView[];
  /** On a copy of another board's table: people appear through `displayValues` only. */
  shared?: boolean;
};

export type Column = {
  id: string;
  name: string;
  type: FieldType;
  description?: string;
  /** number */
  format?: (typeof numberFormats)[number];
  decimals?: number;
  separator?: boolean;
  currency?: string;
  /** choice and multi */
  options?: readonly string[];
  colors?: Readonly<Record<string, string>>;
  colorize?: boolean;
  default?: string;
  /** timecode */
  fps?: number;
  /** formula */
  formula?: string;
  /** record: the table itself when neither is given */
  targetTable?: string;
  targetBoard?: string;
  multiple?: boolean;
  /** lookup, count and rollup: the record field that they read through */
  linkColumn?: string;
  lookupColumn?: string;
  /** rollup over the records of another table that link here */
  sourceTable?: string;
  sourceLinkColumn?: string;
  aggregate?: Aggregate;
  /** photos: true makes it an image and attachment field */
  imageAttachments?: boolean;
};

export type Row = {
  id: string;
  /**
   * By column id. Absent, null and '' are the empty cell. Read single cells with `stored`. An asset cell names an
   * item of the board, not its file.
   */
  values: Record<string, Value>;
  primaryCell?: PrimaryCell;
  /** Objects of the board that belong to the record. */
  links?: readonly BoardLink[];
  /** '' means unsectioned, as absent does. */
  sectionId?: string;
  color?: string;
  versions?: readonly Version[];
  /** Written by storage. */
  audit?: { readonly [Entry in 'created' | 'modified' | 'createdBy' | 'modifiedBy']?: string | number };
  displayValues?: Readonly<Record<string, string>>;
};

/** How one record fills its primary field, where that differs from the field's own way. */
export type PrimaryCell =
  | { readonly mode: 'text' }
  | { readonly mode: 'formula'; readonly formula: string }
  | { readonly mode: 'builder'; readonly columns: readonly string[]; readonly separator?: string };

export type Section = {
  id: string;
  name: string;
  description?: string;
  color?: string;
  /** Absent at the top level, never ''. */
  parentId?: string;
  images?: readonly string[];
  coverImage?: string;
};

export type SavedView = {
  id: string;
  name: string;
  description: string;
  scope: 'team' | 'personal';
  ownerId: string;
  locked: boolean;
  config: object;
};

export type BoardLink = { readonly id: string; readonly kind: 'item' | 'group' | 'annotation' };
export const isSameLink = (a: BoardLink, b: BoardLink): boolean => a.id === b.id && a.kind === b.kind;
export type Version = {
  /** The board item and its file. */
  readonly itemId: string;
  readonly assetId: string;
  readonly name: string;
  readonly number: number;
  readonly createdAt: number;
  readonly source?: Source;
};

/** What a cell holds or works out to. */
export type Value = string | number | boolean | null | Link | Range | Source | readonly Value[];
export type Link = { readonly url: string; readonly label: string };
/** Both calendar dates or both instants. */
export type Range = { readonly start: string; readonly end: string };
export type Source =
  | { readonly provider: 'quillfen'; readonly itemId: string; readonly assetId: string; readonly name: string }
  | { readonly provider: 'dropbox' | 'google' | 'frameio'; readonly url: string };

export type Member = { readonly id: string; readonly name: string };

/** Whether `value` can be the id of a table, field, record or section. "constructor" can. */
export function validId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9-]{1,64}$/.test(value);
}

/** The stored value of one cell. */
export function stored(row: Row, columnId: string): Value | undefined {
  return own(row.values, columnId);
}

/** What a record kept by ids holds itself. Every object inherits a function called "constructor". */
export function own<Item>(record: Readonly<Record<string, Item>> | undefined, id: string): Item | undefined {
  const item = record?.[id];
  return typeof item === 'function' ? undefined : item;
}

/** The ids that a cell of a record field holds. */
export function linkedIds(row: Row, column: Column): readonly string[] {
  const ids = stored(row, column.id);
  return Array.isArray(ids) ? ids : [];
}

/** A copy whose records can be edited without touching the table. */
export function copyTable(table: Table): Table {
  const copy = {
    ...table,
    columns: table.columns.map((column) => ({ ...column })),
    rows: table.rows.map((row) => ({ ...row, values: { ...row.values } })),
  };
  if (table.sections) copy.sections = table.sections.map((section) => ({ ...section }));
  if (table.savedViews) copy.savedViews = [...table.savedViews];
  return copy;
}
