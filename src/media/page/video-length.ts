// Recordings, those of browsers above all, often don't say how long they are, and then nobody can seek in them. The
// browser finds out when it is sent beyond their end.

/** Longer than any recording. At the largest numbers, players say that they stand at infinity. */
const beyond = 100_000_000;

/** In seconds; 0 if nobody can tell. A video that had to be asked like this stands at its beginning then. */
export async function videoLength(video: HTMLVideoElement): Promise<number> {
  if (video.duration === Number.POSITIVE_INFINITY) {
    await seekVideo(video, beyond);
    await seekVideo(video, 0);
  }
  return Number.isFinite(video.duration) ? video.duration : 0;
}

const lengths = new WeakMap<HTMLVideoElement, number>();

/** In seconds, also while its file is put away; none while it isn't known. */
export function knownLength(video: HTMLVideoElement): number | undefined {
  if (Number.isFinite(video.duration)) lengths.set(video, video.duration);
  else if (video.hasAttribute('src')) lengths.delete(video);
  return lengths.get(video) || undefined;
}

/** Resolves when the video shows what is there, or has lost its file meanwhile. */
export function seekVideo(video: HTMLVideoElement, time: number): Promise<void> {
  return new Promise((resolve) => {
    if (!video.hasAttribute('src')) resolve();
    for (const news of ['seeked', 'emptied']) video.addEventListener(news, () => resolve(), { once: true });
    video.currentTime = time;
  });
}
