// What the assistant may change in the fields, records and sections of one table, tried on a copy. Nothing is
// saved here, and much is left to the check that every table passes when it is.

import { type Fields, fields, isList, isObject, isText } from '../../model/reading.ts';
import type { TableKind } from '../assistant-actions.ts';
import { optionTypes, readonlyTypes } from '../field-types.ts';
import { deleteColumns } from '../formulas/column-delete.ts';
import { renameColumn } from '../formulas/column-rename.ts';
import { hasSection, moveSection } from '../records/sections.ts';
import {
  type Column,
  columnLimit,
  copyTable,
  type Member,
  type Row,
  rowLimit,
  type Section,
  sectionLimit,
  type Table,
} from '../table.ts';
import { assertFieldConfig } from '../validation/field-settings.ts';
import { isFilled } from '../validation/refusal.ts';
import { coerce } from '../values/cell-input.ts';

/** A change by its name. The fields come from outside, and none of them is trusted. */
export type TableAction = Fields & { readonly kind: string };

/** The table with the actions carried out in order, each on what the ones before it left. */
export function proposeTable(
  table: Table | undefined,
  actions: readonly TableAction[],
  members: readonly Member[] = [],
  newId: () => string = () => crypto.randomUUID(),
): Table {
  // Copied once, before the first action. The handlers write straight into this copy, so when one
  // throws halfway, the half-changed copy is dropped and the caller's table is as it was. Without
  // a table, the plan starts from a single text field and no records.
  const copy = copyTable(table ?? { name: 'Table', columns: [{ id: 'name', name: 'Name', type: 'text' }], rows: [] });
  for (const action of actions) {
    const { kind } = action;
    // Looks at own keys only; otherwise a kind such as "toString" would find a function inherited
    // from Object.
    if (!Object.hasOwn(changes, kind)) throw new Error('Apply table changes separately from canvas changes.');
    changes[kind as keyof typeof changes](copy, action, { members, newId });
  }
  return copy;
}

type Means = { readonly members: readonly Member[]; readonly newId: () => string };

/** Changes the table given. */
type Change = (table: Table, action: Fields, means: Means) => void;

/**
 * Typed by kind, so a kind added to `TableKind<'records'>` doesn't compile until it has a handler
 * here. The other handlers write into the table themselves; what `deleteColumns` returns is laid
 * over it.
 */
const changes: Readonly<Record<TableKind<'records'>, Change>> = {
  'table-column': addColumn,
  'table-row': addRow,
  'table-update-row': updateRow,
  'table-move-rows': moveRows,
  'table-reorder-sections': reorderSections,
  'table-delete-row': deleteRows,
  'table-update-column': updateColumn,
  'table-delete-column': (table, action) => Object.assign(table, deleteColumns(table, action)),
  'table-section': addSection,
  'table-update-section': updateSection,
  'table-delete-section': deleteSections,
  'table-settings': changeSettings,
};

function addColumn(
  table: Table,
  { name: given, fieldType: type, options, column: settings }: Fields,
  { newId }: Means,
) {
  // A name that isn't text becomes empty, so the comparison of names below can rely on a string.
  const name = isText(given) ? given.trim() : '';
  const place = `${table.name} / ${name}`;
  assertFieldConfig(type, settings, place);
  if (isNamed(table, name))
    throw new Error(
      `${place}: A column named ${name} already exists. Use table-update-column with its stable ID; the primary Name text field is automatic.`,
    );
  if (table.columns.length >= columnLimit) throw new Error(`Up to ${columnLimit} columns are supported.`);
  // The settings come first so that an `id`, `name` or `type` among them is overwritten.
  const column: Column = { ...(settings as Partial<Column>), id: newId(), name, type };
  // Options given on the action win over those among the settings. With neither, the list is
  // empty, so a field of such a type has a list from the start.
  if (optionTypes.has(type)) column.options = (options as Column['options']) ?? column.options ?? [];
  table.columns.push(column);
}

/**
 * Ignores upper and lower case. `except` leaves out the field being renamed, so "cost" can become
 * "Cost" without colliding with itself.
 */
function isNamed({ columns }: Table, name: string, except?: Column): boolean {
  return columns.some((column) => column !== except && column.name.toLowerCase() === name.toLowerCase());
}

/** The settings that one field type or another takes, and some that none does: those are refused by name. */
const columnSettings = new Set([
  'name',
  'description',
  'imageAttachments',
  'options',
  'default',
  'precision',
  'format',
  'currency',
  'fps',
  'expression',
  'targetBoard',
  'targetTable',
  'multiple',
  'sourceTable',
  'sourceLinkColumn',
  'aggregate',
  'lookupColumn',
  'formula',
  'decimals',
  'separator',
  'colors',
  'colorize',
  'targetColumn',
  'linkColumn',
  'colorOptions',
  'prefix',
  'suffix',
]);

/**
 * The type isn't among the settings allowed, so it can't be changed here. A null clears a setting,
 * except for the name.
 */
function updateColumn(table: Table, { id, column: patch }: Fields) {
  const column = table.columns.find((column) => column.id === id);
  if (!column || !isObject(patch) || !Object.keys(patch).every((key) => columnSettings.has(key)))
    throw new Error('Choose a current column and editable column settings.');
  const { name, ...settings } = patch;
  if (name === null) throw new Error('Column name cannot be cleared.');
  if (name !== undefined && !isText(name)) throw new Error('Choose a current column and editable column settings.');
  if (name && isNamed(table, name, column)) throw new Error('Column name already exists.');
  // Goes through `renameColumn` because formulas refer to fields by name and have to follow.
  if (name) renameColumn(table, column.id, name);
  else if (name !== undefined) column.name = name;
  // Only values being set are checked against the type, so a null can clear even a setting that
  // the type doesn't take. On a number field, a prefix of '€' is refused while a prefix of null
  // passes.
  const kept = Object.fromEntries(Object.entries(settings).filter(([, value]) => value !== null));
  assertFieldConfig(column.type, kept, `${table.name} / ${column.name}`);
  Object.assign(column, kept);
  for (const key of Object.keys(settings)) if (settings[key] === null) delete column[key as keyof Column];
}

/**
 * Finds fields by their exact name only, unlike `updateRow`, which also takes ids. The record
 * joins the table last, once all its values have been converted.
 */
function addRow(table: Table, { values, sectionId }: Fields, { members, newId }: Means) {
  if (table.rows.length >= rowLimit) throw new Error(`Up to ${rowLimit.toLocaleString('en')} rows are supported.`);
  const row: Row = { id: newId(), values: {} };
  for (const [name, value] of Object.entries(fields(values))) {
    const column = table.columns.find((column) => column.name === name);
    if (!column) throw new Error(`No column named ${name}`);
    row.values[column.id] = coerce(column, value, members);
  }
  if (isGiven(sectionId)) row.sectionId = sectionOf(table, sectionId);
  table.rows.push(row);
}

/**
 * An empty `values` object is enough to be accepted and changes nothing. An empty `sectionId`
 * takes the record out of its section.
 */
function updateRow(table: Table, { id, values, sectionId }: Fields, { members }: Means) {
  const row = table.rows.find((row) => row.id === id);
  if (!row || !(isGiven(values) || isGiven(sectionId)))
    throw new Error('Choose a current row and values or sectionId.');
  if (isGiven(sectionId)) row.sectionId = sectionOf(table, sectionId);
  for (const [key, value] of Object.entries(fields(values))) {
    const column = table.columns.find(({ id, name }) => id === key || name === key);
    if (!column || readonlyTypes.has(column.type)) throw new Error(`Choose an editable column: ${key}`);
    row.values[column.id] = coerce(column, value, members);
    // A record that builds its name from other fields would never show the new one.
    if (row.primaryCell && column === table.columns[0]) row.primaryCell = { mode: 'text' };
  }
}

function moveRows(table: Table, { ids, sectionId }: Fields) {
  // Records and section are both looked up before the first record is changed. Without a section
  // ID, the records leave their sections.
  const rows = chosen(table.rows, ids) ?? fail('Choose current row IDs.');
  const section = sectionOf(table, sectionId);
  for (const row of rows) row.sectionId = section;
}

function deleteRows(table: Table, { ids }: Fields) {
  // Holds the records themselves rather than their ids; `chosen` returns the very objects in
  // `table.rows`, so the filter can compare by identity.
  const gone = new Set(chosen(table.rows, ids) ?? fail('Choose current row IDs.'));
  table.rows = table.rows.filter((row) => !gone.has(row));
}

function addSection(table: Table, { name, color }: Fields, { newId }: Means) {
  if (!isFilled(name, Infinity)) throw new Error('Name the group.');
  // Puts the list on the table when there is none, so that the push below reaches it.
  const sections = (table.sections ??= []);
  if (sections.length >= sectionLimit) throw new Error('Up to 100 named groups.');
  sections.push({ id: newId(), name, ...(color ? { color: color as string } : {}) });
}

function updateSection(table: Table, { id, patch }: Fields) {
  const section = table.sections?.find((section) => section.id === id);
  const editable = ['name', 'description', 'color', 'parentId'];
  if (!section || !isObject(patch) || !Object.keys(patch).every((key) => editable.includes(key)))
    throw new Error('Choose a current named group and its details.');
  const { parentId, ...details } = patch;
  // The parent goes through `moveSection`, which refuses to put a section inside itself or its
  // children. The other details are simply written over the section.
  if (parentId !== undefined) moveSection(table, section.id, parentId as string | null);
  Object.assign(section, details);
}

function reorderSections(table: Table, { ids }: Fields) {
  const sections = table.sections ?? [];
  // Repeated ids have to be caught separately: with three sections, day, night, day has the right
  // length and would drop one of them. An empty list passes only when there are no sections.
  const order = isList(ids) && new Set(ids).size === ids.length && (chosen(sections, ids) ?? []);
  if (!order || order.length !== sections.length) throw new Error('Include every current section ID exactly once.');
  table.sections = order;
}

function deleteSections(table: Table, { ids }: Fields) {
  const gone = new Set(chosen(table.sections ?? [], ids) ?? fail('Choose current named groups.'));
  const goneIds = new Set([...gone].map(({ id }) => id));
  table.sections = table.sections!.filter((section) => !gone.has(section));
  // Children of a deleted section come up to the top level, even if that section had a parent of
  // its own. Its records stay in the table, without a section.
  for (const section of table.sections) if (goneIds.has(section.parentId!)) delete section.parentId;
  for (const row of table.rows) if (goneIds.has(row.sectionId!)) row.sectionId = '';
}

function changeSettings(table: Table, { name, timeZone }: Fields) {
  if (timeZone) table.timeZone = timeZone as string;
  // A time zone may come alone. In any other case a name is required, so an action with neither is
  // refused.
  if (timeZone && !isGiven(name)) return;
  if (!isFilled(name, 100)) throw new Error('Name the table.');
  table.name = name.trim();
}

/**
 * Empty text counts as given, which is how a record can be told to leave its section.
 */
function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}

/** What the ids name, in their order; nothing when there are none or one of them names nothing. */
function chosen<Named extends Row | Section>(all: readonly Named[], ids: unknown): Named[] | undefined {
  if (!isList(ids) || ids.length === 0) return undefined;
  const byId = new Map<unknown, Named>(all.map((each) => [each.id, each]));
  // An unknown id adds nothing, so the result comes out shorter than the ids: r1 and r9 with no r9
  // give one record for two ids, and so nothing. A repeated id yields the same object twice.
  const named = ids.flatMap((id) => byId.get(id) ?? []);
  return named.length === ids.length ? named : undefined;
}

/** The id given, or '' for no section. */
function sectionOf(table: Table, id: unknown): string {
  if (!id) return '';
  if (!isText(id) || !hasSection(table, id)) throw new Error('Choose a current section ID.');
  return id;
}

/**
 * A function, because `throw` can't stand to the right of `??`. Returning `never` leaves the type
 * of the left side as it is, without undefined.
 */
function fail(message: string): never {
  throw new Error(message);
}
