// The transport below a video in review: playing, stepping, sound, and the points of the range.

import { playbackChanged } from '../../canvas/page/kinds/players.ts';
import { leaveKeys } from '../../media/page/video-controls.ts';
import { clamp } from '../../model/clamp.ts';
import { hearAll } from '../../page/announcement.ts';
import { byId, update } from '../../page/elements.ts';
import { nextFrame } from '../../page/frames.ts';
import { keepIcon } from '../../page/icons.ts';
import { run } from '../../page/results.ts';
import { keep, kept } from '../../page/storage.ts';
import { bottomBars } from '../../page/toast.ts';
import { duration, loads, playerChanged, playhead, reviewVideo, seek, stepReview } from './player.ts';
import {
  clearRange,
  followPlayhead,
  isWhole,
  range,
  rangeChanged,
  scrub,
  scrubbing,
  setReviewBoundary,
  toggleReviewPlayback,
} from './range.ts';
import { review, reviewOpened } from './session.ts';
import { fps, needsFrameRate, reviewLabel, settingsChanged } from './settings.ts';

const theaterKey = 'review-theater';
/**
 * Storage holds text, so nothing but the exact word "true" turns this on; with nothing kept it is
 * off.
 */
let theater = kept(theaterKey) === 'true';

/** Shows how the video in review stands. */
function updateReviewPlayback(): void {
  const player = reviewVideo();
  const isPlaying = !!player && !player.paused;
  document.body.classList.toggle('review-playing', isPlaying);
  // The choice stays on through a pause, as the button's ariaPressed shows, but the class needs a
  // playing video too and goes away until playback resumes.
  document.body.classList.toggle('review-theater', isPlaying && theater);
  byId('review-theater').ariaPressed = String(theater);
  // What stands above must run without a video as well, or the body would keep its playing and
  // theater classes after the video has gone.
  if (!player) return;
  const length = duration() ?? 0;
  const time = playhead();
  const { muted, volume, loop, playbackRate } = player;
  const isSilent = muted || volume === 0;
  const comes = loads() ? 'Loading… ' : '';
  update(byId('review-time'), { textContent: `${comes}${reviewLabel(time)} / ${reviewLabel(length, false)}` });
  keepIcon(byId('review-play'), isPlaying ? 'pause' : 'play', isPlaying ? 'Pause' : 'Play');
  keepIcon(byId('review-mute'), isSilent ? 'mute' : 'sound', isSilent ? 'Unmute video' : 'Mute video');
  update(byId('review-mute'), { ariaPressed: String(isSilent) });
  update(byId('review-loop'), { ariaPressed: String(loop) });
  update(byId<HTMLSelectElement>('review-speed'), { value: String(playbackRate) });
  // A muted video keeps its volume, so the slider shows 0 while muted and returns to the old level
  // afterwards.
  update(byId<HTMLInputElement>('review-volume'), { value: String(muted ? 0 : volume) });
  const slider = byId<HTMLInputElement>('review-scrub');
  // The limit comes before the value, because a range input cuts its value down to its max: 8 s
  // set while max is still 5 would land on 5. An unknown length gives a max of 1.
  update(slider, { max: String(length || 1) });
  // During a scrub the slider belongs to the reader's hand, and writing the playhead into it would
  // pull the knob away.
  if (!scrubbing) slider.valueAsNumber = player.ended ? length : time;
  update(slider, { ariaValueText: reviewLabel(time) });
  byId('review-fps').hidden = !needsFrameRate();
  updateRangeUI();
}

function updateRangeUI(): void {
  const length = duration() ?? 1;
  // A time as a percentage of the length, with an unset point counted as 0. In at 2 s and Out at 5
  // s of 10 s place the span at 20% with a width of 30%.
  const share = (time = 0): string => `${(time / length) * 100}%`;
  for (const [id, name, time] of [
    ['review-in', 'In', range.start],
    ['review-out', 'Out', range.end],
  ] as const) {
    const handle = byId(id);
    handle.hidden = time === undefined;
    handle.style.left = share(time);
    handle.title = `${name}: ${reviewLabel(time ?? 0)} — drag to adjust`;
  }
  const span = byId('review-span');
  span.hidden = !isWhole(range);
  span.style.left = share(range.start);
  span.style.width = share((range.end ?? 0) - (range.start ?? 0));
  byId('review-clear-range').hidden = range.start === undefined && range.end === undefined;
}

export function installTransport(): void {
  // The video is looked up at each event, not once at install, since another one or none may be in
  // review by then. Without a video the action is skipped.
  const on = (id: string, event: string, action: (control: HTMLInputElement, player: HTMLVideoElement) => unknown) =>
    byId(id).addEventListener(
      event,
      run(() => {
        const player = reviewVideo();
        return player && action(byId<HTMLInputElement>(id), player);
      }),
    );
  on('review-play', 'click', toggleReviewPlayback);
  on('review-prev', 'click', () => stepReview(-1));
  on('review-next', 'click', () => stepReview(1));
  on('review-loop', 'click', (_, player) => {
    // Unlike volume and playbackRate, loop fires no media event when it is set, so the change has
    // to be announced by hand.
    player.loop = !player.loop;
    playbackChanged();
    playerChanged.tell();
  });
  on('review-speed', 'change', ({ value }, player) => (player.playbackRate = Number(value)));
  on('review-mute', 'click', (_, player) => (player.muted = !player.muted));
  on('review-volume', 'input', ({ valueAsNumber }, player) => {
    player.volume = valueAsNumber;
    // Raising the volume of a muted video makes it audible; dragging to 0 leaves muted as it was.
    if (valueAsNumber) player.muted = false;
  });
  on('review-set-in', 'click', () => setReviewBoundary('start'));
  on('review-set-out', 'click', () => setReviewBoundary('end'));
  on('review-clear-range', 'click', clearRange);
  on('review-theater', 'click', () => {
    theater = !theater;
    keep(theaterKey, String(theater));
    // The video itself has not changed, but this brings updateReviewPlayback round to apply the
    // new choice.
    playerChanged.tell();
  });
  installScrubbing();
  leaveKeys(byId('review-volume'));
  installHandle('review-in', 'start');
  installHandle('review-out', 'end');

  const work = (): void => {
    // The review is checked when the work runs, not when it is asked for, as it may have closed in
    // between.
    if (!review) return;
    followPlayhead();
    updateReviewPlayback();
  };
  // Settings belong here because the time format and frame rate alter the labels and decide
  // whether the frame rate control shows.
  hearAll([playerChanged, rangeChanged, settingsChanged, reviewOpened], () => nextFrame(work));
  bottomBars.add(() => (review ? byId('review-transport') : null));
}

function installScrubbing(): void {
  const slider = byId<HTMLInputElement>('review-scrub');
  slider.addEventListener('pointerdown', () => scrub(true));
  slider.addEventListener('input', () => seek(slider.valueAsNumber));
  // Listened for on the window, since the pointer may be let go far from the slider. This also
  // ends the drags of the In and Out handles, which start a scrub but have no release listener of
  // their own.
  for (const end of ['pointerup', 'pointercancel']) addEventListener(end, () => scrubbing && scrub(false));
  byArrows(slider, stepReview);
}

/** A point of the range is dragged along the timeline, or moved frame by frame with the arrow keys. */
function installHandle(id: string, side: 'start' | 'end'): void {
  const handle = byId(id);
  handle.addEventListener('pointerdown', (event) => {
    event.preventDefault();
    // Capture keeps the moves coming to the handle once the pointer has left it, and lets the move
    // listener tell a drag from mere hovering.
    handle.setPointerCapture(event.pointerId);
    handle.focus();
    scrub(true);
  });
  handle.addEventListener('pointermove', ({ clientX, pointerId }) => {
    if (!handle.hasPointerCapture(pointerId)) return;
    // The slider is wider, by the width of its knob.
    const { left, width } = byId('review-markers').getBoundingClientRect();
    // With the marks starting at 100 px and 400 px wide, a pointer at 300 px is halfway, which is
    // 5 s of a 10 s video. Beyond either edge the point stays at that end.
    setReviewBoundary(side, clamp((clientX - left) / width, 0, 1) * (duration() ?? 0), false);
  });
  // At 25 fps one press moves the point by 0.04 s, from 2 to 2.04. An unset point starts from 0.
  byArrows(handle, (by) => setReviewBoundary(side, (range[side] ?? 0) + by / fps(), false));
}

/**
 * Keys other than the left and right arrows pass through untouched. For those two, the default is
 * prevented so that a range input does not also move by its own step, and propagation stops so
 * that key listeners further up do not act on the same press.
 */
function byArrows(control: HTMLElement, step: (by: 1 | -1) => void): void {
  control.addEventListener('keydown', (event) => {
    const by = event.key === 'ArrowLeft' ? -1 : event.key === 'ArrowRight' ? 1 : undefined;
    if (!by) return;
    event.preventDefault();
    event.stopPropagation();
    step(by);
  });
}
