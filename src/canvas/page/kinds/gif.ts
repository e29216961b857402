// An animated picture on the board. It runs only where it can be watched: see src/media/page/gif-playback.ts.

import type { Medium } from '../../../media/page/resource-manager.ts';
import { isGif, largestMoving, type MediaTier, pixelsOf } from '../../../media/resource-policy.ts';
import { make } from '../../../page/elements.ts';
import { assets } from '../board/scene.ts';
import type { Kind } from '../view/items.ts';
import { budget, gifs } from './budget.ts';
import { clearMediaError, showMediaError } from './media-error.ts';
import { sayResting } from './resting.ts';

export const gif: Kind = {
  // A few kilobytes can stand for pictures of gigabytes. Such a one is shown as any large picture is.
  fits: (item) => isGif(item) && pixelsOf(assets.get(item.assetId ?? '')?.large) <= largestMoving,
  madeOf: (item) => item.assetId,
  make(item, element) {
    const image = make('img', { className: 'media', draggable: false, alt: item.name });
    const asset = assets.get(item.assetId ?? '');
    element.prepend(image);
    const fail = (): void => showMediaError(element, 'This image could not be loaded.');
    image.addEventListener('error', fail);
    image.addEventListener('load', () => clearMediaError(element));
    if (!asset) {
      fail();
      return {};
    }
    gifs.track(image, asset.url);

    const medium: Medium = {
      item,
      movingPixels: pixelsOf(asset.large),
      get holds(): MediaTier {
        return gifs.holds(image);
      },
      show({ still }) {
        gifs.fit(image, still);
        sayResting(element, still ? undefined : 'Image resting', 0);
      },
    };
    budget.join(medium);
    return { draw: () => (image.alt = item.name), end: () => budget.leave(medium) };
  },
};
