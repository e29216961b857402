// A player that goes by frames. Each of its moves ends at a frame that it has told of, and what is shown or stored of a video's
// time goes by that.

import { clamp } from '../../model/clamp.ts';
import { type Frame, frameTime, nearestRate, reach } from '../time.ts';
import { filmBegin, findBegin, frameLength, heard, microseconds, shownFrame } from './shown-frames.ts';
import { knownLength } from './video-length.ts';

type Watched = {
  /** The video in question, if there is one now. */
  player(): HTMLVideoElement | undefined;
  fps(): number;
  /** Called when it has been moved from here. */
  moved(): void;
};

/** What the player is on its way to. */
type Aim = {
  readonly player: HTMLVideoElement;
  time: number;
  /** What that is: when a frame begins that was seen, any moment, or one from which on the first frame is meant. */
  is: 'frame' | 'moment' | 'begin';
  /** And from there so many frames on. */
  steps: number;
};

/** A player that has not arrived after so many milliseconds is told again, if it is to go elsewhere. */
const patience = 1000;
/** Between a player's arrival and its word of the frame that shows then, in milliseconds at most. */
const word = 400;
/** The same if it has told of the right one on the way. */
const laterWord = 60;
/** A step that takes so many milliseconds keeps those after it waiting. */
const slow = 100;
/** Shorter waits are nobody's concern. */
const noticed = 400;

export function framePlayer({ player: playerNow, fps, moved }: Watched) {
  let aim: Aim | undefined;
  let way: Promise<void> | undefined;
  /** Playing was asked for, and waits for the frame that it begins with. */
  let willPlay = false;
  let waitsSince: number | undefined;

  /** In seconds; none while it isn't known. */
  function duration(): number | undefined {
    const player = playerNow();
    return player && knownLength(player);
  }

  /** The frame that shows. */
  function frame(): Frame {
    const player = playerNow();
    return player ? shownFrame(player) : { begin: 0, length: 0 };
  }

  /** Its time, as it is stored. */
  const playhead = (): number => frameTime(frame(), fps());

  /** What the player is on its way to, if it is. */
  const underWay = (): Aim | undefined => (aim?.player === playerNow() ? aim : undefined);

  /** Where the last move leads. Until its frame shows, that isn't known exactly. */
  function destination(): number {
    const now = underWay();
    if (!now) return playhead();
    const { player, steps } = now;
    const begin = Math.max(0, start(now) + steps * stride(player));
    return frameTime({ begin, length: frameLength(player) }, fps());
  }

  /** Where its steps begin: a moment lies within a frame. */
  function start({ time, is, steps }: Aim): number {
    const beat = 1 / fps();
    return steps && is === 'moment' ? Math.floor(reach({ begin: time, length: beat }) / beat) * beat : time;
  }

  /** How far a step goes: a beat, or to the frame that is nearest to that. */
  function stride(player: HTMLVideoElement): number {
    const beat = 1 / fps();
    // In recordings, some come a little early: that would add up.
    const length = 1 / nearestRate(frameLength(player));
    return length < beat ? Math.round(beat / length) * length : beat;
  }

  /** To the frame that shows then or, with `isBegin`, to the first that begins then. */
  function seek(time: number, isBegin = false): void {
    const player = playerNow();
    if (player)
      go({ player, time: clamp(time, 0, duration() ?? Infinity), is: isBegin ? 'begin' : 'moment', steps: 0 });
  }

  function go(next: Aim): void {
    aim = next;
    way ??= travel().finally(() => {
      way = undefined;
      moved();
    });
    moved();
  }

  /** Resolves when the frame that was asked for shows. */
  const arrived = async (): Promise<void> => way;

  async function travel(): Promise<void> {
    let isSlow = false;
    while (aim) {
      const now: Aim = aim;
      await findBegin(now.player);
      const { player, time, is, steps: all } = now;
      // Where each takes long, several are one.
      const steps = isSlow ? all : Math.sign(all);
      const length = frameLength(player);
      const step = stride(player);
      const isIt = ({ begin }: Frame): boolean =>
        steps ? begin !== time : is !== 'begin' || reach({ begin, length }) >= time;
      // Where a frame begins, browsers often show the one before.
      const first = start(now) + steps * step + Math.min(length, step) / (steps ? 2 : 4);
      const next = steps ? Math.sign(steps) * step : length / 2;
      const begun = performance.now();
      for (let more = 0; ; more += next) {
        await look(now, first + more, isIt);
        if (aim !== now || player.seeking || isIt(shownFrame(player)) || Math.abs(more) >= length) break;
      }
      isSlow = performance.now() - begun > slow;
      if (aim !== now || player.seeking) continue;
      Object.assign(now, { time: shownFrame(player).begin, is: 'frame', steps: now.steps - steps });
      if (!now.steps) aim = undefined;
    }
  }

  /** One move at a time: a browser that is sent on before it has arrived may stay on the way for ever. */
  async function look(now: Aim, time: number, isIt: (frame: Frame) => boolean): Promise<void> {
    const { player, steps } = now;
    const isOff = (): boolean => aim !== now || now.steps !== steps;
    const at = clamp(microseconds(filmBegin(player) + time), 0, player.duration || Infinity);
    // Asked for where they stand, browsers tell nothing.
    if (!player.seeking && at === player.currentTime) return;
    const begun = performance.now();
    let hasTold = false;
    player.addEventListener('frame', () => (hasTold = true), { once: true });
    player.currentTime = at;
    while (player.seeking && !(isOff() && performance.now() - begun > patience))
      await heard(player, 'seeked', patience);
    if (!player.seeking) await heard(player, 'frame', hasTold && isIt(shownFrame(player)) ? laterWord : word);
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

  /** Plays, or pauses. */
  async function toggle(): Promise<void> {
    const player = playerNow();
    if (!player) return;
    if (willPlay || !player.paused) {
      pause();
      return;
    }
    willPlay = true;
    await Promise.race([way, new Promise((late) => setTimeout(late, patience))]);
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
    if (player?.paused && !player.ended && duration() && !underWay())
      go({ player, time: frame().begin, is: 'frame', steps: 0 });
  }

  function step(by: 1 | -1): void {
    pause();
    const player = playerNow();
    if (!player) return;
    const now = underWay();
    if (now) {
      now.steps += by;
      moved();
      return;
    }
    const { begin, length } = frame();
    // In a recording that stands still for a while, the same frame may show again: the next step goes on from there.
    const stood = player.currentTime - filmBegin(player) - begin;
    const time = by > 0 && stood > Math.max(length, 1 / fps()) ? begin + stood : begin;
    go({ player, time, is: 'frame', steps: by });
  }

  return {
    duration,
    frame,
    playhead,
    destination,
    underWay,
    loads,
    seek,
    arrived,
    toggle,
    pause,
    stay,
    step,
  };
}

/** What a player tells of itself. These events don't bubble, but can be heard on their way down. */
export const playerNews = [
  ...['timeupdate', 'seeking', 'seeked', 'loadedmetadata', 'loadeddata', 'durationchange', 'frame'],
  ...['play', 'pause', 'ended', 'volumechange', 'ratechange', 'emptied', 'waiting', 'playing'],
] as const;
