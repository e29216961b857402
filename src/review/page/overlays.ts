// What lies over the item in review: the buttons at its corners, the guide of another aspect ratio, and the dark around
// it in theater mode.

import { camera, cameraMoved, onScreen, viewport } from '../../canvas/page/board/camera.ts';
import { nodes } from '../../canvas/page/view/items.ts';
import { turnedBounds } from '../../model/rotation.ts';
import { hearAll } from '../../page/announcement.ts';
import { byId, make } from '../../page/elements.ts';
import { nextFrame } from '../../page/frames.ts';
import { guideBox } from '../stage.ts';
import { fitReview, review, reviewClosed, reviewFitted, reviewOpened, stageBox } from './session.ts';

/**
 * A single element serves all reviews and is moved into the node of the item that is shown.
 */
const guide = make('div', { className: 'review-guide', hidden: true });

function positionReviewOverlays(): void {
  const dimmer = byId('review-dimmer');
  dimmer.hidden = !review;
  if (!review) {
    guide.remove();
    return;
  }
  const { item, isImage } = review;
  const stage = stageBox();
  const box = onScreen(turnedBounds(item, item.rotation));
  // Both are counted from the corner of the stage. For a picture on a stage 1000 wide, `right` is
  // 992 and the button, 32 further left, stands at 960. For a video it keeps to the item's corner,
  // but never beyond the stage.
  const right = isImage ? stage.w - 8 : Math.min(stage.w, box.x + box.w - stage.x) - 10;
  const top = isImage ? 8 : Math.max(0, box.y - stage.y) + 10;
  move(byId('review-exit'), right - 32, top);
  const expand = byId('review-expand');
  expand.hidden = !isImage;
  // Once a picture is larger than the stage its corner lies outside, and the clamp to 0 keeps the
  // button in sight.
  move(expand, Math.max(0, box.x - stage.x + 10), Math.max(0, box.y - stage.y + 10));
  // The box is counted from the viewport, but the dimmer is placed on the page, so the viewport's
  // own offset is added.
  move(dimmer, box.x + viewport.x, box.y + viewport.y);
  dimmer.style.width = `${box.w}px`;
  dimmer.style.height = `${box.h}px`;
  updateReviewEffects();
}

const move = (element: HTMLElement, x: number, y: number): void => {
  element.style.translate = `${x}px ${y}px`;
};

function updateReviewEffects(): void {
  const ratio = Number(byId<HTMLSelectElement>('review-guides').value);
  // A choice that reads as 0 or as no number means no guide.
  guide.hidden = !ratio;
  if (!review || !ratio) return;
  const { x, y, w, h } = guideBox(review.item, ratio);
  Object.assign(guide.style, { left: `${x}px`, top: `${y}px`, width: `${w}px`, height: `${h}px` });
  const element = nodes.get(review.item.id);
  // Inside the item's node the guide moves along with it. It is appended again when the review
  // shows another item or the node was made anew.
  if (guide.parentElement !== element) element?.append(guide);
}

export function installOverlays(): void {
  // The review may end before the next frame comes, which is why `positionReviewOverlays` looks at
  // `review` again.
  const soon = (): void => {
    if (review) nextFrame(positionReviewOverlays);
  };
  hearAll([cameraMoved, reviewFitted, reviewOpened], soon);
  // Closing doesn't wait for a frame: the dimmer goes, and the guide leaves the item's node, at
  // once.
  reviewClosed.hear(positionReviewOverlays);
  byId('review-guides').addEventListener('change', updateReviewEffects);
  // At exactly 1 the picture is shown whole again; at any other zoom it goes to its own size.
  byId('review-expand').addEventListener('click', () => fitReview(camera().z === 1 ? undefined : 1));
  installHover();
}

/**
 * The way out shows while the pointer moves over the stage. The settings of the tools cover a corner of it, so they show
 * only while the pointer is with them or the tools.
 */
function installHover(): void {
  let timer = 0;
  const { classList } = document.body;
  const hide = (): void => classList.remove('review-hover');
  addEventListener('pointermove', ({ clientX, clientY, target }) => {
    if (!review) return;
    const { left, right, top, bottom } = byId('review-stage').getBoundingClientRect();
    // Each move starts the wait anew, so the button goes 1.8 seconds after the last move over the
    // stage.
    clearTimeout(timer);
    const isOver = clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
    const isOnSettings = target instanceof Element && !!target.closest('#toolbox, #shape-picker');
    // The button counts too, where it reaches beyond the stage.
    classList.toggle('review-hover', isOver || byId('review-exit').contains(target as Node));
    // Set from the left edge of the stage onwards, except over the tools and their settings.
    classList.toggle('review-clear', clientX >= left && !isOnSettings);
    if (isOver) timer = window.setTimeout(hide, 1800);
  });
  reviewClosed.hear(() => {
    hide();
    classList.remove('review-clear');
  });
}
