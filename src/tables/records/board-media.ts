// Keeps the board and its tables in step: media that no record holds any more leave the board, and come back with
// the record. A record's media are its versions and what its asset fields name; links alone hold nothing.

import { requireRoom } from '../../model/room.ts';
import type { Annotation, Item, Scene } from '../../model/scene.ts';
import { sceneIndex } from '../../model/scene-index.ts';
import { holds } from '../field-types.ts';
import { copyTable, type Row, stored, type Table, type Value } from '../table.ts';

/** What has left the board, by the item's id, as it was then. */
export type RemovedMedia = Map<string, { readonly item: Item; readonly annotations: readonly Annotation[] }>;

/**
 * Changes the scene as the change of a table asks. `archived` are the items that records hold as older versions
 * only, which the board hides. `isHeldElsewhere` says whether another table of the board still holds an item; it is
 * asked about those of `releasedMedia`, and nothing else.
 */
export function reconcileTableAssets(
  scene: Scene,
  before: Table | undefined,
  after: Table | undefined,
  removed: RemovedMedia = new Map(),
  isHeldElsewhere: (itemId: string) => boolean = () => false,
): { changed: boolean; archived: Set<string> } {
  const held = heldItems(after);
  const { itemById, groupById } = sceneIndex(scene);
  const leaving = new Set(releasedMedia(before, after).filter((id) => itemById.has(id) && !isHeldElsewhere(id)));
  const returning = [...held].flatMap((id) => (itemById.has(id) ? [] : (removed.get(id) ?? [])));
  const drawings = returning.flatMap(({ annotations }) => annotations);
  requireRoom(scene, { items: returning.length, annotations: drawings.length });

  if (leaving.size > 0) {
    const attached = scene.annotations.filter(({ parent }) => parent && leaving.has(parent));
    for (const id of leaving) {
      const annotations = attached.filter(({ parent }) => parent === id).map((drawing) => ({ ...drawing }));
      removed.set(id, { item: { ...itemById.get(id)! }, annotations });
    }
    scene.items = scene.items.filter(({ id }) => !leaving.has(id));
    if (attached.length > 0)
      scene.annotations = scene.annotations.filter(({ parent }) => !parent || !leaving.has(parent));
  }
  if (returning.length > 0) {
    // Their group may have gone meanwhile.
    const inGroup = <R extends { groupId?: string | null }>(record: R): R =>
      record.groupId && !groupById.has(record.groupId) ? { ...record, groupId: null } : { ...record };
    scene.items = [...scene.items, ...returning.map(({ item }) => inGroup(item))];
    scene.annotations = [...scene.annotations, ...drawings.map(inGroup)];
  }
  const hasMoved = placeNewVersions(scene, before, after);
  return { changed: leaving.size > 0 || returning.length > 0 || hasMoved, archived: olderVersions(after) };
}

/** The items that records hold as older versions, and nothing else names. */
export function olderVersions(table: Table | undefined): Set<string> {
  const current = idsIn(table, (row) => [...linkedItems(row), ...versions(row).slice(-1)]);
  return new Set([...heldItems(table)].filter((id) => !current.has(id)));
}

/** The items that the old table held as media, and that the new one doesn't name at all. */
export function releasedMedia(before: Table | undefined, after: Table | undefined): string[] {
  const held = heldItems(after);
  return [...idsIn(before, versions)].filter((id) => !held.has(id));
}

/** Every item that a record of the table names. */
export const heldItems = (table: Table | undefined): Set<string> =>
  idsIn(table, (row) => [...linkedItems(row), ...versions(row)]);

/** What asset fields name, and what `idsOf` finds in each record. */
function idsIn(table: Table | undefined, idsOf: (row: Row) => readonly string[]): Set<string> {
  const fields = table?.columns.filter(({ type }) => holds(type) === 'asset') ?? [];
  const ids = new Set<string>();
  for (const row of table?.rows ?? []) {
    for (const id of idsOf(row)) ids.add(id);
    for (const field of fields) {
      const id = stored(row, field.id);
      if (typeof id === 'string' && id) ids.add(id);
    }
  }
  return ids;
}

const linkedItems = ({ links = [] }: Row): string[] => links.flatMap(({ id, kind }) => (kind === 'item' ? [id] : []));
const versions = ({ versions = [] }: Row): string[] => versions.map(({ itemId }) => itemId);

/** A new version stands where the last one stood, unless it had its own place on the board before. */
function placeNewVersions(scene: Scene, before: Table | undefined, after: Table | undefined): boolean {
  const { itemById } = sceneIndex(scene);
  const earlier = new Map(before?.rows.map((row) => [row.id, row.versions?.at(-1)]));
  let hasMoved = false;
  for (const row of after?.rows ?? []) {
    const version = row.versions?.at(-1);
    const last = earlier.get(row.id);
    if (!version || !last || version.itemId === last.itemId || version.source?.provider === 'quillfen') continue;
    const item = itemById.get(version.itemId);
    const place = itemById.get(last.itemId);
    if (!item || !place) continue;
    const { x, y, w, h, groupId, layerId } = place;
    const differs = ([field, value]: [string, unknown]) => value !== undefined && item[field as keyof Item] !== value;
    const moved = Object.entries({ x, y, w, h, groupId, layerId }).filter(differs);
    if (moved.length === 0) continue;
    Object.assign(item, Object.fromEntries(moved));
    hasMoved = true;
  }
  return hasMoved;
}

/** The table without references to objects that have been deleted; the same table if it has none. */
export function removeAssetReferences(
  table: Table,
  itemIds: Iterable<string>,
  groupIds: Iterable<string> = [],
  drawingIds: Iterable<string> = [],
): Table {
  const gone = { item: new Set(itemIds), group: new Set(groupIds), annotation: new Set(drawingIds) };
  const isGone = (value: Value | undefined): boolean => {
    if (typeof value === 'string') return gone.item.has(value);
    return typeof value === 'object' && value !== null && 'itemId' in value && gone.item.has(value.itemId);
  };
  const fields = table.columns.filter(({ type }) => holds(type) === 'asset' || holds(type) === 'source');
  const copy = copyTable(table);
  let isChanged = false;
  for (const row of copy.rows) {
    const links = row.links?.filter(({ id, kind }) => !gone[kind].has(id));
    const versions = row.versions?.filter(({ itemId }) => !gone.item.has(itemId));
    const cells = fields.filter(({ id }) => isGone(stored(row, id)));
    if (links?.length === row.links?.length && versions?.length === row.versions?.length && !cells.length) continue;
    isChanged = true;
    if (links) row.links = links;
    if (versions) row.versions = versions;
    for (const { id } of cells) delete row.values[id];
  }
  return isChanged ? copy : table;
}
