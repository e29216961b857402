// Edits of objects that are on the board already: which there are, and what can be said against one without looking
// at the board.

import { isColor } from '../../model/colors.ts';
import { isFlag, isObject, isOneOf, isText, isWithin } from '../../model/reading.ts';
import type { Collection } from '../../model/scene.ts';
import { kindsOf } from './actions.ts';
import { type Action, areIds } from './plan.ts';

/**
 * Select and delete are in here too: they name their objects by ids and collection just as the
 * edits do.
 */
export const editKinds = kindsOf('selection', 'edit');
/** In the order in which models are told of them. "annotations" are drawings and canvas texts. */
export const editCollections: readonly Collection[] = ['items', 'annotations', 'groups', 'layers'];
export const directions = ['up', 'down', 'front', 'back'] as const;

/**
 * The patch is left open for models. What may be in it is decided by checkPatch, key by key.
 */
export const editProperties = {
  ids: { type: 'array', items: { type: 'string' }, minItems: 1, maxItems: 5000 },
  collection: { type: 'string', enum: editCollections },
  patch: {
    type: 'object',
    additionalProperties: true,
    description: 'Only editable properties of current objects. Never identity, asset id or type.',
  },
  direction: { type: 'string', enum: directions },
} as const;

/** An action of `editKinds` that passed. */
export type EditAction = Action & { readonly collection: Collection; readonly ids: readonly string[] };

/**
 * Lets actions of other families through, so callers need not sort them first.
 */
export function validateEdit(action: Action): void {
  if (isOneOf(action.kind, editKinds)) assertEdit(action);
}

export function assertEdit(action: Action): asserts action is EditAction {
  const { kind, collection, ids, patch, direction } = action;
  // This comes first, as the checks below rely on a known collection. Unlike a layout, whose lists
  // may be left out, an edit needs at least one id.
  if (!isOneOf(collection, editCollections) || !areIds(ids) || ids.length === 0)
    throw new Error('Choose current board object IDs and their collection.');
  // Layers cannot be duplicated, and groups alone can be ungrouped. Every other pairing passes
  // here.
  if ((kind === 'duplicate' && collection === 'layers') || (kind === 'ungroup' && collection !== 'groups'))
    throw new Error('This action is not supported for that collection.');
  if (kind === 'update') checkPatch(patch);
  if (kind === 'stack' && !isOneOf(direction, directions)) throw new Error('Choose a stacking direction.');
}

function checkPatch(patch: unknown): void {
  // The limit counts the characters of the whole patch as JSON, so many long values together can
  // exceed it though each is within its own limit.
  if (!isObject(patch) || Object.keys(patch).length === 0 || JSON.stringify(patch).length > 1_500_000)
    throw new Error('Supply editable object properties.');
  // One bad entry refuses the entire patch; no part of it is kept.
  for (const [key, value] of Object.entries(patch)) {
    // Keys are looked up in a Map, so words that every plain object knows, such as 'constructor',
    // are refused like any other unknown key. So are id, type and assetId, which have no entry.
    const property = properties.get(key);
    if (!property) throw new Error(`Object property cannot be changed: ${key}`);
    if (!property.accepts(value)) throw new Error(property.refusal);
  }
}

type Property = { readonly accepts: (value: unknown) => boolean; readonly refusal: string };

/**
 * One check for several keys, each with its own sentence: 'x y rotation' becomes three entries,
 * and a bad y is refused with "Invalid numeric property: y".
 */
const each = (keys: string, accepts: Property['accepts'], refusal: (key: string) => string) =>
  keys.split(' ').map((key): [string, Property] => [key, { accepts, refusal: refusal(key) }]);

const number = (key: string) => `Invalid numeric property: ${key}`;
const text = (key: string) => `Invalid text property: ${key}`;
const far = 100_000;

/**
 * What is not listed cannot be changed. Sizes need the second test because the range includes 0: a
 * width of 0 is refused and 0.5 is accepted. null is a value of its own for groupId and parentId.
 * The table is the same for all collections, so whether an object of the chosen one has the
 * property is not asked here.
 */
const properties = new Map([
  ...each('x y rotation', (value) => isWithin(value, -far, far), number),
  ...each('w h textWidth textHeight width page', (value) => isWithin(value, 0, far) && value > 0, number),
  ...each('fontSize', (value) => isWithin(value, 8, 300), number),
  ...each('opacity', (value) => isWithin(value, 0, 1), number),
  ...each(
    'locked visible collapsed bold italic underline strike manualFrame',
    isFlag,
    (key) => `Invalid toggle: ${key}`,
  ),
  ...each('color noteColor', isColor, () => 'Invalid color.'),
  ...each('text', (value) => isText(value, 100_000), text),
  ...each('description', (value) => isText(value, 4000), text),
  ...each('name fontFamily textAlign shape', (value) => isText(value, 200), text),
  ...each(
    'groupId parentId',
    (value) => value === null || isText(value, 100),
    () => 'Invalid group or layer parent.',
  ),
  // Checked with the board that they become part of.
  ...each(
    'widget checklist playback points textRuns palette',
    () => true,
    () => '',
  ),
]);
