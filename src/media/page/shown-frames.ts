// Which frame a player shows, as the browser tells it. The player's `currentTime` runs ahead of that, or behind. And many films
// begin some milliseconds late, so times count from their first frame.

import { closePlayer } from '../../page/elements.ts';
import type { Frame } from '../time.ts';

/** When the frame begins in the file that each player has told of last. */
const shown = new WeakMap<HTMLVideoElement, number>();
/** Those that have played since they were last sent somewhere: then they may stand in another frame than they show. */
const havePlayed = new WeakSet<HTMLVideoElement>();
/** When the first frame of a film begins, by its address. */
const begins = new Map<string, number>();
/** The shortest time between two frames that were seen of a film, by its address. */
const lengths = new Map<string, number>();
/** A player that shows nothing after so many milliseconds isn't waited for. */
const patience = 1000;

/**
 * Has the player tell of each frame that it shows from now on, by an event `frame`: never while it rests. With `isUntouched`,
 * nobody but this page's own `framePlayer` moves the player.
 */
export function followFrames(player: HTMLVideoElement, isUntouched = false): void {
  if (!('requestVideoFrameCallback' in player)) return;
  const next: VideoFrameRequestCallback = (_, { mediaTime }) => {
    const { currentSrc } = player;
    if (!player.currentTime || (isUntouched && !isBeginKnown(player))) begins.set(currentSrc, mediaTime);
    const gap = Math.abs(mediaTime - (shown.get(player) ?? mediaTime));
    // Recorders write some frames at almost the same time.
    if (gap > 0.004 && gap < frameLength(player)) lengths.set(currentSrc, gap);
    shown.set(player, mediaTime);
    player.dispatchEvent(new Event('frame'));
    player.requestVideoFrameCallback(next);
  };
  player.requestVideoFrameCallback(next);
  player.addEventListener('play', () => havePlayed.add(player));
  player.addEventListener('seeking', () => player.paused && havePlayed.delete(player));
}

/** Where a player shows what it shows now, when it is sent there. */
export function standsAt(player: HTMLVideoElement): number {
  const { currentTime, paused, ended } = player;
  const frame = shown.get(player);
  const isPaused = paused && !ended && havePlayed.has(player);
  // At its very beginning, browsers often show the frame before.
  return isPaused && frame !== undefined && isNear(player, frame) ? frame + 0.001 : currentTime;
}

/** Else it has told of none since, or shows one for so long, as recordings of meetings do, that the moment counts. */
const isNear = ({ currentTime }: HTMLVideoElement, frame: number): boolean => Math.abs(frame - currentTime) <= 0.25;

/**
 * The frame that shows. While a player has told of none, or is shown where nobody sees it and so tells of none, it begins where
 * the player stands.
 */
export function shownFrame(player: HTMLVideoElement): Frame {
  const { currentTime, seeking } = player;
  const frame = shown.get(player);
  const isOld = frame === undefined || (!seeking && !isNear(player, frame));
  const begin = Math.max(0, (isOld ? currentTime : frame) - filmBegin(player));
  return { begin: microseconds(begin), length: frameLength(player) };
}

/** In whole microseconds, as browsers reckon: two times are the same then, or they aren't. */
export const microseconds = (seconds: number): number => Math.round(seconds * 1e6) / 1e6;

/** At least. No film has fewer frames than 23.976 a second, but recordings may stand still for a while. */
export const frameLength = ({ currentSrc }: HTMLVideoElement): number => lengths.get(currentSrc) ?? 1 / 23.976;

export const filmBegin = ({ currentSrc }: HTMLVideoElement): number => begins.get(currentSrc) ?? 0;
const isBeginKnown = ({ currentSrc }: HTMLVideoElement): boolean => begins.has(currentSrc);

/** For a player that has left the beginning before it told of it: another one looks. */
export async function findBegin(player: HTMLVideoElement): Promise<void> {
  const { currentSrc } = player;
  if (!currentSrc || isBeginKnown(player) || !('requestVideoFrameCallback' in player)) return;
  const scout = await scoutOf(player);
  if (!begins.has(currentSrc)) begins.set(currentSrc, 0);
  closePlayer(scout);
}

/** Another player of the same film, which nobody sees, as soon as it has its first frame. */
export async function scoutOf({ currentSrc, crossOrigin }: HTMLVideoElement): Promise<HTMLVideoElement> {
  const scout = document.createElement('video');
  followFrames(scout, true);
  Object.assign(scout, { muted: true, crossOrigin, preload: 'auto', src: currentSrc });
  await heard(scout, 'frame', patience);
  return scout;
}

/** Resolves when the player tells that, or after so many milliseconds. */
export const heard = (player: HTMLVideoElement, news: string, patience: number): Promise<void> =>
  new Promise((resolve) => {
    player.addEventListener(news, () => resolve(), { once: true });
    setTimeout(resolve, patience);
  });
