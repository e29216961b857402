// Pictures of a conversation: small ones are asked for as they come into view, a few at a time, and shown large on a
// press.

import { isolated } from '../../../model/isolated.ts';
import { button } from '../../../page/dialog.ts';
import { askPlace } from '../ask-chat.ts';
import '../../../chrome/page/image-surfaces.ts';
import pLimit from 'p-limit';
import { Recent } from '../../../model/recent.ts';
import { make } from '../../../page/elements.ts';
import { onceSeen } from '../../../page/once-seen.ts';
import type { Attachment } from '../../messages.ts';
import { isPictureName } from '../../naming.ts';
import { type ChatContext, context } from '../state.ts';

/** In pixels, from the view: so near a picture or a video is asked for. */
export const near = 240;
/** The size is that of their addresses, in characters. */
const kept = new Recent<string>({ entries: 32, size: 16 * 1024 * 1024 }, ({ length }) => length);
const running = new Map<string, Promise<string>>();
const inLane = pLimit(3);

export function forgetPreviews(): void {
  kept.clear();
  running.clear();
}

/** Puts the picture of a file into an element. Files that are no pictures get none. */
export function imagePreview(file: Attachment, parent: HTMLElement): HTMLImageElement | undefined {
  const place = context;
  if (!isPictureName(file.name) || !place) return undefined;
  const image = make('img', {
    ...{ className: 'bc-image-preview', alt: '', tabIndex: 0, role: 'button', ariaLabel: 'Open image' },
    draggable: false,
  });
  const open = (): void => void openChatImage(file, image.src);
  image.addEventListener('click', open);
  image.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    open();
  });
  const key = `${place.id}:${file.id}`;
  const known = isPictureAddress(file.preview) ? file.preview : kept.get(key);
  parent.append(image);
  if (known) {
    image.src = known;
    return image;
  }
  const load = async (): Promise<void> => {
    try {
      image.src = await preview(key, place, file);
    } catch {
      image.replaceWith(missing(file, image, () => void load()));
    }
  };
  onceSeen(image, near, () => void load());
  return image;
}

const isPictureAddress = (address: string | undefined): address is string =>
  /^data:image\/(png|jpeg|webp|gif|avif|bmp)[;,]/.test(address ?? '');

function missing({ name }: Attachment, image: HTMLElement, load: () => void): HTMLElement {
  const again = (): void => {
    notice.replaceWith(image);
    load();
  };
  const notice = make(
    'span',
    { className: 'bc-missing', title: 'You can still download the original image.' },
    make('span', {}, `Preview unavailable — ${isolated(name)}`),
    button('Retry image', again, { className: 'small', title: 'Click to retry loading this image.' }),
  );
  return notice;
}

/** One job for each picture, however many places show it. */
function preview(key: string, place: ChatContext, { id }: Attachment): Promise<string> {
  const known = kept.get(key) ?? running.get(key);
  if (known) return Promise.resolve(known);
  const job = inLane(() => askPlace('preview', place, { id }));
  running.set(key, job);
  job.then(
    (address) => kept.set(key, address),
    () => {},
  );
  void job.finally(() => running.delete(key)).catch(() => {});
  return job;
}

/** Shows a picture large: the small one at once, the whole one when it has come. */
function openChatImage(file: Attachment, shown: string): HTMLDialogElement {
  const place = context;
  const { id, name } = file;
  const here = (verb: string): ChatContext => {
    if (!place || context?.id !== place.id)
      throw new Error(`Return to the original conversation to ${verb} this image.`);
    return place;
  };
  return quillfenImages.open({
    ...(shown && { preview: shown }),
    description: name || 'Shared image',
    download: async () => void (await askPlace('download', here('download'), { id, name })),
    load: async () => askPlace('preview', here('open'), { id, large: true }),
  });
}
