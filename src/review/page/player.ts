// The video in review, and where exactly it stands. A browser's `currentTime` is not the time of the frame that shows:
// it runs on while frames are still on their way, and at n / fps it may still show the frame before. So all that the
// review shows and stores goes by `playhead`, and each of its moves by `seek`.

import { playerOf, shownFrames } from '../../canvas/page/view/timed-drawings.ts';
import { frameTime, seekPoint, stepped } from '../../media/time.ts';
import { announcement } from '../../page/announcement.ts';
import { review, reviewOpened } from './session.ts';
import { fps } from './settings.ts';

/** The video has moved, started, stopped or changed in any other way. */
export const playerChanged = announcement();

export const reviewVideo = (): HTMLVideoElement | undefined =>
  review && !review.isImage ? (playerOf(review.item.id) ?? undefined) : undefined;

/** In seconds; none while it isn't known. */
export function duration(): number | undefined {
  const length = reviewVideo()?.duration;
  return length && Number.isFinite(length) ? length : undefined;
}

/** The last move: as long as the player stands there, it shows the frame of that time. */
let sought:
  | {
      readonly player: HTMLVideoElement;
      readonly at: number;
      readonly time: number;
      /** The frame that showed before, and is still the last one told of until the next has come. */
      readonly from: number | undefined;
    }
  | undefined;

/** The time of the frame that shows. */
export function playhead(): number {
  const player = reviewVideo();
  if (!player) return 0;
  const { currentTime } = player;
  if (sought?.player === player && Math.abs(sought.at - currentTime) < 0.0001) return sought.time;
  const shown = shownFrames.get(player);
  const isOld = shown === undefined || shown === sought?.from || player.seeking || player.ended;
  // A hidden page is told of no frames.
  return isOld || Math.abs(shown - currentTime) > 0.25 ? currentTime : frameTime(shown, fps());
}

export function seek(time: number): void {
  const player = reviewVideo();
  if (!player) return;
  const to = Math.max(0, Math.min(time, duration() ?? Number.POSITIVE_INFINITY));
  const from = shownFrames.get(player);
  player.currentTime = Math.min(seekPoint(to, fps()), duration() ?? Number.POSITIVE_INFINITY);
  sought = { player, at: player.currentTime, time: to, from };
  playerChanged.tell();
}

export function pause(): void {
  const player = reviewVideo();
  if (!player || player.paused) return;
  player.pause();
  stay();
}

/** A player that pauses may show one more frame, which was on its way. The one that the user saw is the one that counts. */
function stay(): void {
  const player = reviewVideo();
  if (duration() && player?.paused && !player.ended && sought?.at !== player.currentTime) seek(playhead());
}

export function stepReview(by: 1 | -1): void {
  pause();
  seek(stepped(playhead(), by, duration() ?? Number.NaN, fps()));
}

const news = [
  ...['timeupdate', 'seeking', 'seeked', 'loadedmetadata', 'loadeddata', 'durationchange'],
  ...['play', 'pause', 'ended', 'volumechange', 'ratechange', 'emptied'],
];

/** Players' events don't bubble, but pass the board on their way down. */
export function installPlayer(items: HTMLElement): void {
  for (const type of news)
    items.addEventListener(
      type,
      ({ target }) => {
        if (target === reviewVideo()) playerChanged.tell();
      },
      true,
    );
  items.addEventListener('pause', ({ target }) => target === reviewVideo() && stay(), true);
  // A player that hasn't moved yet shows its poster, which is another frame.
  const showFrame = (): void => {
    const player = reviewVideo();
    const { currentTime = 0 } = player ?? {};
    if (player?.paused) player.currentTime = currentTime;
  };
  reviewOpened.hear(showFrame);
  items.addEventListener('loadeddata', ({ target }) => target === reviewVideo() && showFrame(), true);
}
