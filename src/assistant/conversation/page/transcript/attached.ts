// Pictures and films of a message, and of what is about to be sent. No address is asked for but those that the core makes.

import '../../../../chrome/page/image-surfaces.ts';
import { installVideoControls } from '../../../../media/page/video-controls.ts';
import { isolated } from '../../../../model/isolated.ts';
import { byId, closePlayer, make } from '../../../../page/elements.ts';
import { icon } from '../../../../page/icons.ts';
import type { Attachment } from '../../conversation.ts';
import { ask } from '../ask.ts';
import { told } from '../notices.ts';

type Picture = { name: string; url: string };
export type Video = Extract<Attachment, { kind: 'video' }>;

/**
 * Lets through embedded PNG, JPEG and WebP pictures and paths under "/pictures/" with a single
 * plain name. Anything else, such as an embedded SVG, becomes an empty data URL, so nothing is
 * fetched.
 */
export const sourceOf = (url: string): string =>
  /^(data:image\/(png|jpeg|webp);|\/pictures\/[\w-]+$)/.test(url) ? url : 'data:,';

/**
 * The viewer gets `image.src`, which has been through `sourceOf`, and not the `url` itself.
 */
export function pictureOf({ name, url }: Picture): HTMLElement {
  const image = make('img', { alt: name, src: sourceOf(url), tabIndex: 0, role: 'button', draggable: false });
  const open = (): void => void quillfenImages.open({ preview: image.src, description: name || 'Kestle image' });
  image.addEventListener('click', open);
  // An image with the role of a button still gets no click from the keyboard by itself.
  image.addEventListener('keydown', ({ key }) => {
    if (key === 'Enter') open();
  });
  return image;
}

/**
 * The triangle is text in a `sign`, which the text menu leaves out of the HTML it copies. A
 * duration of 3.456 reads "3.46 s".
 */
export function videoButton(video: Video): HTMLButtonElement {
  const { name, duration } = video;
  return make(
    'button',
    { className: 'video-reference', type: 'button', onclick: told(() => openVideo(video)) },
    icon('play'),
    make('span', { className: 'sign' }, '▶ '),
    make('span', {}, `${isolated(name)} · ${duration.toFixed(2)} s`),
  );
}

const noFilm = 'This codec cannot play in the panel. The frames below are available to the chat.';

/**
 * The link is asked for first: if that fails, the dialog is untouched and the banner tells why.
 * The rest fills the one dialog anew and makes a player that lasts until it closes.
 */
async function openVideo({ id, name, url }: Video): Promise<void> {
  const { path } = await ask('video-link', { id });
  const dialog = byId<HTMLDialogElement>('clipDialog');
  const note = dialog.querySelector('p')!;
  byId('clipName').textContent = name || 'Video reference';
  // Written at each opening, since the film before may have left `noFilm` here.
  note.textContent = 'Reference frames · timestamps in seconds';
  dialog.querySelector<HTMLImageElement>(':scope > img')!.src = sourceOf(url);
  const film = make('video', { playsInline: true });
  const player = make('div', { className: 'clip-player' }, film);
  installVideoControls(player, film);
  // Set before `src`, so that no failure to load is missed. Only the player goes; the picture of
  // the frames stays.
  film.onerror = () => {
    player.hidden = true;
    note.textContent = noFilm;
  };
  film.src = path;
  note.before(player);
  // Assigned as a property, so each opening replaces the handler of the one before. The error
  // handler goes first, so that ending the film can't write `noFilm` into the note.
  dialog.onclose = () => {
    film.onerror = null;
    // So the core stops sending it.
    closePlayer(film);
    player.remove();
  };
  dialog.showModal();
}
