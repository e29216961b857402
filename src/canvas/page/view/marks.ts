// How an item shows that it is selected, locked or hidden.

import { withSceneIndex } from '../../../model/scene-index.ts';
import { hearAll } from '../../../page/announcement.ts';
import { nextFrame } from '../../../page/frames.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLoaded, scene } from '../board/scene.ts';
import { selected, selectionChanged } from '../board/selection.ts';
import { assetFocus, isHidden, itemLocked, shownChanged } from '../board/shown.ts';
import { nodes } from './items.ts';

export function installMarks(): void {
  const work = { draw: () => withSceneIndex(scene, drawMarks) };
  const soon = (): void => nextFrame(work);
  hearAll([selectionChanged, shownChanged, boardChanged, boardLoaded], soon);
}

function drawMarks(): void {
  for (const item of scene.items) {
    const element = nodes.get(item.id);
    if (!element) continue;
    mark(element, 'selected', selected.has(item.id));
    mark(element, 'locked', itemLocked(item));
    const hidden = isHidden(item) || (!!assetFocus && assetFocus.id !== item.id);
    if (element.hidden !== hidden) element.hidden = hidden;
  }
}

function mark(element: HTMLElement, name: string, on: boolean): void {
  if (element.classList.contains(name) !== on) element.classList.toggle(name, on);
}
