// How an item shows that it is selected, locked or hidden.

import { changesAround, idsIn } from '../../../model/changes.ts';
import type { Item } from '../../../model/scene.ts';
import { sceneIndex, withSceneIndex } from '../../../model/scene-index.ts';
import { hearAll } from '../../../page/announcement.ts';
import { setClass } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLoaded, scene } from '../board/scene.ts';
import { selected, selectionChanged } from '../board/selection.ts';
import { assetFocus, isHidden, itemLocked, shownChanged } from '../board/shown.ts';
import { elementMade, nodes } from './items.ts';
import { measureTexts } from './scrolling.ts';

/** Items whose marks may have changed; with `all`, any item's. */
const waiting = new Set<string>();
let all = false;
/**
 * This holds a reference, not a copy, so it tells what was selected before only as long as a
 * change of the selection puts a new set in place of the old one.
 */
let wasSelected = selected;

export function installMarks(): void {
  const work = (): void => withSceneIndex(scene, drawMarks);
  const markSome = (ids: Iterable<string>): void => {
    for (const id of ids) waiting.add(id);
    nextFrame(work);
  };
  const markAll = (): void => {
    all = true;
    nextFrame(work);
  };
  elementMade.hear(({ id }) => markSome([id]));
  selectionChanged.hear(() => {
    // Those that lost the selection must be drawn too: from a, b to b, c the ids are a, b, b, c,
    // and the set keeps three.
    markSome([...wasSelected, ...selected]);
    wasSelected = selected;
  });
  boardChanged.hear((change) => {
    if (changesAround(change)) markAll();
    else markSome(idsIn(change.items));
  });
  hearAll([shownChanged, boardLoaded], markAll);
}

function drawMarks(): void {
  const { itemById } = sceneIndex(scene);
  if (all) for (const item of scene.items) mark(item);
  else for (const id of waiting) mark(itemById.get(id));
  // Both are reset together, since a pass over the whole scene has covered the waiting ids as
  // well.
  all = false;
  waiting.clear();
}

function mark(item: Item | undefined): void {
  // An item without an element is passed over without loss: `elementMade` puts it in line again.
  // An id whose item is gone arrives as undefined and ends here, too.
  const element = item && nodes.get(item.id);
  if (!element) return;
  setClass(element, 'selected', selected.has(item.id));
  setClass(element, 'locked', itemLocked(item));
  // Has to be read before the next line overwrites it.
  const wasHidden = element.hidden;
  element.hidden = isHidden(item) || (!!assetFocus && assetFocus.id !== item.id);
  // Hidden texts have no height.
  if (wasHidden && !element.hidden) measureTexts(element);
}
