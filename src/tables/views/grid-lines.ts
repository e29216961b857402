// The lines of the grid from top to bottom: records, headers of groups, places to add a record. How high each of them is,
// and how the tree of sections passes it.

import { holds } from '../field-types.ts';
import type { Column, Row, Table } from '../table.ts';
import { linkedIds } from '../table.ts';
import type { RecordGroup } from './record-groups.ts';
import type { ViewOptions } from './view-config.ts';

export type GridLine = { readonly key: string; readonly height: number; readonly rails: Rails } & (
  | { readonly kind: 'record'; readonly row: Row }
  | { readonly kind: 'group'; readonly group: RecordGroup; readonly isCollapsed: boolean }
  | { readonly kind: 'add'; readonly sectionId: string }
);

/** One for each section that a line lies in, from the outermost: how the tree's rail passes the line. */
export type Rails = readonly Rail[];
/** "elbow" has a branch to this line, "end" is the last of its section, "past" leads on to later lines, "" isn't there. */
export type Rail = 'elbow' | 'elbow end' | 'past' | 'end' | '';

const rowHeights = { short: 24, medium: 28, tall: 64, extra: 104 } as const;
const groupHeight = 26;
const unsectionedHeight = 22;
const coveredHeight = 48;
const addHeight = 30;
const picturesHeight = 80;

const hasPictures = (row: Row, fields: readonly Column[]): boolean =>
  fields.some((field) => linkedIds(row, field).length > 0);

/** `columns` are the fields that the grid shows. */
function tableRowHeight(row: Row, { rowHeight = 'medium' }: ViewOptions, columns: readonly Column[]): number {
  return Math.max(rowHeights[rowHeight], hasPictures(row, columns.filter(showsPictures)) ? picturesHeight : 0);
}

const showsPictures = ({ type, imageAttachments }: Column): boolean => holds(type) === 'pictures' && !!imageAttachments;

/** `groups` as `groupRows` answers them. */
export function gridLines(
  table: Pick<Table, 'sections'>,
  groups: readonly RecordGroup[],
  options: ViewOptions,
  columns: readonly Column[],
): GridLine[] {
  const pictures = columns.filter(showsPictures);
  const lines: GridLine[] = [];
  const tree = options.sections ? railsOf(table, groups, options) : undefined;
  // biome-ignore lint/suspicious/noExplicitAny: each line has what its kind needs.
  const add = (key: string, height: number, rails: Rails | undefined, line: any): void => {
    lines.push({ key, height, rails: rails ?? [], ...line });
  };
  const collapsed = new Set(options.collapsed);
  for (const group of groups) {
    if (group.hidden) continue;
    const { key, rows } = group;
    const isCollapsed = collapsed.has(key);
    const isSection = !!options.sections && key !== 'unsectioned';
    if (options.sections || options.groupBy) {
      const section = isSection && table.sections?.find(({ id }) => id === key);
      const hasImages = section && !!section.images?.length;
      const height = hasImages ? coveredHeight : options.sections && !isSection ? unsectionedHeight : groupHeight;
      add(`group ${key}`, height, tree?.header(group), { kind: 'group', group, isCollapsed });
    }
    if (isCollapsed) continue;
    for (const row of rows)
      add(`record ${row.id}`, tableRowHeight(row, options, pictures), tree?.record(row, group), {
        ...{ kind: 'record', row },
      });
    if (isSection) add(`add ${key}`, addHeight, tree?.footer(group), { kind: 'add', sectionId: key });
  }
  return lines;
}

/** The rails of a tree of sections: each runs from its section's header to the last line that belongs to it. */
function railsOf({ sections = [] }: Pick<Table, 'sections'>, groups: readonly RecordGroup[], options: ViewOptions) {
  const parents = new Map(sections.map(({ id, parentId }) => [id, parentId]));
  const pathOf = (id: string): string[] => {
    const path: string[] = [];
    for (let at: string | undefined = id; at && parents.has(at) && !path.includes(at); at = parents.get(at))
      path.unshift(at);
    return path;
  };
  const collapsed = new Set(options.collapsed);
  const paths = new Map(groups.map(({ key }) => [key, pathOf(key)]));
  /** The last header or record below each section. */
  const last = new Map<string, string>();
  for (const { key, rows, hidden } of groups) {
    if (hidden) continue;
    const line = collapsed.has(key) || !rows.length ? `group ${key}` : `record ${rows.at(-1)!.id}`;
    for (const id of paths.get(key)!) last.set(id, line);
  }
  const passed = new Set<string>();
  const rails = (path: readonly string[], line: string): Rails =>
    path.map((id, level) => {
      const isInner = level === path.length - 1;
      if (passed.has(id)) return '';
      const isEnd = last.get(id) === line;
      if (isEnd) passed.add(id);
      return isInner ? (isEnd ? 'elbow end' : 'elbow') : isEnd ? 'end' : 'past';
    });
  return {
    header: ({ key }: RecordGroup): Rails => rails(paths.get(key)!.slice(0, -1), `group ${key}`),
    record: (row: Row, { key }: RecordGroup): Rails => rails(paths.get(key)!, `record ${row.id}`),
    footer: ({ key }: RecordGroup): Rails => paths.get(key)!.map((id) => (passed.has(id) ? '' : 'past')),
  };
}
