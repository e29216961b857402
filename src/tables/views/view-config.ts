// How one user looks at one table: column widths, hidden fields, search and the layout. It belongs to the user;
// a saved view carries a copy in the table. Two configurations are the same view when their texts are equal.

import { fields } from '../../model/reading.ts';
import { canonicalText } from '../changes/canonical-text.ts';
import { endTypes, type FieldType, laneTypes, scheduleTypes } from '../field-types.ts';
import type { Table } from '../table.ts';

export type ViewConfig = {
  /** In pixels, by field id. */
  widths?: Record<string, number>;
  hidden?: string[];
  /** How many leading fields stay in place while the grid scrolls sideways. */
  frozen?: number;
  query?: string;
  workflow?: ViewOptions;
};

export type ViewOptions = {
  view?: 'table' | 'kanban' | 'schedule' | 'gantt';
  filters?: ViewFilter[];
  logic?: 'all' | 'any';
  sortColumn?: string;
  sortDirection?: 1 | -1;
  groupBy?: string;
  sections?: boolean;
  /** The keys of collapsed sections and groups. */
  collapsed?: string[];
  rowHeight?: 'short' | 'medium' | 'tall' | 'extra';
  startColumn?: string;
  endColumn?: string;
  /** Kanban lanes. */
  statusColumn?: string;
  cardFields?: string[];
  hideEmptyLanes?: boolean;
  assignees?: string[];
  calendarMode?: 'day' | 'week' | 'month';
  calendarDate?: string;
  timelineStart?: string;
  sidebarWidth?: number;
  /** Board groups by section id: shortcuts, not contents. */
  sectionLinks?: Record<string, string>;
  /** Never part of a view that is kept. */
  selectedRows?: string[];
};

export type ViewFilter = { column: string; operator?: string; value?: string; values?: string[] };

const usualOptions: ViewOptions = {
  view: 'table',
  filters: [],
  logic: 'all',
  sortColumn: '',
  sortDirection: 1,
  groupBy: '',
  sections: false,
  collapsed: [],
  rowHeight: 'medium',
};

/** The canonical text of a configuration. What it leaves out stands at its default. */
export function effectiveView(config: unknown = {}): string {
  // The copy drops what is undefined, which would otherwise hide a default.
  const copy = JSON.parse(JSON.stringify(config)) as unknown;
  const { widths = {}, hidden, frozen, query = '', workflow, ...rest } = fields(copy);
  const { selectedRows: _rows, activeViewId: _view, ...options } = fields(workflow);
  return canonicalText({
    ...rest,
    widths,
    hidden: Array.isArray(hidden) ? hidden.toSorted() : [],
    // 0 is a choice of its own.
    frozen: frozen ?? 1,
    query,
    workflow: { ...usualOptions, ...options },
  });
}

/** The canonical form as an object, without what the table's fields no longer allow. */
export function normalizedViewConfig(config: unknown, table: Pick<Table, 'columns'>): ViewConfig {
  const normal = JSON.parse(effectiveView(config));
  repairViewFields(table, normal.workflow);
  return normal;
}

/** Changes the options given, so that they name fields that exist and fit. */
export function repairViewFields({ columns }: Pick<Table, 'columns'>, options: ViewOptions): ViewOptions {
  const has = (id: string | undefined, types?: ReadonlySet<FieldType>) =>
    columns.some((column) => column.id === id && (!types || types.has(column.type)));
  if (!has(options.startColumn, scheduleTypes))
    options.startColumn = columns.find(({ type }) => scheduleTypes.has(type))?.id ?? '';
  if (!has(options.endColumn, endTypes) || options.endColumn === options.startColumn) options.endColumn = '';
  if (options.sortColumn && !has(options.sortColumn)) options.sortColumn = '';
  if (options.groupBy && !has(options.groupBy)) options.groupBy = '';
  if (options.statusColumn && !has(options.statusColumn, laneTypes)) options.statusColumn = '';
  if (Array.isArray(options.cardFields)) options.cardFields = options.cardFields.filter((id) => has(id));
  if (Array.isArray(options.filters)) options.filters = options.filters.filter((filter) => has(filter?.column));
  return options;
}
