// Poster images of videos. Boards can hold thousands of videos, so one is decoded at a time, and whoever asks
// while the queue is full gets nothing and may ask again later.

import pLimit from 'p-limit';
import { closePlayer } from '../../page/elements.ts';
import { loadable } from '../../page/loadable.ts';
import { startWorker } from '../../page/worker.ts';
import { closeIfHuge } from './no-picture.ts';
import type { StillRequest } from './still-worker.ts';
import { seekVideo, videoLength } from './video-length.ts';

const most = 64;
const longestSide = 1280;
const patience = 15_000;

/** By address and time, the oldest first. */
const posters = new Map<string, Promise<string | undefined>>();
let waiting = 0;
const inTurn = pLimit(1);

/** Else the queue is full: ask again once a poster has come. */
export const postersMayBeAsked = (): boolean => waiting < most;

/** A still of the video at an address as a JPEG data URL, of a moment if one is given; nothing if none can be made. */
export function videoThumbnail(address: string | undefined, time?: number): Promise<string | undefined> {
  const key = `${address} ${time}`;
  const known = posters.get(key);
  if (known) return known;
  if (!address || !postersMayBeAsked()) return Promise.resolve(undefined);
  waiting++;
  const poster = inTurn(async () => {
    const still = await decode(address, time).catch(() => undefined);
    waiting--;
    if (!still && posters.get(key) === poster) posters.delete(key);
    return still;
  });
  posters.set(key, poster);
  if (posters.size > most) posters.delete(posters.keys().next().value!);
  return poster;
}

async function decode(address: string, time?: number): Promise<string | undefined> {
  const video = document.createElement('video');
  let timer = 0;
  const failure = new Promise<never>((_, reject) => {
    timer = window.setTimeout(() => reject(new Error('The video shows no frame.')), patience);
    video.addEventListener('error', () => reject(video.error), { once: true });
  });
  closeIfHuge(video);
  video.muted = true;
  video.crossOrigin = 'anonymous';
  video.preload = 'metadata';
  try {
    const loaded = new Promise((resolve) => video.addEventListener('loadeddata', resolve, { once: true }));
    video.src = loadable(address);
    await Promise.race([loaded, failure]);
    const length = await Promise.race([videoLength(video), failure]);
    // The first frame is too often black.
    await Promise.race([seekVideo(video, time ?? length / 4), failure]);
    return await Promise.race([frameStill(video), failure]);
  } finally {
    clearTimeout(timer);
    video.pause();
    closePlayer(video);
  }
}

/** The same still with a longer side of at most `size` pixels, so that hundreds of videos can show theirs. */
export async function smallerStill(still: string, size: number): Promise<string> {
  const picture = new Image();
  picture.src = still;
  try {
    await picture.decode();
  } catch {
    return still;
  }
  const { naturalWidth, naturalHeight } = picture;
  const scale = size / Math.max(naturalWidth, naturalHeight);
  if (scale >= 1) return still;
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(naturalWidth * scale));
  canvas.height = Math.max(1, Math.round(naturalHeight * scale));
  const context = canvas.getContext('2d')!;
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/jpeg', 0.85);
}

let worker: Worker | undefined;

/**
 * The frame that a video shows as a JPEG data URL, small enough to be saved with its item. Nothing if it shows none, or
 * none that can be made so small.
 */
export async function frameStill(
  video: HTMLVideoElement,
  scale = Math.min(1, longestSide / video.videoWidth, longestSide / video.videoHeight),
): Promise<string | undefined> {
  const { videoWidth, videoHeight } = video;
  if (!videoWidth || !videoHeight) return undefined;
  const frame = await frameOf(video);
  worker ??= startWorker('still-worker.js');
  const request: StillRequest = { frame, width: videoWidth * scale, height: videoHeight * scale };
  const { port1, port2 } = new MessageChannel();
  const answer = answerOf(worker, port1);
  worker.postMessage(request, [frame, port2]);
  return answer;
}

/** A busy browser may say that it has arrived before it has the frame. */
async function frameOf(video: HTMLVideoElement): Promise<VideoFrame> {
  for (let tries = 1; ; tries++)
    try {
      return new VideoFrame(video, { timestamp: 0 });
    } catch (error) {
      if (tries === 50) throw error;
      await new Promise((next) => setTimeout(next, 100));
    }
}

/** Fails with the worker; the next picture is made by a new one. */
function answerOf(asked: Worker, port: MessagePort): Promise<string | undefined> {
  return new Promise((resolve, reject) => {
    const fail = (): void => {
      asked.terminate();
      if (worker === asked) worker = undefined;
      reject(new Error('The picture could not be made. Try again.'));
    };
    asked.addEventListener('error', fail, { once: true });
    port.onmessage = ({ data }) => {
      asked.removeEventListener('error', fail);
      port.close();
      resolve(data);
    };
  });
}
