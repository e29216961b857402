// How images of tables are shown: small ones, which are read when they come into view, and one of them large.

import type { RetryImage } from '../../../chrome/page/image-surfaces.ts';
import { make } from '../../../page/elements.ts';
import { epoch } from '../state/tables.ts';
import { type ImageHolder, placeOf } from './image-upload.ts';
import { forgetImage, isFresh, knownImage, readFullImage, readImage } from './images.ts';

const loads = new WeakMap<Element, () => void>();
const inView = new IntersectionObserver(
  (entries) => {
    for (const { isIntersecting, target } of entries) {
      if (!isIntersecting) continue;
      inView.unobserve(target);
      loads.get(target)?.();
    }
  },
  { rootMargin: '160px' },
);

/** Shows what is known at once, and reads it again if that is old. */
export function smallImage(holder: ImageHolder, id: string, alt = 'Uploaded image'): HTMLImageElement {
  const of = placeOf(holder);
  const image: RetryImage = make('img', { alt, draggable: false });
  const load = async (): Promise<void> => {
    try {
      const url = await readImage(of, id, () => image.isConnected);
      if (!url || !image.isConnected) return;
      Object.assign(image, { alt, title: '' });
      if (image.src !== url) image.src = url;
    } catch (error) {
      // An empty picture fails, and the page offers to try again.
      Object.assign(image, { alt: 'Image unavailable', title: (error as Error).message, src: 'data:,' });
    }
  };
  image._retry = () => {
    forgetImage(of, id);
    void load();
  };
  const known = knownImage(of, id);
  if (known) image.src = known;
  if (!known || !isFresh(of, id)) {
    loads.set(image, () => void load());
    inView.observe(image);
  }
  return image;
}

export function enlarge(holder: ImageHolder, id: string): void {
  const of = placeOf(holder);
  const began = epoch;
  const preview = knownImage(of, id);
  quillfenImages.open({
    ...{ description: 'Full uploaded image', fullSize: false, ...(preview && { preview }) },
    async load() {
      const url = await readFullImage(of, id);
      if (began !== epoch) throw new Error('Return to the original table to open this image.');
      return url;
    },
  });
}
