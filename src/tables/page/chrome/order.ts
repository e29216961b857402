// What stands where in the panel, in order. Whatever the panel can do more is a row here.

import { accessEntries } from '../access/access-list.ts';
import { csvEntries } from '../grid/csv.ts';
import { report, resetView, setSelected } from '../grid/entries.ts';
import { fieldsTool } from '../grid/fields-tool.ts';
import { recordDetails } from '../record/details.ts';
import { sectionList } from '../sections/section-list.ts';
import { templateEntries } from '../templates/template-list.ts';
import { filterChips } from '../views/filter-chips.ts';
import { filterTool } from '../views/filter-editor.ts';
import { groupTool, rowHeight, sortTool } from '../views/group-and-sort.ts';
import { viewState } from '../views/saved-views.ts';
import { selectionTools } from '../views/selection-tools.ts';
import type { Block, TableEntry } from './block.ts';
import { findField } from './find.ts';
import { sideActions } from './side-actions.ts';
import { reload, timeZone } from './table-entries.ts';
import { tableList } from './table-list.ts';

/** The panel at the left. */
export const sidebar: readonly (() => Block)[] = [
  ...[tableList, sectionList],
  () => sideActions('Templates', templateEntries),
  () => sideActions('Tools', csvEntries),
  () => sideActions('Schedule', accessEntries),
];

/** The line above the view. */
export const tools: readonly (() => Block)[] = [
  ...[findField, filterTool, fieldsTool, groupTool],
  ...[sortTool, rowHeight, viewState],
];

/** Under the tools, only while there is something to show. */
export const underTools: readonly (() => Block)[] = [filterChips];

/** Under the view, so that it stays where it is when they come. */
export const underView: readonly (() => Block)[] = [selectionTools];

/** Over the view's right edge: the details of a record. Each hides itself while it has nothing to show. */
export const besideView: readonly (() => Block)[] = [recordDetails];

/** At the end of the heading, behind "⋯": a line divides the groups. */
export const tableEntries: readonly (readonly TableEntry[])[] = [
  ...[[setSelected, resetView, report], templateEntries, csvEntries],
  ...[accessEntries, [timeZone, reload]],
];
