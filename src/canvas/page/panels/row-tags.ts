// Labels over objects of the board that rows of a table are linked to.

import { groupBounds } from '../../../model/layout.ts';
import { turnedBounds } from '../../../model/rotation.ts';
import type { Rect } from '../../../model/scene.ts';
import { sceneIndex, withSceneIndex } from '../../../model/scene-index.ts';
import { hearAll } from '../../../page/announcement.ts';
import { make } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { tagPlace } from '../../badges.ts';
import { seenBounds } from '../../strokes.ts';
import { cameraMoved, onScreen, viewport } from '../board/camera.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLeaves, scene } from '../board/scene.ts';
import {
  assetFocus,
  drawingHidden,
  isGroupHidden,
  isHidden,
  parentOf,
  reviewId,
  shownChanged,
} from '../board/shown.ts';
import { touched } from '../board/touched.ts';
import { nodes } from '../view/items.ts';

/**
 * Keeps one element with tags for each linked object and moves it along with that object on the
 * screen. `showRowTags` replaces the whole set in `boxes`; from then on, changes of the camera,
 * the board or what is shown schedule `place`, which positions or hides each box. Boxes start
 * hidden and appear only once they have been placed. When the board leaves, the set is emptied.
 */
type Linked = { readonly kind: 'item' | 'group' | 'annotation'; readonly id: string };

export type LinkedRow = {
  readonly links: readonly Linked[];
  /** What the row has in the table's first column. */
  readonly label: string;
  readonly color?: string;
};

/** A box of tags for each linked object. */
let boxes: readonly { readonly object: Linked; readonly element: HTMLElement }[] = [];

/** Shows the rows of the open board's table, in their order; none when it has no table any more. */
export function showRowTags(rows: readonly LinkedRow[]): void {
  for (const { element, object } of boxes) {
    element.remove();
    // Otherwise an item that has lost its rows would keep the count of its former tags.
    nodes.get(object.id)?.style.removeProperty('--tags');
  }
  const byObject = new Map<string, { object: Linked; element: HTMLElement }>();
  for (const { links, label, color } of rows)
    for (const object of links) {
      // The kind is part of the key, so an item and a group with equal ids get separate boxes. Two
      // rows linked to one item share a box with two tags, in the order of the rows.
      const key = `${object.kind} ${object.id}`;
      const box = byObject.get(key) ?? { object, element: make('div', { className: 'row-tags', hidden: true }) };
      byObject.set(key, box);
      const tag = make('span', { className: 'one-line', dir: 'auto' }, label || 'Untitled');
      if (color) tag.style.setProperty('--tint', color);
      box.element.append(tag);
    }
  boxes = [...byObject.values()];
  document.getElementById('viewport')!.append(...boxes.map(({ element }) => element));
  scheduleProjectTags();
}

/**
 * `boundsOf` asks for the scene's index once for each box, so the whole pass runs within
 * `withSceneIndex`.
 */
const work = (): void => withSceneIndex(scene, place);

function scheduleProjectTags(): void {
  if (boxes.length) nextFrame(work);
}

export function installRowTags(): void {
  hearAll([cameraMoved, shownChanged, boardChanged, touched], scheduleProjectTags);
  boardLeaves.hear(() => showRowTags([]));
}

function place(): void {
  for (const { object, element } of boxes) {
    // During a review no object has bounds here, which hides all the boxes.
    const bounds = reviewId ? undefined : boundsOf(object);
    const at = bounds && tagPlace(onScreen(bounds), viewport);
    element.hidden = !at;
    if (!at) continue;
    const node = object.kind === 'item' ? nodes.get(object.id) : undefined;
    // What has a name or a text there has its tags above its edge.
    const isWithin = !!node && node.dataset['type'] !== 'note';
    // `100%` is the box's own height. With `at.y` at 100, a box 20 high goes to 100 within an
    // item, but to 92 - 20 = 72 above a note, group or drawing. With `at.y` at 10 the latter would
    // be negative, so it stops at 0.
    element.style.translate = `${at.x}px ${isWithin ? `${at.y}px` : `max(0px, ${at.y - 8}px - 100%)`}`;
    element.style.maxWidth = `${at.w}px`;
    // The file's name moves below them.
    const many = String(element.childElementCount);
    // Compared first, so that moving the camera doesn't write the same count again. A node without
    // the property gets it at the next placing.
    if (isWithin && node.style.getPropertyValue('--tags') !== many) node.style.setProperty('--tags', many);
  }
}

/**
 * Gives nothing for an object that is hidden or no longer in the scene, so a link may outlast its
 * target: the box is just hidden.
 */
function boundsOf({ kind, id }: Linked): Rect | undefined {
  const { itemById, groupById } = sceneIndex(scene);
  if (kind === 'group') {
    const group = groupById.get(id);
    return group && !isGroupHidden(group) ? groupBounds(scene, group) : undefined;
  }
  if (kind === 'item') {
    const item = itemById.get(id);
    // While one item has the focus, tags of the other items are hidden.
    if (assetFocus && assetFocus.id !== id) return undefined;
    // Rotation counts, so the tags keep to the box around the turned item.
    return item && !isHidden(item) ? turnedBounds(item, item.rotation) : undefined;
  }
  const drawing = scene.annotations.find((record) => record.id === id);
  return drawing && !drawingHidden(drawing) ? seenBounds(drawing, parentOf(drawing)) : undefined;
}
