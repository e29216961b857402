// How videos look that were attached in this page: their shape and a picture, so that a message that was just sent has
// them before its video is loaded.

import { Recent } from '../../../model/recent.ts';

export type Poster = {
  /** Width by height. */
  readonly ratio: string;
  /** A data address. */
  readonly poster?: string;
};

/** By the ids of their files. */
const posters = new Recent<Poster>({ entries: 64 });
/** In pixels, on either side. */
const largest = 640;

export const posterOf = (fileId: string): Poster | undefined => posters.get(fileId);

/** Takes a picture of a video a quarter of the way through it. */
export function keepPoster(fileId: string, player: HTMLVideoElement): void {
  player.addEventListener(
    'loadedmetadata',
    () => {
      const { videoWidth: width, videoHeight: height, duration } = player;
      if (!width || !height) return;
      const ratio = `${width} / ${height}`;
      player.style.aspectRatio = ratio;
      posters.set(fileId, { ratio });
      player.addEventListener(
        'seeked',
        () => {
          const scale = Math.min(1, largest / width, largest / height);
          const canvas = document.createElement('canvas');
          Object.assign(canvas, { width: Math.round(width * scale), height: Math.round(height * scale) });
          try {
            canvas.getContext('2d')!.drawImage(player, 0, 0, canvas.width, canvas.height);
            posters.set(fileId, { ratio, poster: canvas.toDataURL('image/jpeg', 0.85) });
          } catch {
            // Its shape alone will do.
          }
        },
        { once: true },
      );
      if (Number.isFinite(duration)) player.currentTime = duration / 4;
    },
    { once: true },
  );
}
