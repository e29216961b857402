// Opening sections, and bringing one into view in the grid.

import { announcement } from '../../../page/announcement.ts';
import { nextFrame } from '../../../page/frames.ts';
import { table } from './tables.ts';
import { updateView, view } from './view.ts';

/** Heard by the grid, once it has drawn the sections. */
export const sectionWanted = announcement<string>();

export function showSection(id: string): void {
  updateView({ view: 'table', sections: true, groupBy: '' });
  unfold(id);
  nextFrame(() => sectionWanted.tell(id));
}

/** Opens a section and those that it lies in. */
export function unfold(sectionId: string): void {
  const sections = new Map(table().sections?.map((section) => [section.id, section]));
  const path = new Set<string>();
  for (let id: string | undefined = sectionId; id && !path.has(id); id = sections.get(id)?.parentId) path.add(id);
  const { collapsed = [] } = view;
  if (collapsed.some((key) => path.has(key))) updateView({ collapsed: collapsed.filter((key) => !path.has(key)) });
}
