// Palette cards: notes that show the main colours of pictures.

import { mountPalette } from '../../../chrome/page/color-palette.ts';
import { toast } from '../../../page/toast.ts';
import type { Kind } from '../view/items.ts';

export const paletteCard: Kind = {
  fits: (item) => !!item.palette,
  madeOf: (item) => item.palette,
  make(item, element) {
    mountPalette(item, element, toast);
    return {};
  },
};
