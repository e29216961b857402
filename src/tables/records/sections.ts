// The table's tree of sections, and moving one within it.

import { type Section, sectionLimit, type Table } from '../table.ts';

/** Changes the table given. An earlier attempt may have put the section there already. */
export function putSection(table: Table, section: Section): void {
  const others = (table.sections ?? []).filter(({ id }) => id !== section.id);
  if (others.length >= sectionLimit) throw new Error('This table already has 100 sections.');
  table.sections = [...others, section];
}

/** Changes the table given: the section goes into the target, beside it, or without one to the top level. */
export function moveSection(
  table: Table,
  id: string,
  targetId?: string | null,
  mode: 'inside' | 'before' | 'after' = 'inside',
): void {
  const sections = table.sections ?? [];
  const section = sections.find((section) => section.id === id);
  if (!section) throw new Error('Choose a current section.');
  if (!targetId) {
    delete section.parentId;
    return;
  }
  const target = sections.find((section) => section.id === targetId);
  if (!target || target === section) throw new Error('Choose another section.');
  const passed = new Set([id]);
  for (let above: string | undefined = targetId; above; above = sections.find(({ id }) => id === above)?.parentId) {
    if (passed.has(above)) throw new Error('A section cannot contain itself or its children.');
    passed.add(above);
  }
  const parentId = mode === 'inside' ? targetId : target.parentId;
  if (parentId) section.parentId = parentId;
  else delete section.parentId;
  if (mode === 'inside') return;
  sections.splice(sections.indexOf(section), 1);
  sections.splice(sections.indexOf(target) + (mode === 'after' ? 1 : 0), 0, section);
}

export function hasSection(table: Table, id: string): boolean {
  return !!table.sections?.some((section) => section.id === id);
}

/** Changes the table given: its records stay without a section, and the sections in it move up to where it was. */
export function removeSection(table: Table, id: string): void {
  const section = table.sections?.find((section) => section.id === id);
  if (!section) throw new Error('This section no longer exists.');
  table.sections = table.sections!.filter((other) => other !== section);
  for (const child of table.sections) {
    if (child.parentId !== id) continue;
    if (section.parentId) child.parentId = section.parentId;
    else delete child.parentId;
  }
  for (const row of table.rows) if (row.sectionId === id) delete row.sectionId;
}
