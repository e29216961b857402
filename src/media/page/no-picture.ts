// Films whose sound plays, while their picture is in a form that no browser here can show, as cameras and cutting rooms
// write it.

import { closePlayer } from '../../page/elements.ts';
import { loadable } from '../../page/loadable.ts';
import { largestMoving } from '../resource-policy.ts';

export const noPicture = 'This video can’t be shown here. Export it as an MP4 with H.264 to see it.';

/** Its length is known, and it has no size. */
export const lacksPicture = ({ readyState, videoWidth }: HTMLVideoElement): boolean => readyState > 0 && !videoWidth;

/**
 * Some kilobytes can stand for pictures that take gigabytes each. Such a film is closed when it shows how large it is: what
 * its file says before may be a lie.
 */
export function closeIfHuge(player: HTMLVideoElement): void {
  const look = (): void => {
    if (player.videoWidth * player.videoHeight <= largestMoving) return;
    player.dispatchEvent(new Event('error'));
    closePlayer(player);
  };
  player.addEventListener('resize', look);
  // It may have shown already.
  look();
}

/** Looks at a film that may not be open anywhere. One that can't be read at all says so itself. */
export async function isWithoutPicture(address: string): Promise<boolean> {
  const video = document.createElement('video');
  video.preload = 'metadata';
  video.muted = true;
  video.src = loadable(address);
  const news = ['loadedmetadata', 'error'];
  await new Promise((known) => {
    for (const name of news) video.addEventListener(name, known, { once: true });
  });
  const answer = lacksPicture(video);
  closePlayer(video);
  return answer;
}
