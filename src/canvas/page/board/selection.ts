// What is selected: items, groups and drawings. Selecting a group selects its members too, and of nested
// groups only the outermost is listed.

import { descendantGroups, members, topGroups } from '../../../model/layout.ts';
import type { Annotation, Group, Item } from '../../../model/scene.ts';
import { announcement } from '../../../page/announcement.ts';
import { boardChanged } from './edits.ts';
import { boardLeaves, scene } from './scene.ts';
import { itemLocked, layerSuppressed } from './shown.ts';

export let selected: ReadonlySet<string> = new Set();
export let groupSelection: ReadonlySet<string> = new Set();
export let selectedAnnotations: ReadonlySet<string> = new Set();
/** The one drawing being styled. */
export let selectedAnnotation: string | undefined;

/** Listeners redraw in the next frame, and read the selection from here. */
export const selectionChanged = announcement();

/** Selects exactly these; `styled` is the one drawing being styled. */
export function setSelection(
  items: Iterable<string>,
  groups: Iterable<string> = [],
  drawings: Iterable<string> = [],
  styled?: string,
): void {
  groupSelection = outermost(groups);
  const all = new Set(items);
  for (const group of groupSelection) for (const item of members(scene, group)) all.add(item.id);
  selected = all;
  selectAnnotations(drawings, styled);
}

/** Selects these drawings, and leaves items and groups as they are. */
export function selectAnnotations(ids: Iterable<string>, styled?: string): void {
  selectedAnnotations = new Set(ids);
  selectedAnnotation = styled;
  selectionChanged.tell();
}

const outermost = (ids: Iterable<string>): Set<string> => new Set(topGroups(scene, ids).map((group) => group.id));

/** In stacking order. What was selected last mostly lies on top, so that is where the search begins. */
export function selectedItems(): Item[] {
  const found: Item[] = [];
  for (let at = scene.items.length - 1; at >= 0 && found.length < selected.size; at--)
    if (selected.has(scene.items[at]!.id)) found.push(scene.items[at]!);
  return found.reverse();
}

export const selectedDrawings = (): Annotation[] =>
  selectedAnnotations.size ? scene.annotations.filter((drawing) => selectedAnnotations.has(drawing.id)) : [];

/** The selected items that a drag may move. A group with a locked member doesn't move at all. */
export function movableSelection(): Item[] {
  const held = new Set<string>();
  for (const group of groupSelection) {
    const all = members(scene, group);
    if (all.some(itemLocked)) for (const item of all) held.add(item.id);
  }
  return selectedItems().filter((item) => !held.has(item.id) && !itemLocked(item) && !layerSuppressed(item));
}

export const selectionGroups = (): Group[] => scene.groups.filter((group) => groupSelection.has(group.id));

/** Every selected group and all that are nested in them, as they stand. */
export function movingGroups(): { id: string; x: number; y: number }[] {
  const ids = new Set<string>();
  for (const group of groupSelection) {
    ids.add(group);
    for (const inner of descendantGroups(scene, group)) ids.add(inner.id);
  }
  return scene.groups.filter((group) => ids.has(group.id)).map(({ id, x, y }) => ({ id, x, y }));
}

boardLeaves.hear(() => setSelection([]));
// An undo, or others, may take away what is selected.
boardChanged.hear(() => {
  const there = (ids: ReadonlySet<string>, records: { id: string }[]): ReadonlySet<string> =>
    records.length === ids.size ? ids : new Set(records.map(({ id }) => id));
  selected = there(selected, selectedItems());
  groupSelection = outermost(groupSelection);
  selectedAnnotations = there(selectedAnnotations, selectedDrawings());
  if (!selectedAnnotations.has(selectedAnnotation ?? '')) selectedAnnotation = undefined;
});
