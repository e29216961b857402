// The records of a table as validation reads them: first each record, then every cell by its field's rule.

import { isColor } from '../../model/colors.ts';
import { isolated, pathOf } from '../../model/isolated.ts';
import { fields, isObject, isText } from '../../model/reading.ts';
import { formulaLimit } from '../formulas/formula.ts';
import {
  type BoardLink,
  type Column,
  type PrimaryCell,
  type Row,
  type Section,
  stored,
  type Version,
  validId,
} from '../table.ts';
import { cellRule, readSource, textRule } from './cell-rules.ts';
import { isFilled, refuse } from './refusal.ts';

type Schema = { name: string; columns: readonly Column[]; sections: readonly Section[] };
type Refuse = () => never;

/**
 * Works in two passes: readRecords first checks and copies every record, then each cell is read by
 * the rule of its column. The rules are made once per column and shared by all records, at the
 * same index as the column.
 */
export function readRows(rows: readonly unknown[], table: Schema, members: ReadonlySet<string>): Row[] {
  const read = readRecords(rows, table);
  const rules = table.columns.map((column) => cellRule(column, members));
  for (const row of read)
    for (let index = 0; index < table.columns.length; index++) {
      const column = table.columns[index]!;
      const value = stored(row, column.id);
      // An empty cell passes in every type, even those whose rule refuses all values, and stays in
      // the record as it was given.
      if (isEmpty(value)) continue;
      // A record whose primary cell is in text mode may hold typed text in the first field, even
      // where that field is a formula and its own rule would refuse it.
      const rule = index === 0 && row.primaryCell?.mode === 'text' ? textRule : rules[index]!;
      const accepted = rule.read(value);
      if (accepted === undefined)
        refuse(`${pathOf(table.name, column.name)} / record ${row.id}`, rule.property, rule.reason);
      // Most rules hand back the same value; those for moments and sources may return another
      // form, such as 10:00+02:00 as 08:00 in UTC. The write goes to the copy that readRecords
      // made, not to the input.
      if (accepted !== value) row.values[column.id] = accepted;
    }
  return read;
}

function readRecords(rows: readonly unknown[], table: Schema): Row[] {
  const taken = new Set<unknown>();
  const columnIds = new Set(table.columns.map(({ id }) => id));
  const sectionIds = new Set<unknown>(table.sections.map(({ id }) => id));
  return rows.map((input, position) => {
    const row = fields(input);
    const { id, values, sectionId, color } = row;
    // The written type matters: with it, TypeScript knows that a call ends the path and narrows id
    // and values afterwards. A record without an id is named by its position, counted from zero.
    const refuseRow: Refuse = () => refuse(`${isolated(table.name)} / record ${id || position}`);
    if (!validId(id) || taken.has(id) || !isObject(values)) refuseRow();
    taken.add(id);
    // Copies one level only: lists and objects within the cells are still those of the input.
    // Parts not picked up below, such as audit, are dropped.
    const read: Row = { id, values: { ...(values as Row['values']) } };
    if (!isEmpty(row['primaryCell'])) read.primaryCell = readPrimaryCell(row['primaryCell'], table.columns, refuseRow);
    if (!isEmpty(row['links'])) read.links = readLinks(row['links'], refuseRow);
    if (!isEmpty(sectionId) && !sectionIds.has(sectionId)) refuseRow();
    // '' says that the record left its section.
    if (typeof sectionId === 'string') read.sectionId = sectionId;
    if (!isEmpty(color) && !isColor(color)) refuseRow();
    if (color) read.color = color as string;
    // Asks a set of ids, so a key like "constructor" isn't taken for a field. Values left from a
    // field that is gone refuse the record.
    for (const key of Object.keys(values)) if (!columnIds.has(key)) refuseRow();
    if (!isEmpty(row['versions'])) read.versions = readVersions(row['versions'], refuseRow);
    return read;
  });
}

/**
 * Zero, false and an empty list are not empty, so they still have to meet a rule.
 */
function isEmpty(value: unknown): boolean {
  return value === undefined || value === null || value === '';
}

/**
 * The first column is split off, because a name built from other fields can't include itself.
 */
function readPrimaryCell(cell: unknown, [, ...others]: readonly Column[], refuseRow: Refuse): PrimaryCell {
  const { mode, formula, columns, separator } = fields(cell);
  if (mode === 'text') return { mode };
  if (mode === 'formula' && isFilled(formula, formulaLimit)) return { mode, formula };
  const joins = isEmpty(separator) || ['_', '-', ' ', '.'].includes(separator as string);
  // A formula mode with a blank or overlong formula also ends here, since its mode isn't builder.
  if (mode !== 'builder' || !joins || !Array.isArray(columns) || columns.length > 40) refuseRow();
  if (!columns.every((id) => others.some((column) => column.id === id))) refuseRow();
  // An empty separator is kept as text, while null or undefined leaves the setting out.
  return typeof separator === 'string' ? { mode, columns, separator } : { mode, columns };
}

function readLinks(links: unknown, refuseRow: Refuse): BoardLink[] {
  if (!Array.isArray(links) || links.length > 100) refuseRow();
  const taken = new Set<string>();
  return links.map((link) => {
    const { id, kind } = fields(link);
    if (!validId(id) || (kind !== 'item' && kind !== 'group' && kind !== 'annotation')) refuseRow();
    // The same id may occur once per kind: an item "a" and a group "a" can stand together.
    if (taken.has(`${kind} ${id}`)) refuseRow();
    taken.add(`${kind} ${id}`);
    return { id, kind };
  });
}

function readVersions(versions: unknown, refuseRow: Refuse): Version[] {
  if (!Array.isArray(versions) || versions.length > 100) refuseRow();
  return versions.map((version) => {
    const { itemId, assetId, name, number, createdAt, source } = fields(version);
    if (!validId(itemId) || !validId(assetId) || !isText(name, 300)) refuseRow();
    if (!Number.isSafeInteger(number) || Number(number) < 1 || !Number.isFinite(createdAt)) refuseRow();
    const read = { itemId, assetId, name, number: Number(number), createdAt: Number(createdAt) };
    if (isEmpty(source)) return read;
    const origin = readSource(source);
    // A source that is given but can't be read refuses the whole record, rather than being dropped
    // from the version.
    return origin ? { ...read, source: origin } : refuseRow();
  });
}
