// Conflicts in the words of who has to settle them: tables, records, fields and people by their names.

import { isolated } from '../../model/isolated.ts';
import type { Row, Table } from '../table.ts';
import { cellText } from '../values/cell-values.ts';
import type { TableConflict } from './table-merge.ts';

type Named = { readonly id?: string; readonly name: string };
type ConflictText = { readonly place: string; readonly server: string; readonly mine: string };

/** What a path names besides ids and properties. */
const lists: readonly string[] = ['rows', 'columns', 'sections', 'savedViews', 'values'];

/** `tables` are those that the conflicts are about, `others` whatever else their values may name. */
export function conflictTexts(
  conflicts: readonly (TableConflict & { readonly tableId?: string })[],
  tables: readonly Table[],
  others: readonly Named[],
): ConflictText[] {
  const names = new Map<unknown, string>();
  const add = ({ id, name }: Named): void => void (id && names.set(id, name || 'Untitled'));
  others.forEach(add);
  for (const table of tables) {
    for (const each of [table, ...table.columns, ...(table.sections ?? []), ...(table.savedViews ?? [])]) add(each);
    // One that the user has deleted is only known from what others made of it.
    const lost = conflicts.flatMap(({ server, tableId }) => (tableId === table.id && isRow(server) ? server : []));
    for (const row of [...lost, ...table.rows]) add({ id: row.id, name: cellText(table, row, table.columns[0]!) });
  }
  const named = (_: string, value: unknown): unknown => names.get(value) ?? value;
  return conflicts.map(({ path, server, mine, tableId }) => {
    const steps = path.split(' / ').filter((step, at) => step && (at % 2 || !lists.includes(step)));
    const text = (value: unknown): string => {
      if (value === undefined) return 'deleted';
      const isWhole = Object(value).id !== undefined;
      return isWhole ? 'changed' : JSON.stringify(value, named);
    };
    const place = [tableId, ...steps].flatMap((step) => (step ? (names.get(step) ?? inWords(step)) : []));
    return { place: place.map(isolated).join(' / '), server: text(server), mine: text(mine) };
  });
}

const isRow = (value: unknown): value is Row => !!Object(value).values;

/** "sectionId" is the section. */
const inWords = (property: string): string =>
  property.replace(/Id$/, '').replace(/(?<=[a-z])[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
