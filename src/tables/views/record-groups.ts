// The records of a view in groups: by what they hold in a field, or by section.

import { holds } from '../field-types.ts';
import { type Row, type Section, stored, type Table } from '../table.ts';
import { plainValue } from '../values/values.ts';
import type { ViewOptions } from './view-config.ts';

export type RecordGroup = {
  /** "all", the value as text, or the section's id, "unsectioned" without one. */
  key: string;
  name: string;
  rows: Row[];
  /** Of sections only. */
  color?: string;
  /** 0 at the top level. */
  depth?: number;
  /** A section above it is collapsed. Its own header stays when it is collapsed itself. */
  hidden?: boolean;
};

/** In the order in which they are shown. */
export function groupRows(table: Table, rows: readonly Row[], options: ViewOptions): RecordGroup[] {
  if (options.sections) return bySection(table.sections ?? [], rows, new Set(options.collapsed));
  const { groupBy } = options;
  if (!groupBy) return [{ key: 'all', name: 'All rows', rows: [...rows] }];
  const isTick = table.columns.some(({ id, type }) => id === groupBy && holds(type) === 'tick');
  const groups = new Map<string, RecordGroup>();
  for (const row of rows) {
    const value = stored(row, groupBy);
    // A box that was never ticked looks like one that isn't any more.
    const key = plainValue(isTick ? value === true : value);
    add(groups, row, key, key || 'Unassigned');
  }
  return [...groups.values()];
}

function add(groups: Map<string, RecordGroup>, row: Row, key: string, name: string): void {
  const group = groups.get(key) ?? { key, name, rows: [] };
  groups.set(key, group);
  group.rows.push(row);
}

function bySection(sections: readonly Section[], rows: readonly Row[], collapsed: Set<string>): RecordGroup[] {
  const groups = new Map<string, RecordGroup>();
  for (const { id, name, color } of sections)
    groups.set(id, { key: id, name, color, rows: [], depth: 0, hidden: false });
  for (const row of rows) {
    if (row.sectionId) add(groups, row, row.sectionId, row.sectionId);
    else add(groups, row, 'unsectioned', 'Unsectioned');
  }
  const ordered = new Set<RecordGroup>();
  const walk = (parentId: string | undefined, depth: number, hidden: boolean): void => {
    for (const section of sections) {
      const group = groups.get(section.id)!;
      if ((section.parentId || undefined) !== parentId || ordered.has(group)) continue;
      ordered.add(Object.assign(group, { depth, hidden }));
      walk(section.id, depth + 1, hidden || collapsed.has(section.id));
    }
  };
  walk(undefined, 0, false);
  // Records without a section, and whatever belongs to none that exists.
  for (const group of groups.values()) ordered.add(group);
  return [...ordered];
}

/** Changes the table given: the records get the value that a group of a field stands for. */
export function moveToGroup({ columns, rows }: Table, ids: readonly string[], fieldId: string, key: string): void {
  const type = columns.find(({ id }) => id === fieldId)?.type;
  if (!type) throw new Error('This field no longer exists.');
  const isNumber = ['number', 'seconds'].includes(holds(type)) && key !== '';
  const value = holds(type) === 'tick' ? key === 'true' : isNumber ? Number(key) : key;
  for (const row of rows) if (ids.includes(row.id)) row.values[fieldId] = value;
}
