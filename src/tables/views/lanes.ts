// The lanes of a kanban board: one for each option of a choice field, or for each person, and what moving cards and
// editing lanes does to the table. Functions that change a table are meant for copies.

import { holds, laneTypes, summaryTypes } from '../field-types.ts';
import { type Column, type Member, type Row, stored, type Table } from '../table.ts';
import { plainValue } from '../values/values.ts';
import type { ViewOptions } from './view-config.ts';

export const laneLimit = 50;

/** '' is the lane of records without a value. */
export type Lane = { readonly value: string; readonly name: string };

export const laneOf = (row: Row, field: Column): string => plainValue(stored(row, field.id));

/** The field that the lanes stand for: the chosen one, else the first choice field, else the first person field. */
export function laneField({ columns }: Pick<Table, 'columns'>, { statusColumn }: ViewOptions): Column | undefined {
  const fields = columns.filter(({ type }) => laneTypes.has(type));
  return (
    fields.find(({ id }) => id === statusColumn) ?? fields.find(({ type }) => holds(type) === 'choice') ?? fields[0]
  );
}

export function lanesOf(
  { rows }: Table,
  field: Column,
  members: readonly Member[] = [],
  nameOf: (id: string) => string | undefined = () => undefined,
): Lane[] {
  if (holds(field.type) === 'choice')
    return ['', ...(field.options ?? [])].map((value) => ({ value, name: value || 'No value' }));
  const known = new Set(['', ...members.map(({ id }) => id)]);
  // People who have left the board keep their records.
  const others = new Set(rows.map((row) => laneOf(row, field)).filter((id) => !known.has(id)));
  return [
    { value: '', name: 'Unassigned' },
    ...members.map(({ id, name }) => ({ value: id, name })),
    ...[...others].map((value) => ({ value, name: nameOf(value) ?? 'Member' })),
  ];
}

/** Moves records into a lane, before another record or to the end of the table. Without `reorders` each keeps its place. */
export function moveCards(
  table: Table,
  ids: readonly string[],
  fieldId: string,
  value: string,
  { beforeId, reorders = true }: { beforeId?: string | undefined; reorders?: boolean } = {},
): void {
  const moved = table.rows.filter(({ id }) => ids.includes(id));
  for (const row of moved) row.values[fieldId] = value;
  if (!reorders) return;
  const rest = table.rows.filter((row) => !moved.includes(row));
  const at = rest.findIndex(({ id }) => id === beforeId);
  table.rows = rest.toSpliced(at < 0 ? rest.length : at, 0, ...moved);
}

const choiceField = ({ columns }: Table, id: string): Column => {
  const field = columns.find((column) => column.id === id && holds(column.type) === 'choice');
  if (!field) throw new Error('This field no longer exists.');
  return field;
};

/** A name that is there already changes nothing. */
export function addLane(table: Table, fieldId: string, name: string): void {
  const field = choiceField(table, fieldId);
  const { options = [] } = field;
  if (!options.includes(name) && options.length < laneLimit) field.options = [...options, name];
}

/** The records, the colour and the default follow. A name that is there already changes nothing. */
export function renameLane(table: Table, fieldId: string, old: string, name: string): void {
  const field = choiceField(table, fieldId);
  const { options = [], colors = {} } = field;
  if (!options.includes(old) || options.includes(name)) return;
  field.options = options.map((option) => (option === old ? name : option));
  if (field.default === old) field.default = name;
  if (Object.hasOwn(colors, old)) {
    const { [old]: color, ...others } = colors;
    field.colors = { ...others, [name]: color! };
  }
  for (const row of table.rows) if (laneOf(row, field) === old) row.values[fieldId] = name;
}

/** Its records stay, without a value. */
export function removeLane(table: Table, fieldId: string, name: string): void {
  const field = choiceField(table, fieldId);
  field.options = (field.options ?? []).filter((option) => option !== name);
  if (field.colors) {
    const { [name]: _, ...others } = field.colors;
    field.colors = others;
  }
  if (field.default === name) delete field.default;
  for (const row of table.rows) if (laneOf(row, field) === name) row.values[fieldId] = '';
}

export function moveLane(table: Table, fieldId: string, name: string, before: string): void {
  const field = choiceField(table, fieldId);
  const { options = [] } = field;
  if (name === before || !options.includes(name) || !options.includes(before)) return;
  const others = options.filter((option) => option !== name);
  field.options = others.toSpliced(others.indexOf(before), 0, name);
}

/** The fields that cards show: the chosen ones, else whatever says who, when and what kind. */
export function cardFields({ columns }: Pick<Table, 'columns'>, { cardFields: chosen }: ViewOptions): Column[] {
  if (chosen) return chosen.flatMap((id) => columns.find((column) => column.id === id) ?? []);
  return columns.filter(({ type }) => summaryTypes.has(type));
}
