// The rows of a checklist, and the plain text and name that stand for them everywhere else.

import { type Checklist, type ChecklistRow, type Item, limits } from './scene.ts';

export const checklistData = (id: string = crypto.randomUUID()): Checklist => ({
  version: 1,
  items: [{ id, text: '', checked: false }],
});

export const checklistText = ({ checklist }: Pick<Item, 'checklist'>): string =>
  (checklist?.items ?? []).map(({ text, checked }) => `${checked ? '☑' : '☐'} ${text}`).join('\n');

/** After the first row that says something. */
export const checklistName = ({ items }: Checklist): string =>
  items.find((row) => row.text.trim())?.text.slice(0, 90) ?? 'Checklist';

export const changeRow = (list: Checklist, at: number, change: Partial<ChecklistRow>): Checklist => ({
  ...list,
  items: list.items.with(at, { ...list.items[at]!, ...change }),
});

/** Enter: what stands behind the selection goes into a new row below. Nothing when the list is full. */
export function splitRow(
  list: Checklist,
  at: number,
  start: number,
  end: number,
  id: string = crypto.randomUUID(),
): Checklist | undefined {
  if (list.items.length >= limits.checklistRows) return undefined;
  const row = list.items[at]!;
  const below = { id, text: row.text.slice(end), checked: false };
  return { ...list, items: list.items.toSpliced(at, 1, { ...row, text: row.text.slice(0, start) }, below) };
}

/** Backspace in an empty row. The last one stays. */
export const removeRow = (list: Checklist, at: number): Checklist | undefined =>
  list.items.length > 1 ? { ...list, items: list.items.toSpliced(at, 1) } : undefined;
