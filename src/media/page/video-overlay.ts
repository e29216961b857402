// The player that shows one board video large. It borrows the video's own element, so the picture never
// stops, and gives it back when it closes.

import { make } from '../../page/elements.ts';
import { iconButton } from '../../page/icons.ts';

let open = false;

export function openVideoOverlay(video: HTMLVideoElement): void {
  if (open || !video.isConnected) return;
  open = true;
  const place = document.createComment('video');
  const { controls } = video;

  const close = make('button', { type: 'button', className: 'vq-video-close', onclick: () => dialog.close() });
  iconButton(close, 'close', 'Close video player');
  const dialog: HTMLDialogElement = make('dialog', { className: 'vq-video-overlay', ariaLabel: 'Video player' }, close);
  dialog.addEventListener('keydown', (event) => event.stopPropagation());
  dialog.addEventListener('click', (event) => {
    if (event.target === dialog) dialog.close();
  });
  dialog.addEventListener('close', end, { once: true });

  // The item may be deleted, or drawn anew, while its video is away.
  const watch = new MutationObserver(() => {
    if (!place.isConnected) dialog.close();
  });

  document.body.append(dialog);
  move(video, () => {
    video.replaceWith(place);
    dialog.prepend(video);
  });
  video.controls = true;
  video.setAttribute('controlslist', 'nofullscreen');
  watch.observe(document, { childList: true, subtree: true });
  dialog.showModal();
  close.focus();

  function end(): void {
    open = false;
    watch.disconnect();
    const stays = place.isConnected;
    move(video, () => place.replaceWith(video), stays);
    video.controls = controls;
    dialog.remove();
  }
}

/** Moving a video within the page stops it: it goes on where it was, unless it has nowhere to play. */
function move(video: HTMLVideoElement, change: () => void, resume = true): void {
  const playing = !video.paused;
  const time = video.currentTime;
  video.pause();
  change();
  if (video.currentTime !== time) video.currentTime = time;
  if (playing && resume) video.play().catch(() => {});
}
