// What hangs on a message: pictures, videos and other files.

import { sentence } from '../../../bridge/bridge.ts';
import { installVideoControls } from '../../../media/page/video-controls.ts';
import { isolated } from '../../../model/isolated.ts';
import { button, signButton } from '../../../page/dialog.ts';
import { closePlayer, make } from '../../../page/elements.ts';
import { icon } from '../../../page/icons.ts';
import { loadable } from '../../../page/loadable.ts';
import { openMenu } from '../../../page/menu.ts';
import { onceSeen } from '../../../page/once-seen.ts';
import { call } from '../../../page/results.ts';
import type { Attachment } from '../../messages.ts';
import { fileSize, isPictureName, isVideoName } from '../../naming.ts';
import { posterOf } from '../composer/video-posters.ts';
import { ask, runInChat, showStatus } from '../state.ts';
import { imagePreview, near } from './image-preview.ts';

/**
 * The name alone decides, and video is tested before picture. What is neither becomes a button
 * that saves the file.
 */
export function attachment(file: Attachment): HTMLElement {
  if (isVideoName(file.name)) return video(file);
  if (isPictureName(file.name)) return picture(file);
  const { name, size } = file;
  const button = make(
    'button',
    { type: 'button', className: 'bc-file', title: `Save ${isolated(name)}`, ariaLabel: `Download ${isolated(name)}` },
    icon('download'),
    make('span', { dir: 'auto' }, name),
    make('span', { className: 'figure' }, fileSize(size)),
  );
  button.addEventListener('click', () => void download(file));
  return button;
}

/**
 * A falsy answer is told as a cancelled download; a failure leaves this function as an error, for
 * `runInChat`.
 */
const download = runInChat(async ({ id, name }: Attachment) => {
  showStatus(`Saving ${isolated(name)}…`);
  showStatus((await ask('download', { id, name })) ? 'File saved.' : 'Download cancelled.');
});

/** The shape of each picture and video seen so far, so that a list that is built anew doesn't jump. */
const shapes = new Map<string, string>();

/**
 * Without both sizes there is no ratio, and a shape known from before stays. A picture of 1600 by
 * 900 gives "1600 / 900".
 */
function shape(frame: HTMLElement, id: string, width: number, height: number): void {
  if (!width || !height) return;
  const ratio = `${width} / ${height}`;
  shapes.set(id, ratio);
  setShape(frame, ratio);
}

function setShape(frame: HTMLElement, ratio: string): void {
  frame.style.setProperty('--shape', ratio);
  frame.classList.add('shaped');
}

function picture(file: Attachment): HTMLElement {
  const save = signButton('download', 'Download image', () => download(file), { className: 'on-picture small' });
  const frame = make('div', { className: 'bc-picture image-surface' });
  // Set before anything has loaded, so the frame takes its final proportions at once when the file
  // has been seen before.
  const known = shapes.get(file.id);
  if (known) setShape(frame, known);
  // There is no image while no conversation is shown; the frame then holds just the save button.
  const image = imagePreview(file, frame);
  image?.addEventListener('load', () => shape(frame, file.id, image.naturalWidth, image.naturalHeight));
  frame.append(save);
  frame.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    event.stopPropagation();
    // While the notice of a failed preview stands in the place of the image, or no address has
    // come yet, there is nothing to copy. The browser's own menu is kept away all the same.
    if (!image?.isConnected || !image.src) return;
    const copy = runInChat(async () => {
      await call(board.copyChatImage(image.src));
      showStatus('Image copied.');
    });
    openMenu('Image', [[{ label: 'Copy image', icon: 'copy', run: copy }]], { x: event.clientX, y: event.clientY });
  });
  return frame;
}

function video(file: Attachment): HTMLElement {
  const player = make('video', { playsInline: true, preload: 'metadata', ariaLabel: 'Video attachment' });
  player.dataset['file'] = file.id;
  const frame = make('div', { className: 'bc-video' }, player);
  installVideoControls(frame, player);
  const known = shapes.get(file.id);
  if (known) setShape(frame, known);
  const { poster } = posterOf(file.id) ?? {};
  if (poster) player.poster = poster;
  player.addEventListener('loadedmetadata', () => shape(frame, file.id, player.videoWidth, player.videoHeight));
  player.addEventListener('click', () => {
    // The promise of `play` is also rejected when a pause interrupts it, which is nothing to
    // report. A source that fails is handled by the `error` listener below.
    if (player.paused) player.play().catch(() => {});
    else player.pause();
  });

  // The first attempt takes the address that came with the file, if there is one. A retry passes
  // that by and asks for a new one, since the old one may have run out.
  const begin = async (isAgain = false): Promise<void> => {
    try {
      // The address on this computer is good for an hour.
      const address = (!isAgain && file.videoPreview) || (await ask('video', { id: file.id }));
      // The row may have left the page during the wait; a source set now would load a video that
      // nobody sees.
      if (player.isConnected) player.src = loadable(address);
    } catch (error) {
      player.ariaLabel = `Video unavailable: ${sentence(error)}`;
      showStatus(player.ariaLabel, true);
      offerRetry();
    }
  };
  const offerRetry = (): void => {
    // Both a failed request and a failed source lead here, and one button is enough for them.
    if (frame.querySelector('.bc-retry')) return;
    const again = (retry: HTMLElement): void => {
      retry.remove();
      player.ariaLabel = 'Video attachment';
      // The failed address goes first, so that the player is without a source until the new one
      // has come.
      player.removeAttribute('src');
      void begin(true);
    };
    frame.append(button('Retry video', again, { className: 'small bc-retry' }));
  };
  player.addEventListener('error', () => {
    // Taking its source away is no failure.
    if (player.hasAttribute('src')) offerRetry();
  });
  onceSeen(player, near, () => void begin());
  return frame;
}

/** The browser lets go of what it holds for the videos of a row that has left the page. */
export function unloadVideos(element: Element): void {
  // Finds players below the element, not the element itself, so pass the row or something around
  // it.
  for (const player of element.querySelectorAll('video')) {
    player.pause();
    closePlayer(player);
  }
}
