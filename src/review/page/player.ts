// The video in review, and where exactly it stands. A browser's `currentTime` is not the time of the frame that shows:
// it runs on while frames are still on their way, and at n / fps it may still show the frame before. So all that the
// review shows and stores goes by `playhead`, and each of its moves by `seek`.

import { frameShown, playerOf, shownFrames } from '../../canvas/page/view/timed-drawings.ts';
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
type Move = {
  readonly player: HTMLVideoElement;
  readonly time: number;
  /** The frame that showed before, and is still the last one told of until the next has come. */
  readonly from: number | undefined;
  /** Where the player went for it; nowhere yet while it is still on its way to an earlier one. */
  at?: number;
  /** When the player last set out. */
  begun: number;
};
let sought: Move | undefined;

/** A player that has not arrived after so many milliseconds is told again. */
const patience = 1000;

/** The time of the frame that shows. */
export function playhead(): number {
  const player = reviewVideo();
  if (!player) return 0;
  const { currentTime } = player;
  if (sought?.player === player && Math.abs((sought.at ?? currentTime) - currentTime) < 0.0001) return sought.time;
  const shown = shownFrames.get(player);
  const isOld = shown === undefined || shown === sought?.from || player.seeking || player.ended;
  // A hidden page is told of no frames.
  return isOld || Math.abs(shown - currentTime) > 0.25 ? currentTime : frameTime(shown, fps());
}

/** One move at a time: a browser that is sent on before it has arrived may stay on the way for ever. */
export function seek(time: number): void {
  const player = reviewVideo();
  if (!player) return;
  const { begun } = sought ?? { begun: 0 };
  const waits = player.seeking && performance.now() - begun < patience;
  const to = Math.max(0, Math.min(time, duration() ?? Number.POSITIVE_INFINITY));
  sought = { player, time: to, from: shownFrames.get(player), begun };
  if (!waits) go(sought);
  playerChanged.tell();
}

function go(move: Move): void {
  const { player, time } = move;
  move.begun = performance.now();
  player.currentTime = Math.min(seekPoint(time, fps()), player.duration || Number.POSITIVE_INFINITY);
  move.at = player.currentTime;
}

/** Resolves when the frame that was asked for has come. */
export async function arrived(): Promise<void> {
  const end = performance.now() + patience;
  const isUnderWay = (): boolean => !!reviewVideo()?.seeking || (!!sought && sought.at === undefined);
  while (isUnderWay() && performance.now() < end) await new Promise((next) => setTimeout(next, 10));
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
  // While it plays, its own news come only four times a second.
  frameShown.hear((player) => player === reviewVideo() && playerChanged.tell());
  items.addEventListener('seeked', () => sought && sought.at === undefined && go(sought), true);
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
