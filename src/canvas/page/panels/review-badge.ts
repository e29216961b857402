// The buttons "Review" and "Shared" that float over the picture or video under the pointer, or the selected one.

import { turnedBounds } from '../../../model/rotation.ts';
import type { Item, Point, Rect } from '../../../model/scene.ts';
import { hearAll, openList } from '../../../page/announcement.ts';
import { update } from '../../../page/elements.ts';
import { nextFrame } from '../../../page/frames.ts';
import { run } from '../../../page/results.ts';
import { reviewPlaces } from '../../badges.ts';
import { cameraMoved, onScreen, viewport } from '../board/camera.ts';
import { boardChanged } from '../board/edits.ts';
import { scene } from '../board/scene.ts';
import { selected, selectedItems, selectionChanged } from '../board/selection.ts';
import { assetFocus, isHidden, reviewId, shownChanged } from '../board/shown.ts';
import { tool, toolChanged } from '../board/tool.ts';
import { interaction } from '../gestures/gesture.ts';

/** Whoever reviews media adds this; until then there is nothing to open, and no button. */
export type Reviewer = { open(item: Item): unknown };
export const reviewers = openList<Reviewer>();
/** Whoever publishes reviews answers the way to copy the link of one that shows the item. */
export const reviewLinks = openList<(item: Item) => (() => unknown) | undefined>();

/** As wide as "Review", in pixels. */
const narrowest = 88;

const isReviewable = ({ type }: Item): boolean => type === 'image' || type === 'video';

/** The item under the pointer. */
let hovered: string | undefined;
let candidate: Item | undefined;

export function installReviewBadge(): void {
  const soon = (): void => {
    for (const _ of reviewers) {
      nextFrame(updateReviewBadge);
      return;
    }
  };
  hearAll([selectionChanged, cameraMoved, shownChanged, toolChanged, boardChanged], soon);
  const point = ({ target }: Event): void => {
    if (!(target instanceof Element) || target.closest('#floating-review, #floating-shared')) return;
    const under = target.closest<HTMLElement>('.reference')?.dataset['id'];
    if (under === hovered && !interaction) return;
    hovered = under;
    soon();
  };
  addEventListener('pointermove', point);
  // The board may move under a pointer that rests.
  addEventListener('pointerover', point);
  // Gestures hide them, and not all change something by their end.
  for (const end of ['pointerup', 'pointercancel']) addEventListener(end, soon);
  button('review').addEventListener(
    'click',
    run(() => {
      for (const { open } of reviewers) if (candidate) open(candidate);
      updateReviewBadge();
    }),
  );
  button('shared').addEventListener(
    'click',
    run(() => candidate && linkOf(candidate)?.()),
  );
}

function updateReviewBadge(): void {
  candidate = reviewed();
  const places = candidate && reviewPlaces(seenBox(candidate), viewport);
  place(button('review'), places?.review);
  place(button('shared'), candidate && linkOf(candidate) && places?.shared);
}

function reviewed(): Item | undefined {
  if (reviewId || tool !== 'select' || interaction) return undefined;
  const under = scene.items.find(({ id }) => id === hovered);
  const item = under && isReviewable(under) ? under : selected.size === 1 ? selectedItems()[0] : undefined;
  if (!item || !isReviewable(item) || isHidden(item) || (assetFocus && assetFocus.id !== item.id)) return undefined;
  const { x, y, w, h } = seenBox(item);
  // It would lie over what is beside something so small.
  if (w < narrowest) return undefined;
  return x + w >= 0 && y + h >= 0 && x <= viewport.w && y <= viewport.h ? item : undefined;
}

const seenBox = (item: Item): Rect => onScreen(turnedBounds(item, item.rotation));

function linkOf(item: Item): (() => unknown) | undefined {
  for (const copy of reviewLinks) return copy(item);
  return undefined;
}

const button = (name: string): HTMLElement => document.getElementById(`floating-${name}`)!;

function place(element: HTMLElement, at: Point | undefined): void {
  update(element, { hidden: !at });
  if (at) element.style.translate = `${at.x}px ${at.y}px`;
}
