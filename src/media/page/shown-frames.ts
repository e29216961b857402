// Which frame a player shows. Its `currentTime` runs ahead of that, or behind. And many films begin some milliseconds
// late, so times count from their first frame.

/** In the file. */
const shown = new WeakMap<HTMLVideoElement, number>();
/** Those that have played since they were last sent somewhere: then they may stand in another frame than they show. */
const havePlayed = new WeakSet<HTMLVideoElement>();
/** When the first frame of a film begins, by its address. */
const begins = new Map<string, number>();
/** A player that shows nothing after so many milliseconds isn't waited for. */
const patience = 1000;

/**
 * Calls `told` for each frame that is shown from now on: never while the video rests. With `isUntouched`, nobody but this
 * page's own `framePlayer` moves the player.
 */
export function followFrames(player: HTMLVideoElement, told: (time: number) => void, isUntouched = false): void {
  if (!('requestVideoFrameCallback' in player)) return;
  const next: VideoFrameRequestCallback = (_, { mediaTime }) => {
    shown.set(player, mediaTime);
    if (!player.currentTime || (isUntouched && !isBeginKnown(player))) begins.set(player.currentSrc, mediaTime);
    told(mediaTime);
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

/** Else it has told of none since. */
const isNear = ({ currentTime }: HTMLVideoElement, frame: number): boolean => Math.abs(frame - currentTime) <= 0.25;

/**
 * The time of the frame that shows. While a player has told of none, or is shown where nobody sees it and so tells of none,
 * it is where the player stands.
 */
export function shownTime(player: HTMLVideoElement): number {
  const { currentTime, seeking } = player;
  const frame = shown.get(player);
  const isOld = frame === undefined || (!seeking && !isNear(player, frame));
  return Math.max(0, (isOld ? currentTime : frame) - filmBegin(player));
}

/** The last frame that it has told of, by its place in the file. */
export const lastTold = (player: HTMLVideoElement): number | undefined => shown.get(player);

export const filmBegin = ({ currentSrc }: HTMLVideoElement): number => begins.get(currentSrc) ?? 0;
export const isBeginKnown = ({ currentSrc }: HTMLVideoElement): boolean => begins.has(currentSrc);

/** For a player that has left the beginning before it told of it: another one looks. */
export async function findBegin(player: HTMLVideoElement): Promise<void> {
  const { currentSrc, crossOrigin } = player;
  if (!currentSrc || begins.has(currentSrc)) return;
  const scout = document.createElement('video');
  if (!('requestVideoFrameCallback' in scout)) return;
  Object.assign(scout, { muted: true, crossOrigin, preload: 'auto' });
  const begin = await new Promise<number>((resolve) => {
    const giveUp = (): void => resolve(filmBegin(player));
    setTimeout(giveUp, patience);
    scout.addEventListener('error', giveUp);
    scout.requestVideoFrameCallback((_, { mediaTime }) => resolve(mediaTime));
    scout.src = currentSrc;
  });
  begins.set(currentSrc, begin);
  scout.removeAttribute('src');
  scout.load();
}
