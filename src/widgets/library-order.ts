// The order of the user's own widgets: one list, shown in groups.

import type { LibraryWidget } from './requests.ts';

type Place = Pick<LibraryWidget, 'id' | 'group'>;

/** The ungrouped widgets first, then each group in the order in which the list meets it. */
export const groupsOf = (widgets: readonly Place[]): string[] => [
  ...new Set(['', ...widgets.map(({ group }) => group)]),
];

/** The list with one widget in a group: beside another one, or at the group's end. */
export function moved<W extends Place>(
  widgets: readonly W[],
  id: string,
  group: string,
  beside?: { id: string; after: boolean },
): readonly W[] {
  const widget = widgets.find((other) => other.id === id);
  if (!widget || beside?.id === id) return widgets;
  const others = widgets.filter((other) => other !== widget);
  const last = others.findLastIndex((other) => other.group === group);
  const target = others.findIndex((other) => other.id === beside?.id);
  const at = target >= 0 ? target + (beside?.after ? 1 : 0) : last >= 0 ? last + 1 : others.length;
  return others.toSpliced(at, 0, { ...widget, group });
}
