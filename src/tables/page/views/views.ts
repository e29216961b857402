// The ways to look at a table. A further one is a row here.

import type { IconName } from '../../../page/icons.ts';
import type { TableView } from '../chrome/block.ts';
import { gridView } from '../grid/grid.ts';
import type { Layout } from '../state/view.ts';
import { calendarView } from './calendar.ts';
import { kanbanRefusal, kanbanView } from './kanban.ts';
import { timelineView } from './timeline.ts';

export type ViewKind = {
  readonly id: Layout;
  readonly label: string;
  readonly icon: IconName;
  make(): TableView;
  /** Why this table can't be shown so. */
  refusal?(): string | undefined;
};

export const viewKinds: readonly ViewKind[] = [
  { id: 'table', label: 'Table', icon: 'table', make: gridView },
  { id: 'kanban', label: 'Kanban', icon: 'kanban', make: kanbanView, refusal: kanbanRefusal },
  { id: 'schedule', label: 'Calendar', icon: 'calendar', make: calendarView },
  { id: 'gantt', label: 'Timeline', icon: 'timeline', make: timelineView },
];
