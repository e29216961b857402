// The strip of files that wait in a draft: pictures and videos as they are, others by their names.

import { isolated } from '../../../model/isolated.ts';
import { setChildren } from '../../../page/children.ts';
import { signButton } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import type { IconName } from '../../../page/icons.ts';
import { loadable } from '../../../page/loadable.ts';
import type { Attachment } from '../../messages.ts';
import { fileSize, isVideoName } from '../../naming.ts';
import { imagePreview } from '../messages/image-preview.ts';
import type { Draft } from './drafts.ts';
import { removeFile } from './uploads.ts';
import { keepPoster } from './video-posters.ts';

type Strip = { readonly element: HTMLElement; draw(draft: Draft): void };

/**
 * How far one press of a side button scrolls, in pixels.
 */
const step = 200;

/**
 * Builds the strip once and hands out its element, hidden until a draft with files is drawn.
 * Afterwards `draw` may be called as often as the draft changes.
 */
export function attachmentStrip(): Strip {
  // Set by `draw` before tags are made. The remove buttons read it when pressed, so a tag kept
  // from an earlier drawing still acts on the draft drawn last.
  let draft: Draft;
  let shown: readonly Attachment[] | undefined;
  // Tags by the id of their file. One is kept as long as the very same object comes back, so a
  // changed file has to arrive as a new object to be drawn anew.
  const tags = new Map<string, { element: HTMLElement; shown: Attachment }>();
  const files = make('div', { className: 'bc-files' });
  const scroller = (name: IconName, label: string, by: number): HTMLElement =>
    signButton(name, label, () => files.scrollBy({ left: by, behavior: 'smooth' }), { className: 'small' });
  const back = scroller('left', 'Previous attachments', -step);
  const on = scroller('right', 'Next attachments', step);
  const element = make('div', { className: 'bc-strip', hidden: true }, files, back, on);

  // Two pixels of tolerance, because scrollLeft may be a fraction while the widths are rounded.
  // With a content of 900 and a view of 300, the forward button goes at 598.
  const showScrollers = (): void => {
    const { scrollLeft, scrollWidth, clientWidth } = files;
    back.hidden = scrollLeft <= 2;
    on.hidden = scrollLeft >= scrollWidth - clientWidth - 2;
  };
  files.addEventListener('scroll', showScrollers, { passive: true });
  new ResizeObserver(showScrollers).observe(files);

  const tagOf = (file: Attachment): HTMLElement => {
    const known = tags.get(file.id);
    if (known?.shown === file) return known.element;
    const next = tag(file, () => removeFile(draft, file.id));
    // It may have arrived under another id, with the same picture.
    const before = known?.element.querySelector('video');
    // The player in use moves into the new tag, so a change such as the end of an upload doesn't
    // start its video from nothing.
    if (before) next.querySelector('video')?.replaceWith(before);
    tags.set(file.id, { element: next, shown: file });
    return next;
  };

  return {
    element,
    draw(next) {
      draft = next;
      // Compares the list itself, not its entries: one changed in place wouldn't be drawn. The
      // draft above is taken over even so.
      if (next.files === shown) return;
      shown = next.files;
      // Must be read before the next two steps change `tags`, whose size is still that of the last
      // drawing. Going from 2 files to 3 scrolls to the end; removing one leaves the place alone.
      const isLonger = next.files.length > tags.size;
      for (const id of tags.keys()) if (!next.files.some((file) => file.id === id)) tags.delete(id);
      setChildren(files, next.files.map(tagOf));
      element.hidden = !next.files.length;
      if (isLonger) files.scrollLeft = files.scrollWidth;
      // The observer watches only the box of the strip, not the width of its content, so a new
      // list needs its own check, made once the frame comes.
      requestAnimationFrame(showScrollers);
    },
  };
}

/**
 * Title and label carry the name, since a tag with a picture doesn't write it out.
 */
function tag(file: Attachment, remove: () => void): HTMLElement {
  const { name, size, preview, videoPreview, uploading } = file;
  const label = `${isolated(name)} · ${fileSize(size)}`;
  const element = make('div', { className: 'bc-tag', title: name, role: 'group', ariaLabel: label });
  // A video needs both its ending and a local address. Everything else with a preview is tried as
  // a picture, and name and size stand in when that yields nothing.
  if (isVideoName(name) && videoPreview) element.append(video(file));
  else if (!preview || !imagePreview(file, element)) {
    element.classList.add('file');
    element.append(make('span', { dir: 'auto' }, name), make('small', { className: 'figure' }, fileSize(size)));
  }
  if (uploading) {
    const wait = isVideoName(name) ? 'Uploading video' : 'Uploading attachment';
    element.append(make('span', { className: 'bc-uploading', role: 'status', ariaLabel: wait }));
  }
  element.append(signButton('close', `Remove ${isolated(name)}`, remove, { className: 'small on-picture' }));
  return element;
}

function video(file: Attachment): HTMLVideoElement {
  // It has no controls of its own, so the tab index lets the keyboard reach it.
  const player = make('video', { muted: true, playsInline: true, preload: 'auto', tabIndex: 0 });
  player.ariaLabel = 'Play or pause draft video';
  // Or no picture could be taken of it.
  player.crossOrigin = 'anonymous';
  // Comes after crossOrigin, so that the first request is already made in that mode.
  player.src = loadable(file.videoPreview!);
  // play() answers with a promise that fails when, say, a pause comes too soon; the empty catch
  // keeps that from surfacing as an unhandled error.
  const toggle = (): void => void (player.paused ? player.play().catch(() => {}) : player.pause());
  player.addEventListener('click', toggle);
  player.addEventListener('keydown', (event) => {
    if (event.key !== ' ' && event.key !== 'Enter') return;
    // Otherwise the space bar would scroll the page as well.
    event.preventDefault();
    toggle();
  });
  keepPoster(file.id, player);
  return player;
}
