// The law of a board: what is refused here can be neither saved nor opened. It runs before every write and
// after every read, changes nothing, and lets fields that it doesn't know pass. The checks keep their order,
// since the first that fails gives the sentence that the user sees.

import { validateLocalTables } from '../tables/changes/local-tables.ts';
import { demand, type Fields, fields, isList } from './reading.ts';
import {
  validateDrawing,
  validateGroup,
  validateItem,
  validateLayer,
  validateTextFace,
  validateTextRuns,
  validateTextStyle,
} from './record-validation.ts';
import { limits, type Scene } from './scene.ts';

type Ids = ReadonlySet<unknown>;

/** The scene itself, if it is valid. Otherwise throws the one sentence that says why not. */
export function validateScene(scene: unknown): Scene {
  const { localTables, version, items, annotations, layers, groups } = fields(scene);
  if (localTables !== undefined) validateLocalTables(localTables);
  demand(version === 1 && isList(items) && isList(annotations), 'This is not a supported Quillfen scene.');
  demand(items.length <= limits.items && annotations.length <= limits.annotations, 'This scene is too large to open.');

  const layerIds = layers === undefined ? new Set() : validateLayers(layers);
  const itemIds = new Set();
  for (const item of items) validateItem(item, itemIds, layerIds);
  if (groups !== undefined) validateGroups(groups, items);
  const records = [...items, ...annotations];
  for (const record of records) validateTextStyle(record);
  for (const record of records) validateTextFace(fields(record));
  for (const record of records) validateTextRuns(fields(record));
  for (const drawing of annotations) validateDrawing(drawing);
  return scene as Scene;
}

function validateLayers(layers: unknown): Ids {
  demand(isList(layers, limits.layers), 'Invalid layers.');
  const byId = new Map<unknown, Fields>();
  for (const layer of layers) {
    validateLayer(layer);
    const { id } = fields(layer);
    demand(!byId.has(id), 'Invalid layer.');
    byId.set(id, fields(layer));
  }
  for (const layer of byId.values()) {
    demand(layer.parentId == null || byId.has(layer.parentId), 'Layer belongs to a missing parent.');
    demand(levels(layer, byId) <= limits.levels, 'Invalid layer hierarchy.');
  }
  return new Set(byId.keys());
}

/** How many records the way up meets; endless when it runs in a circle. It stops at one too many. */
function levels(from: Fields, byId: ReadonlyMap<unknown, Fields>): number {
  const met = new Set<Fields>();
  for (let record: Fields | undefined = from; record && met.size <= limits.levels; record = byId.get(record.parentId)) {
    if (met.has(record)) return Infinity;
    met.add(record);
  }
  return met.size;
}

function validateGroups(groups: unknown, items: readonly unknown[]): void {
  demand(isList(groups, limits.groups), 'Invalid groups in scene.');
  const byId = new Map<unknown, Fields>();
  for (const value of groups) {
    const group = fields(value);
    demand(!byId.has(group.id), 'Invalid group in scene.');
    validateGroup(group);
    byId.set(group.id, group);
  }
  for (const item of items) {
    const { groupId } = fields(item);
    demand(!groupId || byId.has(groupId), 'Reference belongs to a missing group.');
  }
  for (const group of byId.values()) {
    demand(group.parentId == null || byId.has(group.parentId), 'Group belongs to a missing parent.');
    const above = levels(group, byId);
    demand(above < Infinity, 'Groups cannot contain a cycle.');
    demand(above <= limits.levels, `Group nesting exceeds ${limits.levels} levels.`);
  }
}
