// A player that goes by frames. A browser's `currentTime` is not the time of the frame that shows: it runs on while frames
// are still on their way, and at n / fps it may still show the frame before. So whatever is shown or stored of a video's
// time goes by `playhead`, and each of its moves by `seek`.

import { clamp } from '../../model/clamp.ts';
import { frameTime, seekPoint, stepped } from '../time.ts';

type Watched = {
  /** The video in question, if there is one now. */
  player(): HTMLVideoElement | undefined;
  /** The time of the last frame that it has told of. */
  shownFrame(player: HTMLVideoElement): number | undefined;
  fps(): number;
  /** Called when it has been moved from here. */
  moved(): void;
};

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

/** A player that has not arrived after so many milliseconds is told again. */
const patience = 1000;

export function framePlayer({ player: playerNow, shownFrame, fps, moved }: Watched) {
  let sought: Move | undefined;

  /** In seconds; none while it isn't known. */
  function duration(): number | undefined {
    const length = playerNow()?.duration;
    return length && Number.isFinite(length) ? length : undefined;
  }

  /** The time of the frame that shows. */
  function playhead(): number {
    const player = playerNow();
    if (!player) return 0;
    const { currentTime } = player;
    if (sought?.player === player && Math.abs((sought.at ?? currentTime) - currentTime) < 0.0001) return sought.time;
    const shown = shownFrame(player);
    const isOld = shown === undefined || shown === sought?.from || player.seeking || player.ended;
    // A hidden page is told of no frames.
    return isOld || Math.abs(shown - currentTime) > 0.25 ? currentTime : frameTime(shown, fps());
  }

  /** One move at a time: a browser that is sent on before it has arrived may stay on the way for ever. */
  function seek(time: number): void {
    const player = playerNow();
    if (!player) return;
    const { begun } = sought ?? { begun: 0 };
    const waits = player.seeking && performance.now() - begun < patience;
    const to = clamp(time, 0, duration() ?? Number.POSITIVE_INFINITY);
    sought = { player, time: to, from: shownFrame(player), begun };
    if (!waits) go(sought);
    moved();
  }

  function go(move: Move): void {
    const { player, time } = move;
    move.begun = performance.now();
    player.currentTime = Math.min(seekPoint(time, fps()), player.duration || Number.POSITIVE_INFINITY);
    move.at = player.currentTime;
  }

  /** Resolves when the frame that was asked for has come. */
  async function arrived(): Promise<void> {
    const end = performance.now() + patience;
    const isUnderWay = (): boolean => !!playerNow()?.seeking || (!!sought && sought.at === undefined);
    while (isUnderWay() && performance.now() < end) await new Promise((next) => setTimeout(next, 10));
  }

  function pause(): void {
    const player = playerNow();
    if (!player || player.paused) return;
    player.pause();
    stay();
  }

  /**
   * For when the player has paused: it may show one more frame, which was on its way. The one that the user saw is the one
   * that counts.
   */
  function stay(): void {
    const player = playerNow();
    if (!player?.paused || player.ended || !duration() || sought?.at === player.currentTime) return;
    const time = playhead();
    // A busy browser may not have told of any frame yet. Then it is the one that belongs there.
    seek(time === player.currentTime ? stepped(time, 0, duration()!, fps()) : time);
  }

  function step(by: 1 | -1): void {
    pause();
    seek(stepped(playhead(), by, duration() ?? Number.NaN, fps()));
  }

  /** For when the player has arrived: it sets out for where it was sent meanwhile. */
  function goOn(): void {
    if (sought && sought.at === undefined) go(sought);
  }

  return { duration, playhead, seek, arrived, pause, stay, step, goOn };
}

/** What a player tells of itself. These events don't bubble, but can be heard on their way down. */
export const playerNews = [
  ...['timeupdate', 'seeking', 'seeked', 'loadedmetadata', 'loadeddata', 'durationchange'],
  ...['play', 'pause', 'ended', 'volumechange', 'ratechange', 'emptied'],
] as const;
