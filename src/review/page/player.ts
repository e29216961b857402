// The video in review, which goes by frames.

import { playerOf } from '../../canvas/page/view/timed-drawings.ts';
import { framePlayer, playerNews } from '../../media/page/frame-player.ts';
import { findBegin, standsAt } from '../../media/page/shown-frames.ts';
import { announcement } from '../../page/announcement.ts';
import { review, reviewOpened } from './session.ts';
import { fps } from './settings.ts';

/** The video has moved, started, stopped or changed in any other way. */
export const playerChanged = announcement();

export const reviewVideo = (): HTMLVideoElement | undefined =>
  review && !review.isImage ? (playerOf(review.item.id) ?? undefined) : undefined;

const frames = framePlayer({
  player: reviewVideo,
  fps,
  moved: () => playerChanged.tell(),
});
export const {
  duration,
  frame,
  playhead,
  destination,
  arrived,
  underWay,
  loads,
  seek,
  toggle,
  pause,
  step: stepReview,
} = frames;

export function installPlayer(items: HTMLElement): void {
  for (const type of playerNews)
    items.addEventListener(
      type,
      ({ target }) => {
        if (target === reviewVideo()) playerChanged.tell();
      },
      true,
    );
  items.addEventListener('pause', ({ target }) => target === reviewVideo() && frames.stay(), true);
  // A player that hasn't moved yet shows its poster, which is another frame.
  const showFrame = (): void => {
    const player = reviewVideo();
    if (!player) return;
    if (player.paused) player.currentTime = standsAt(player);
    void findBegin(player).then(() => playerChanged.tell());
  };
  reviewOpened.hear(showFrame);
  items.addEventListener('loadeddata', ({ target }) => target === reviewVideo() && showFrame(), true);
}
