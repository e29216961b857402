// What lies under a pointer or holds the focus: the board, something on it, or a control above it.

import { isInTurned } from '../../../model/rotation.ts';
import type { Item, Point } from '../../../model/scene.ts';
import { openList } from '../../../page/announcement.ts';
import { scene } from '../board/scene.ts';
import { assetFocus, isHidden } from '../board/shown.ts';

/** Bars, menus, panels and controls. A press on them is theirs, and no gesture on the board. */
const controls = [
  '#review-transport',
  '#review-stage',
  '#video-review',
  '#toolbox',
  '#text-format',
  '#shape-picker',
  '.inline-text-editor',
  '#inspector',
  '#layers-panel',
  '#canvas-menu',
  '#focus-exit',
  '#asset-focus',
  '#welcome button',
  '#toast',
  '.pdf-controls',
  '.shared-badge',
  '.vq-video-controls',
  'audio',
  '.widget-code-editor',
  '.widget-body iframe',
  'button',
  'dialog',
].join();

export const isUi = (target: EventTarget | null): boolean => target instanceof Element && !!target.closest(controls);

/** A new note or a selected cell that will be opened by its first letter. */
export const isBlank = (target: EventTarget | null): boolean => target instanceof Element && !!target.closest('.blank');

/** A field where keys, the clipboard and double-clicks mean text. */
export const editable = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement &&
  !isBlank(target) &&
  (target.isContentEditable ||
    !!target.closest('input:not([type=range], [type=checkbox], [type=color]), textarea, select'));

/** Tests added here let a point fall through an item, such as a transparent pixel of a locked picture. */
export const seeThrough = openList<(item: Item, at: Point) => boolean>();

/** The topmost visible item at the world point. */
export function hitItem(at: Point): Item | undefined {
  return scene.items.findLast(
    (item) =>
      isInTurned(item, at, item.rotation) &&
      !isHidden(item) &&
      // Beside an asset that fills the window, the others aren't seen.
      (!assetFocus || assetFocus.id === item.id) &&
      ![...seeThrough].some((passes) => passes(item, at)),
  );
}
