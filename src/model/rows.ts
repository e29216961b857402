// The rows of a checklist, and the plain text and name that stand for them everywhere else.

import { type Checklist, type ChecklistRow, type Item, limits } from './scene.ts';
import { startOf } from './start-of.ts';

export const checklistData = (id: string = crypto.randomUUID()): Checklist => ({
  version: 1,
  items: [{ id, text: '', checked: false }],
});

export const checklistText = ({ checklist }: Pick<Item, 'checklist'>): string =>
  (checklist?.items ?? []).map(({ text, checked }) => `${checked ? '☑' : '☐'} ${text}`).join('\n');

/** After the first row that says something. */
export const checklistName = ({ items }: Checklist): string =>
  startOf(items.find((row) => row.text.trim())?.text ?? 'Checklist', 90);

export const changeRow = (list: Checklist, at: number, change: Partial<ChecklistRow>): Checklist => ({
  ...list,
  items: list.items.with(at, { ...list.items[at]!, ...change }),
});

/**
 * Several lines in place of the selection, each in a row of its own: those of a pasted text, or Enter's two empty ones.
 * Nothing when the list has no room for them.
 */
export function splitRow(
  list: Checklist,
  at: number,
  start: number,
  end: number,
  lines: readonly string[] = ['', ''],
): Checklist | undefined {
  if (list.items.length + lines.length - 1 > limits.checklistRows) return undefined;
  const row = list.items[at]!;
  const texts = [...lines];
  texts[0] = row.text.slice(0, start) + texts[0];
  texts[texts.length - 1] += row.text.slice(end);
  if (texts.some((text) => text.length > limits.rowText)) return undefined;
  const [first, ...below] = texts.map((text) => ({ id: crypto.randomUUID(), text, checked: false }));
  return { ...list, items: list.items.toSpliced(at, 1, { ...row, text: first!.text }, ...below) };
}

/** Several people can fill it at once. The words of rows for which there is no room end in the last one. */
export function inRoom(list: Checklist): Checklist {
  const [last, ...surplus] = list.items.slice(limits.checklistRows - 1);
  if (!surplus.length) return list;
  const text = startOf([last!, ...surplus].map((row) => row.text).join(' '), limits.rowText);
  return { ...list, items: [...list.items.slice(0, limits.checklistRows - 1), { ...last!, text }] };
}

/** Backspace in an empty row. The last one stays. */
export const removeRow = (list: Checklist, at: number): Checklist | undefined =>
  list.items.length > 1 ? { ...list, items: list.items.toSpliced(at, 1) } : undefined;
