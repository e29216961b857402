// Poster images of videos. Boards can hold thousands of videos, so one is decoded at a time, and whoever asks
// while the queue is full gets nothing and may ask again later.

import { limits } from '../../model/scene.ts';
import { loadable } from '../../page/loadable.ts';

const most = 64;
const longestSide = 1280;
const patience = 15_000;

/** By address, the oldest first. */
const posters = new Map<string, Promise<string | undefined>>();
let waiting = 0;
let last: Promise<unknown> = Promise.resolve();

/** A still of the video at an address as a JPEG data URL; nothing if none can be made now. */
export function videoThumbnail(address: string | undefined): Promise<string | undefined> {
  const known = posters.get(address ?? '');
  if (known) return known;
  if (!address || waiting >= most) return Promise.resolve(undefined);
  waiting++;
  const poster = last.then(async () => {
    const still = await decode(address).catch(() => undefined);
    waiting--;
    if (!still && posters.get(address) === poster) posters.delete(address);
    return still;
  });
  last = poster;
  posters.set(address, poster);
  if (posters.size > most) posters.delete(posters.keys().next().value!);
  return poster;
}

async function decode(address: string): Promise<string | undefined> {
  const video = document.createElement('video');
  const happens = (name: 'loadeddata' | 'seeked') =>
    new Promise((resolve) => video.addEventListener(name, resolve, { once: true }));
  let timer = 0;
  const failure = new Promise<never>((_, reject) => {
    timer = window.setTimeout(() => reject(new Error('The video shows no frame.')), patience);
    video.addEventListener('error', () => reject(video.error), { once: true });
  });
  video.muted = true;
  video.crossOrigin = 'anonymous';
  video.preload = 'auto';
  try {
    const loaded = happens('loadeddata');
    video.src = loadable(address);
    await Promise.race([loaded, failure]);
    if (video.duration > 0 && Number.isFinite(video.duration)) {
      const sought = happens('seeked');
      // The first frame is too often black.
      video.currentTime = video.duration / 4;
      await Promise.race([sought, failure]);
    }
    return await Promise.race([frameStill(video), failure]);
  } finally {
    clearTimeout(timer);
    video.pause();
    video.removeAttribute('src');
    video.load();
  }
}

/**
 * The frame that a video shows as a JPEG data URL, small enough to be saved with its item: first in lower
 * quality, then in smaller sizes. Nothing if the video shows no frame or even the fifth size is too large.
 */
export async function frameStill(
  video: HTMLVideoElement,
  scale = Math.min(1, longestSide / video.videoWidth, longestSide / video.videoHeight),
): Promise<string | undefined> {
  const { videoWidth, videoHeight } = video;
  if (!videoWidth || !videoHeight) return undefined;
  for (let size = 0; size < 5; size++, scale *= 0.75) {
    const canvas = new OffscreenCanvas(
      Math.max(1, Math.round(videoWidth * scale)),
      Math.max(1, Math.round(videoHeight * scale)),
    );
    canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
    for (const quality of [0.9, 0.8, 0.7, 0.6]) {
      const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality });
      const still = await dataUrl(jpeg);
      if (still.length <= limits.thumbnail) return still;
    }
  }
  return undefined;
}

function dataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}
