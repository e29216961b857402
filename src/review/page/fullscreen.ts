// Full-screen playback: the video alone on the screen, with the transport below it.

import { byId } from '../../page/elements.ts';
import { call, run } from '../../page/results.ts';
import { review, reviewClosed } from './session.ts';

export let isFullscreen = false;

export function installFullscreen(): void {
  byId('review-fullscreen').addEventListener(
    'click',
    run(async () => {
      if (!review) return;
      if (isFullscreen) {
        exitPlaybackFullscreen();
        return;
      }
      show(true);
      try {
        await call(board.fullscreen(true));
      } catch (error) {
        show(false);
        throw error;
      }
    }),
  );
  // The system may end it too.
  board.onFullscreen((isFull) => {
    if (!isFull) show(false);
  });
  reviewClosed.hear(exitPlaybackFullscreen);
}

export function exitPlaybackFullscreen(): void {
  if (isFullscreen) void board.fullscreen(false);
  show(false);
}

/** The stage changes its size with it, and the review is fitted again. */
function show(isOn: boolean): void {
  isFullscreen = isOn;
  document.body.classList.toggle('review-fullscreen', isOn);
  const button = byId('review-fullscreen');
  button.title = button.ariaLabel = isOn ? 'Exit full-screen playback' : 'Full-screen playback';
  byId('review-hint').textContent = isOn ? 'Esc to return to review' : 'Esc to return to board';
}
