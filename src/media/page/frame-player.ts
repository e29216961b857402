// A player that goes by frames. What is shown or stored of a video's time goes by `playhead`, and each of its moves by
// `seek`: at n / fps itself browsers often show the frame before.

import { clamp } from '../../model/clamp.ts';
import { frameTime, seekPoint, stepped } from '../time.ts';
import { filmBegin, findBegin, isBeginKnown, lastTold, shownTime } from './shown-frames.ts';
import { knownLength } from './video-length.ts';

type Watched = {
  /** The video in question, if there is one now. */
  player(): HTMLVideoElement | undefined;
  fps(): number;
  /** Called when it has been moved from here. */
  moved(): void;
};

type Move = {
  readonly player: HTMLVideoElement;
  readonly time: number;
  readonly isStep: boolean;
  /** Where the player went for it; nowhere yet while it is still on its way to an earlier one. */
  at?: number;
  /** When the player last set out, and which frame it had told of. */
  begun: number;
  from?: number | undefined;
  /** It has arrived. */
  isThere?: boolean;
  /** It has had the time to tell of the frame. */
  isOver?: boolean;
};

/** A player that has not arrived after so many milliseconds is told again. */
const patience = 1000;
/** Between a player's arrival and its word of the frame that shows then, in milliseconds at most. */
const word = 50;
/** Shorter waits are nobody's concern. */
const noticed = 400;

export function framePlayer({ player: playerNow, fps, moved }: Watched) {
  let sought: Move | undefined;
  /** Playing was asked for, and waits for the frame that it begins with. */
  let willPlay = false;
  let waitsSince: number | undefined;

  /** In seconds; none while it isn't known. */
  function duration(): number | undefined {
    const player = playerNow();
    return player && knownLength(player);
  }

  /** The time of the frame that shows. */
  function playhead(): number {
    const player = playerNow();
    if (!player) return 0;
    return isUnderWay() && lastTold(player) === undefined ? sought!.time : frameTime(shownTime(player), fps());
  }

  /** Where the last move leads, until its frame shows. */
  const destination = (): number => (isUnderWay() ? sought!.time : playhead());

  function isUnderWay(): boolean {
    if (!sought || sought.isOver || sought.player !== playerNow()) return false;
    if (sought.isThere && lastTold(sought.player) !== sought.from) return false;
    return sought.at === undefined || Math.abs(sought.at - sought.player.currentTime) < 0.0001;
  }

  /** One move at a time: a browser that is sent on before it has arrived may stay on the way for ever. */
  function seek(time: number, isStep = false): void {
    const player = playerNow();
    if (!player) return;
    const { begun } = sought ?? { begun: 0 };
    const waits = player.seeking && performance.now() - begun < patience;
    const move: Move = { player, time: clamp(time, 0, duration() ?? Infinity), isStep, begun };
    sought = move;
    if (!isBeginKnown(player)) void findBegin(player).then(() => sought === move && go(move));
    else if (!waits) go(move);
    moved();
  }

  function go(move: Move): void {
    const { player, time } = move;
    move.begun = performance.now();
    move.from = lastTold(player);
    player.currentTime = Math.min(filmBegin(player) + seekPoint(time, fps()), player.duration || Infinity);
    move.at = player.currentTime;
  }

  /** Has the picture kept the user waiting? */
  function loads(): boolean {
    const player = playerNow();
    if (!player?.seeking && (!player || player.paused || player.readyState > 2)) {
      waitsSince = undefined;
      return false;
    }
    waitsSince ??= performance.now();
    const waited = performance.now() - waitsSince;
    if (waited < noticed) setTimeout(moved, noticed - waited);
    return waited >= noticed;
  }

  /** Resolves when the frame that was asked for has come. */
  async function arrived(): Promise<void> {
    const end = performance.now() + patience;
    const isMoving = (): boolean => !!playerNow()?.seeking || (isUnderWay() && sought!.at === undefined);
    while (isMoving() && performance.now() < end) await new Promise((next) => setTimeout(next, 10));
  }

  /** Plays, or pauses. */
  async function toggle(): Promise<void> {
    const player = playerNow();
    if (!player) return;
    if (willPlay || !player.paused) {
      pause();
      return;
    }
    willPlay = true;
    await arrived();
    if (!willPlay || player !== playerNow()) return;
    willPlay = false;
    await player.play();
  }

  function pause(): void {
    willPlay = false;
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
    // It is to go elsewhere, or stands there already.
    if (!player?.paused || player.ended || !duration() || isUnderWay() || sought?.at === player.currentTime) return;
    // A busy browser may not have told of any frame yet. Then it is the one that belongs there.
    seek(lastTold(player) !== undefined ? playhead() : stepped(playhead(), 0, length(), fps()));
  }

  function step(by: 1 | -1): void {
    pause();
    // In a film of another rate, a step may lead to the same frame: the next one goes on from there.
    const from = sought?.isStep && sought.at === playerNow()?.currentTime ? sought.time : destination();
    seek(stepped(from, by, length(), fps()), true);
  }

  /** How long there are frames. */
  const length = (): number => (duration() ?? Number.NaN) - filmBegin(playerNow()!);

  /** For when the player has arrived: it sets out for where it was sent meanwhile. */
  function goOn(): void {
    const move = sought;
    if (!move) return;
    if (move.at === undefined) {
      if (isBeginKnown(move.player)) go(move);
      return;
    }
    move.isThere = true;
    setTimeout(() => {
      move.isOver = true;
      if (move === sought) moved();
    }, word);
  }

  return { duration, playhead, destination, isUnderWay, loads, seek, arrived, toggle, pause, stay, step, goOn };
}

/** What a player tells of itself. These events don't bubble, but can be heard on their way down. */
export const playerNews = [
  ...['timeupdate', 'seeking', 'seeked', 'loadedmetadata', 'loadeddata', 'durationchange'],
  ...['play', 'pause', 'ended', 'volumechange', 'ratechange', 'emptied', 'waiting', 'playing'],
] as const;
