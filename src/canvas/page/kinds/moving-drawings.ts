// Drawings may begin to move long after they were tried, and then keep the board from its pace. While it rests and its
// frames come late all the same, those in the page stand still for a moment. If that helps, they go on doing so.

import { mayMove } from '../../../media/media-types.ts';
import { busy } from '../board/busy.ts';
import { cameraRests } from '../board/camera.ts';

/** In milliseconds. */
const rest = 1000;
const shortestPause = 3000;
const lateFrame = 20;
const longestFrame = 200;
const frames = 20;
const sooner = 1.2;

const isAtRest = (): boolean => !document.hidden && !busy() && cameraRests(rest);

/** With the length of each drawing. */
const pictures = new Map<HTMLImageElement, number>();
/** By the place of the file: what its pictures show instead. */
const standing = new Map<string, string>();
let isWatched = false;
let pause = shortestPause;

const placeOf = ({ src }: HTMLImageElement): string => src.replace(/\?.*/, '');

/** Given the picture of a drawing that has just come into the page, with its source. */
export async function watchDrawing(picture: HTMLImageElement): Promise<void> {
  const still = standing.get(placeOf(picture));
  if (still) {
    picture.src = still;
    return;
  }
  const drawing = await fetch(picture.src).then((answer) => answer.text());
  if (!mayMove(drawing)) return;
  pictures.set(picture, drawing.length);
  if (!isWatched) setTimeout(look, pause);
  isWatched = true;
}

async function look(): Promise<void> {
  // One that is still loading may come into the page yet.
  for (const picture of pictures.keys())
    if ((picture.complete && !picture.isConnected) || picture.src === standing.get(placeOf(picture)))
      pictures.delete(picture);
  const moving = [...pictures.keys()].filter(({ naturalWidth }) => naturalWidth);
  if (moving.length && isAtRest()) await judge(moving);
  isWatched = pictures.size > 0;
  if (isWatched) setTimeout(look, pause);
}

/** The longest drawings stand still first, and no more of them than it takes. */
async function judge(moving: readonly HTMLImageElement[]): Promise<void> {
  const before = await frameTime();
  if (before < lateFrame || !isAtRest()) return;
  const left = moving
    .toSorted((a, b) => pictures.get(b)! - pictures.get(a)!)
    .map((picture) => ({ picture, source: picture.src }));
  const stopped: typeof left = [];
  let now = before;
  while (left.length && now >= lateFrame) {
    const next = left.splice(0, Math.ceil(left.length / 2));
    for (const { picture } of next) stop(picture);
    stopped.push(...next);
    await Promise.allSettled(next.map(({ picture }) => picture.decode()));
    now = await frameTime();
  }
  if (now * sooner < before) {
    pause = shortestPause;
    return;
  }
  // It is the computer that is busy, and may be for long.
  pause *= 2;
  for (const { picture, source } of stopped) {
    standing.delete(placeOf(picture));
    picture.src = source;
  }
}

function stop(picture: HTMLImageElement): void {
  const place = placeOf(picture);
  standing.set(place, `${place}?stands=${picture.naturalWidth}x${picture.naturalHeight}`);
  picture.src = standing.get(place)!;
}

/** On average; one long pause says little. */
async function frameTime(): Promise<number> {
  let total = 0;
  let last = await nextFrame();
  for (let frame = 0; frame < frames; frame++) {
    const now = await nextFrame();
    total += Math.min(now - last, longestFrame);
    last = now;
  }
  return total / frames;
}

const nextFrame = (): Promise<number> => new Promise(requestAnimationFrame);
