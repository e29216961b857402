// How images of tables are shown: small ones, which are read when they come into view, and one of them large.

import type { RetryImage } from '../../../chrome/page/image-surfaces.ts';
import { make } from '../../../page/elements.ts';
import { onceSeen } from '../../../page/once-seen.ts';
import { type ImageHolder, placeOf, tableStays } from './image-upload.ts';
import { forgetImage, isFresh, knownImage, readFullImage, readImage } from './images.ts';

/** In pixels, from the view: so near an image is read. */
const near = 160;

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
  if (!known || !isFresh(of, id)) onceSeen(image, near, () => void load());
  return image;
}

export function enlarge(holder: ImageHolder, id: string): void {
  const of = placeOf(holder);
  const isHere = tableStays();
  const preview = knownImage(of, id);
  quillfenImages.open({
    ...{ description: 'Full uploaded image', fullSize: false, ...(preview && { preview }) },
    async load() {
      const url = await readFullImage(of, id);
      if (!isHere()) throw new Error('Return to the original table to open this image.');
      return url;
    },
  });
}
