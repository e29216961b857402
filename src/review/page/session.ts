// Which video or picture is in review. The board's own camera is moved to show it on the stage; when the review ends,
// everything is as it was before.

import { canEdit } from '../../canvas/page/board/access.ts';
import { camera, moveCamera, viewport } from '../../canvas/page/board/camera.ts';
import { boardChanged, complete, edit } from '../../canvas/page/board/edits.ts';
import { boardLeaves, scene } from '../../canvas/page/board/scene.ts';
import { groupSelection, selected, setSelection } from '../../canvas/page/board/selection.ts';
import { assetFocus, isHidden, setAssetFocus, setReview } from '../../canvas/page/board/shown.ts';
import { setTool, type Tool, tool } from '../../canvas/page/board/tool.ts';
import { finishInteraction } from '../../canvas/page/gestures/gesture.ts';
import { playerOf } from '../../canvas/page/view/timed-drawings.ts';
import { isolated } from '../../model/isolated.ts';
import { turnedBounds } from '../../model/rotation.ts';
import type { Annotation, Camera, Item, Rect } from '../../model/scene.ts';
import { announcement } from '../../page/announcement.ts';
import { byId } from '../../page/elements.ts';
import { leaveNoKeys } from '../../page/keyboard.ts';
import { toast } from '../../page/toast.ts';
import { stageCamera } from '../stage.ts';
import { isBegun } from './drafts.ts';

export type Review = {
  item: Item;
  readonly isImage: boolean;
  /** How the board was before. */
  readonly back: {
    readonly camera: Readonly<Camera>;
    readonly focus: typeof assetFocus;
    readonly items: readonly string[];
    readonly groups: readonly string[];
    readonly tool: Tool;
    /** Other videos that were playing. */
    readonly playing: readonly Item[];
  };
  /** The camera that shows the whole item. */
  opening: Readonly<Camera>;
  /** What was drawn on the item when it left the board. */
  lost?: readonly Annotation[] | undefined;
};

export let review: Review | undefined;

export const reviewOpened = announcement<Review>();
/** `next` is what takes its place at once: an item whose review begins, or another board. */
export const reviewClosed = announcement<{ next?: Item | 'board' }>();
export const reviewFitted = announcement();

export function openReview(item: Item): void {
  if (review?.item === item) return;
  leave(item);
  finishInteraction();
  const isImage = item.type === 'image';
  const playing = scene.items.filter(({ id, type }) => type === 'video' && playerOf(id)?.paused === false);
  for (const { id } of playing) playerOf(id)?.pause();
  const back = {
    camera: { ...camera() },
    focus: assetFocus,
    items: [...selected],
    groups: [...groupSelection],
    tool,
    playing: playing.filter((other) => other !== item),
  };
  // From now on, comments of guests come here too, and not as notes beside it.
  if (isImage && !item.reviewComments && canEdit()) complete(item, { reviewComments: [] });
  review = { item, isImage, back, opening: back.camera };
  setReview(item.id);
  setAssetFocus({ id: item.id, camera: back.focus?.camera ?? back.camera });
  setSelection([item.id]);
  setTool('select');
  showPanels(true);
  reviewOpened.tell(review);
  fitReview();
}

export const closeReview = (): void => leave();

/** Is the item still on the board? */
export const isThere = ({ item }: Review): boolean => scene.items.includes(item);

/** Changes the item in review. If somebody has removed it meanwhile, it comes back, with what was drawn on it. */
export function editItem(change: (item: Item) => void): void {
  const { item, lost = [] } = review!;
  edit(() => {
    if (!isThere(review!)) {
      const groups = new Set(scene.groups.map(({ id }) => id));
      const back = <R extends Item | Annotation>(record: R): R =>
        Object.assign(record, record.groupId && !groups.has(record.groupId) && { groupId: null });
      scene.items.push(back(item));
      scene.annotations.push(...lost.map((drawing) => back({ ...drawing })));
    }
    change(item);
  });
}

/** Shows the item as large as the stage lets it be, or at the given zoom. */
export function fitReview(zoom?: number): void {
  if (!review) return;
  const { item } = review;
  fitted = boxOf(item);
  moveCamera(stageCamera(fitted, stageBox(), zoom));
  if (!zoom) review.opening = { ...camera() };
  reviewFitted.tell();
}

/** The part of the board, in the viewport's pixels, that bars and panels leave free. */
export function stageBox(): Rect {
  const { x, y, width, height } = byId('review-stage').getBoundingClientRect();
  return { x: x - viewport.x, y: y - viewport.y, w: width, h: height };
}

let fitted: Rect | undefined;

const boxOf = (item: Item): Rect => turnedBounds(item, item.rotation);

function leave(next?: Item): void {
  if (!review) return;
  const { back } = review;
  end();
  const isOnBoard = (id: string): boolean => scene.items.some((item) => item.id === id);
  setReview(undefined);
  setAssetFocus(back.focus && isOnBoard(back.focus.id) ? back.focus : undefined);
  moveCamera(back.camera);
  setSelection(back.items.filter(isOnBoard), back.groups);
  setTool(back.tool);
  for (const item of back.playing)
    if (!isHidden(scene.items.find(({ id }) => id === item.id)))
      playerOf(item.id)
        ?.play()
        .catch(() => {});
  reviewClosed.tell({ next });
}

/** The review itself is over; what the board shows is up to the caller. */
function end(): void {
  review = undefined;
  finishInteraction();
  showPanels(false);
}

function showPanels(isOpen: boolean): void {
  const { classList } = document.body;
  classList.toggle('review-mode', isOpen);
  classList.toggle('review-image', !!review?.isImage);
  byId('review').hidden = !isOpen;
  byId('video-review').ariaLabel = review?.isImage ? 'Image review' : 'Video review';
  // The tool rail has other tools now, and more room for them.
  dispatchEvent(new Event('resize'));
}

export function installSession(): void {
  new ResizeObserver(() => fitReview()).observe(byId('review-stage'));
  boardChanged.hear(({ by, annotations }) => {
    if (!review) return;
    const { id } = review.item;
    const item = scene.items.find((other) => other.id === id);
    if (item) {
      // An undo brings back another record.
      Object.assign(review, { item, lost: undefined });
      if (JSON.stringify(boxOf(item)) !== JSON.stringify(fitted)) fitReview();
      return;
    }
    review.lost ??= annotations.removed.filter(({ parent }) => parent === id);
    // Who writes about it goes on writing.
    if (isBegun(review.item)) return;
    toast(`${isolated(review.item.name)} was removed from the board.`);
    if (by !== 'undo') leaveNoKeys();
    closeReview();
  });
  boardLeaves.hear(() => {
    if (!review) return;
    end();
    reviewClosed.tell({ next: 'board' });
  });
}
