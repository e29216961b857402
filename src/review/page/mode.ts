// Presses, keys and the wheel while a review is open: the tools draw on the item, and nothing else on the board moves.

import { camera, localPoint, moveCamera, onScreen, zoomAt } from '../../canvas/page/board/camera.ts';
import { spaceDown, type Tool, tool } from '../../canvas/page/board/tool.ts';
import type { Start } from '../../canvas/page/gestures/gesture.ts';
import type { Mode } from '../../canvas/page/gestures/order.ts';
import { panFrom } from '../../canvas/page/gestures/pan.ts';
import { editable, isUi } from '../../canvas/page/view/targets.ts';
import { defaultChord, mappedShortcut } from '../../chrome/page/shortcuts.ts';
import { latinKey } from '../../chrome/shortcut-table.ts';
import { turnedBounds } from '../../model/rotation.ts';
import { findBesideBoard } from '../../page/elements.ts';
import { run } from '../../page/results.ts';
import { exitPlaybackFullscreen, isFullscreen } from './fullscreen.ts';
import { reviewVideo, stepReview } from './player.ts';
import { setReviewBoundary, toggleReviewPlayback } from './range.ts';
import { closeReview, isThere, review } from './session.ts';

/** Is the pointer over the item in review? Its edges count. */
function reviewContains(event: { clientX: number; clientY: number }): boolean {
  // A review can outlast its item while a comment on it is being written. Nothing counts as over
  // the item then.
  if (!review || !isThere(review)) return false;
  // These are the upright bounds of the turned item, so the empty corners beside a rotated picture
  // count as well.
  const { x, y, w, h } = onScreen(turnedBounds(review.item, review.item.rotation));
  const at = localPoint(event);
  return at.x >= x && at.x <= x + w && at.y >= y && at.y <= y + h;
}

/**
 * Undefined leaves the press to the board's own gestures, 'done' ends it here, and an object
 * follows it until the release.
 */
const press: Start = (press) => {
  if (!review) return undefined;
  const { event, on } = press;
  const { button } = event;
  if (button === 1) return undefined;
  // The right button, or the left one with Space held, pans a picture. On a video the right button
  // falls through to 'done' below.
  if (review.isImage && (button === 2 || (button === 0 && spaceDown))) return panFrom(press);
  if (button !== 0) return 'done';
  const selects = tool === 'select';
  if (!reviewContains(event)) {
    // A press beside a picture ends the review with the select tool alone; a stroke of a brush
    // that begins too far out must not. Beside a video nothing happens.
    if (review.isImage && selects) closeReview();
    return 'done';
  }
  const isOnDrawing = on === 'drawing' || on === 'handle' || on === 'rotation';
  // Drawing tools, and drawings with their handles, work in a review as they do on the board.
  if (!selects || isOnDrawing) return undefined;
  event.preventDefault();
  return {
    move() {},
    end: (at) => {
      // Playback turns on the release, and not if the pointer has left the item by then. For a
      // picture this does nothing, as `toggleReviewPlayback` finds no video.
      if (at && reviewContains(at.event)) void run(toggleReviewPlayback)();
    },
  };
};

/** What the board's own keys do in a review too. */
const commands: readonly string[] = 'save save-as undo redo select brush arrow box text eraser'.split(' ');
/**
 * The tools with which the bracket keys go through to the board.
 */
const brushes: readonly Tool[] = ['pen', 'highlighter', 'arrow', 'box'];

/**
 * Looked up by the lower-case name of the key. The arrows ask for a video first, since a picture
 * has no frames to step through.
 */
const keys: Readonly<Record<string, () => unknown>> = {
  i: () => setReviewBoundary('start'),
  o: () => setReviewBoundary('end'),
  ' ': toggleReviewPlayback,
  arrowleft: () => reviewVideo() && stepReview(-1),
  arrowright: () => reviewVideo() && stepReview(1),
  escape: leave,
};

/**
 * False passes the key on to the board, true keeps it from there, whether or not anything was done
 * with it. An open dialog comes before the review.
 */
function key(event: KeyboardEvent): boolean {
  if (!review || findBesideBoard('dialog[open]')) return false;
  const { target } = event;
  const name = latinKey(event).toLowerCase();
  if (editable(target) && !isPassedOn(event, name)) {
    // The first Escape in a text field gives up the focus, and the next one can leave the review.
    if (name === 'escape') (target as HTMLElement).blur();
    return true;
  }
  const mapped = mappedShortcut(event);
  // A mapped shortcut that isn't among `commands` counts as a chord below, finds no action and
  // ends with true, so the board never gets it.
  if (mapped ? commands.includes(mapped.id) : isForBoard(name, event)) return false;
  const isChord = mapped || defaultChord(event) || event.ctrlKey || event.metaKey || event.altKey;
  const action = isChord || isForControl(target, name) ? undefined : keys[name];
  // A menu closes by itself.
  if (!action || (name === 'escape' && findBesideBoard(':popover-open:not(#toast)'))) return true;
  event.preventDefault();
  // The frame rate list gives up the focus, so that the following keys are for the review and not
  // for choosing another rate.
  if (target instanceof HTMLSelectElement) target.blur();
  // Holding Space toggles playback once, while a held arrow goes on stepping from frame to frame.
  if (!event.repeat || name.startsWith('arrow')) void run(action)();
  return true;
}

/** Whoever has just chosen the frame rate from its list goes on with playing, marking and saving. */
const isPassedOn = ({ target, ctrlKey, metaKey }: KeyboardEvent, name: string): boolean =>
  target instanceof HTMLSelectElement && (ctrlKey || metaKey || /^[io ]$/.test(name));

/** Space pans a picture; brackets change the size of a brush. */
const isForBoard = (name: string, { ctrlKey, metaKey }: KeyboardEvent): boolean =>
  (name === ' ' && !!review?.isImage) ||
  (/^[[\]]$/.test(name) && brushes.includes(tool)) ||
  (name === 'y' && (ctrlKey || metaKey));

/** With the focus on a control, Space presses it, and the arrows move a slider. */
const isForControl = (target: EventTarget | null, name: string): boolean =>
  target instanceof HTMLInputElement && target.type === 'range'
    ? name.startsWith('arrow')
    : name === ' ' && target instanceof Element && target.matches('button, summary, input');

/**
 * Goes back one stage at a time: a picture that was zoomed or moved returns to its opening camera,
 * then fullscreen ends, then the review. The numbers can be compared exactly, because `opening` is
 * a copy of the camera after the last whole fit.
 */
function leave(): void {
  if (!review) return;
  const { x, y, z } = camera();
  const { opening, isImage } = review;
  if (isImage && (x !== opening.x || y !== opening.y || z !== opening.z)) moveCamera(opening);
  else if (isFullscreen) exitPlaybackFullscreen();
  else closeReview();
}

function wheel(event: WheelEvent): boolean {
  if (!review) return false;
  // The exponent makes equal turns up and down cancel out: a deltaY of -300 gives e^0.45, about
  // 1.57, and 300 gives about 0.64. Over a video the wheel is taken without effect.
  if (review.isImage && !isUi(event.target)) zoomAt(Math.exp(-event.deltaY * 0.0015), localPoint(event));
  return true;
}

export const reviewMode: Mode = { press, key, wheel };
