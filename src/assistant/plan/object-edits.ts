// What the assistant changes in objects of the board, tried on a copy. Selecting, deleting and duplicating are left
// to the board, which does more than change records then.

import { noteName } from '../../canvas/note-name.ts';
import { sendItems, stackLayers } from '../../canvas/reordering.ts';
import { moveUnit, selectionUnits } from '../../model/arrange.ts';
import { shifted } from '../../model/drawings.ts';
import { ungroup } from '../../model/grouping.ts';
import { normalizeLayers, shiftItems } from '../../model/layers.ts';
import { annotationBounds, groupBounds } from '../../model/layout.ts';
import { type Fields, fields, isFlag, isObject, isWithin } from '../../model/reading.ts';
import { validateRecord } from '../../model/record-validation.ts';
import { checklistName, checklistText } from '../../model/rows.ts';
import {
  type Annotation,
  type Collection,
  type Group,
  type Item,
  type Layer,
  limits,
  type Scene,
} from '../../model/scene.ts';
import { copyScene } from '../../model/scene-copy.ts';
import { withSceneIndex } from '../../model/scene-index.ts';
import { runsAfter } from '../../model/text-merging.ts';
import { Tree } from '../../model/tree.ts';
import type { KindOf } from './actions.ts';
import { requireFreeContents } from './arrangement.ts';
import type { Action } from './plan.ts';
import { type Target, validateTargets } from './targets.ts';

/** The board with the edits carried out in order. It is still to be checked as a whole. */
export function applyObjectEdits(scene: Scene, actions: readonly Action[]): Scene {
  // Whatever the actions do happens to this copy, and it is handed out only after the last of
  // them. An error thrown on the way ends everything.
  const copy = copyScene(scene);
  for (const action of actions) {
    // Targets are looked up in the copy as the earlier actions have left it, so this can't be
    // moved in front of the loop.
    const targets = validateTargets(copy, action);
    const { kind } = action;
    // An own key is asked for because a kind such as "toString" or "constructor" would otherwise
    // be found on the prototype and called as an edit.
    if (!Object.hasOwn(edits, kind))
      throw new Error('Apply selection, deletion and duplication through their native board actions.');
    edits[kind as keyof typeof edits](copy, targets, action);
  }
  // Parents are checked after the last action, not after each one, so a hierarchy may be unsound
  // in between. When A and the B inside it change places, the first action can put A under B and
  // the second set the parent of B to null.
  if (actions.some(({ patch }) => isObject(patch) && 'parentId' in patch))
    for (const tree of [copy.groups, copy.layers]) checkTree(tree);
  return normalizeLayers(copy);
}

/**
 * An edit changes the scene in place and answers nothing, so throwing is its way to refuse.
 */
type Edit = (scene: Scene, targets: readonly Target[], action: Action) => void;
/**
 * The keys are typed by the kinds of edits, so a kind that is added there without a function here
 * doesn't compile.
 */
const edits: Readonly<Record<KindOf<'edit'>, Edit>> = {
  update,
  ungroup: (scene, _, { ids }) => ungroup(scene, ids as string[]),
  stack,
};

/**
 * Lays one patch over every target. What depends on the patch alone is checked once before the
 * loop. Then, for each target, the order is: refuse what doesn't fit, assign, turn null into
 * absent, validate, and derive text and name.
 */
function update(scene: Scene, targets: readonly Target[], { collection, patch: given }: Action): void {
  const patch = fields(given);
  const { groupId, playback } = patch;
  // Absent leaves the group as it is and null takes the target out of it; any other value has to
  // be the id of a group in the copy.
  if ((groupId ?? null) !== null && !scene.groups.some(({ id }) => id === groupId))
    throw new Error('Choose an existing group.');
  // A video would fail to start with it, each time that the board is opened.
  if (playback !== undefined && !isPlayback(playback)) throw new Error('Invalid playback settings.');
  for (const target of targets) {
    // Read before the patch is assigned: `text` has to be the old text, from which followText
    // carries the formatting over.
    const { type, checklist, widget, text } = target as Partial<Item>;
    // The key alone counts here, so even a null is refused on an image. requireOwn wouldn't notice
    // that, as it lets null pass.
    if ('widget' in patch && (type !== 'note' || checklist)) throw new Error('Widget code belongs to a widget note.');
    if ('checklist' in patch && (type !== 'note' || widget))
      throw new Error('Checklist content belongs to a checklist note.');
    requireOwn(collection as Collection, target as Item, patch);
    // Items take x and y like any other field. For the rest, `placed` carries out the move itself
    // and answers a patch without them.
    Object.assign(target, collection === 'items' ? patch : placed(scene, collection as Collection, target, patch));
    // Object.assign has just written the null into the record. Deleting the key makes the field
    // absent before the record is validated.
    if (patch['groupId'] === null) delete (target as Item).groupId;
    if (patch['parentId'] === null) delete (target as Group).parentId;
    validateRecord(collection as Collection, target);
    if (collection === 'items' || collection === 'annotations') followText(target as Item, text, patch);
    // From now on the name is no longer that of its item.
    if (collection === 'layers' && 'name' in patch && (target as Layer).auto) (target as Layer).auto = false;
  }
}

/**
 * Names in these lists are parted by exactly one space, since requireOwn splits them there and a
 * second space would yield an empty name.
 */
const placing = 'x y rotation locked groupId';
const item = `name ${placing} w h`;
const stroke = `${placing} points color width opacity page`;
const style = 'fontSize fontFamily bold italic underline strike textAlign';
/** What can be set of each sort of object. Anything else would be kept, and nobody would see it. */
const ownFields: Readonly<Record<string, string>> = {
  group: 'name description color x y w h collapsed visible locked manualFrame parentId',
  layer: 'name color visible locked parentId',
  ...{ image: item, file: item, audio: item, video: `${item} playback`, pdf: `${item} page` },
  note: `${item} noteColor text textRuns ${style} checklist widget palette`,
  checklist: `${item} noteColor color ${style} checklist`,
  ...{ widget: `${item} noteColor widget`, palette: `${item} noteColor palette` },
  ...{ pen: stroke, highlighter: stroke, arrow: stroke, box: `${stroke} shape` },
  text: `${stroke} text textRuns ${style} textWidth textHeight`,
};

/**
 * Refuses the first key that this sort of object doesn't have. It looks at the target before the
 * patch, so a plain note that is about to get a checklist is still judged as a note, whose list
 * allows that.
 */
function requireOwn(collection: Collection, target: Item, patch: Fields): void {
  const content = (['checklist', 'widget', 'palette'] as const).find((field) => target[field]);
  // The content goes before the type: a note with a checklist counts as "checklist". Groups and
  // layers have no type here and are named after their collection, "groups" becoming "group".
  const sort = content ?? target.type ?? collection.slice(0, -1);
  const own = ownFields[sort]!.split(' ');
  // Null passes under any name, as it is the way to clear a field.
  const other = Object.keys(patch).find((key) => !own.includes(key) && patch[key] !== null);
  if (other)
    throw new Error(`Unsupported property: ${other}. Nobody would see it: this ${sort} has ${own.join(', ')}.`);
}

/** Only items are where they say. Groups and drawings are moved with all that they are made of; answers what is left to set. */
function placed(scene: Scene, collection: Collection, target: Target, { x, y, ...patch }: Fields): Fields {
  // For a group that is given w or h, the bounds are read once more after the move and become its
  // manual frame, with the given sides laid over them. A patch with w alone thus keeps the present
  // height.
  const isGroup = collection === 'groups';
  if (x !== undefined || y !== undefined) {
    const drawing = target as Annotation;
    if (!isGroup && drawing.parent) throw new Error('This moves with what it belongs to.');
    if (isGroup) requireFreeContents(scene, target.id);
    const from = isGroup ? groupBounds(scene, target as Group) : annotationBounds(drawing);
    // The patch holds a position but the move needs a distance. With bounds at x 100, y 40 and a
    // patch of x 250, dx is 150 and dy is 0, because a missing axis falls back to where the object
    // is.
    const [dx, dy] = [Number(x ?? from.x) - from.x, Number(y ?? from.y) - from.y];
    if (isGroup) withSceneIndex(scene, () => moveUnit(scene, selectionUnits(scene, [], [target.id])[0]!, dx, dy));
    else drawing.points = shifted(drawing.points, dx, dy);
  }
  // Its frame follows what is in it, unless it was given one.
  return 'w' in patch || 'h' in patch ? { ...groupBounds(scene, target as Group), manualFrame: true, ...patch } : patch;
}

/** What goes with a text when somebody writes it goes with it here too. */
function followText(record: Item, before: string | undefined, patch: Fields): void {
  // The patch has been assigned by now, so these are the new values; only `before` still holds the
  // old text.
  const { type, checklist, widget, palette } = record;
  // The text of a checklist is derived from it, and replaces a text that came in the same patch.
  if ('checklist' in patch) record.text = checklistText(record);
  else if (!('text' in patch)) return;
  // Runs given in the patch stand as they are. Otherwise the old ones are carried over from the
  // old text to the new.
  if (record.textRuns && !('textRuns' in patch))
    record.textRuns = runsAfter(record.textRuns, before ?? '', record.text ?? '');
  // A name in the same patch wins, and a note with a widget or palette keeps the name it has.
  if (type === 'note' && !widget && !palette && !('name' in patch))
    record.name = checklist ? checklistName(checklist) : noteName(record.text ?? '');
}

function isPlayback(value: unknown): boolean {
  if (!isObject(value)) return false;
  // Missing settings take a valid default, so { time: 5 } passes while { volume: 1.5 } doesn't.
  // Defaults stand in for undefined only, so a null is still tested.
  const { time = 0, volume = 1, unmutedVolume = 1, muted = false, loop = false, paused = false } = value;
  return (
    isWithin(time, 0, limits.seconds) &&
    [volume, unmutedVolume].every((level) => isWithin(level, 0, 1)) &&
    [muted, loop, paused].every(isFlag)
  );
}

function stack(scene: Scene, targets: readonly Target[], { collection, direction }: Action): void {
  // Whatever is neither "up" nor "front" goes down. "back" gives -1 and far, "down" gives -1 and a
  // single step.
  const way = direction === 'up' || direction === 'front' ? 1 : -1;
  const isFar = direction === 'front' || direction === 'back';
  if (collection === 'layers') stackLayers(scene, new Set(targets as Layer[]), way, isFar ? 'end' : 'step');
  else if (collection !== 'items') throw new Error('Reorder item or layer objects.');
  else if (isFar) sendItems(scene, new Set(targets as Item[]), way);
  else
    shiftItems(
      scene,
      targets.map(({ id }) => id),
      way,
    );
}

/**
 * A parent that is null or absent marks a record at the top and passes. Groups and layers are
 * checked apart, so a group can't name a layer as its parent.
 */
function checkTree(records: readonly (Group | Layer)[]): void {
  if (!new Tree(records).isSound()) throw new Error('Group/layer hierarchy is cyclic or exceeds 32 levels.');
  const ids = new Set(records.map(({ id }) => id));
  if (records.some(({ parentId }) => typeof parentId === 'string' && !ids.has(parentId)))
    throw new Error('Parent does not exist.');
}
