// A picture on the board.

import { loadable } from '../../../page/loadable.ts';
import { assets } from '../board/scene.ts';
import type { Kind } from '../view/items.ts';

export const image: Kind = {
  fits: (item) => item.type === 'image',
  madeOf: (item) => item.assetId,
  make(item, element) {
    const asset = assets.get(item.assetId ?? '');
    const picture = new Image();
    picture.className = 'media';
    picture.draggable = false;
    picture.alt = item.name;
    if (asset) picture.src = loadable(asset.url);
    element.classList.toggle('alpha-image', !!asset?.hasAlpha);
    element.prepend(picture);
    return { draw: () => (picture.alt = item.name) };
  },
};
