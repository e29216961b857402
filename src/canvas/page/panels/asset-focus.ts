// The bar above an asset that is shown alone: its name, and the way back.

import { boardLoaded, scene } from '../board/scene.ts';
import { assetFocus, shownChanged } from '../board/shown.ts';

export function installAssetFocus(): void {
  const draw = (): void => {
    const item = assetFocus && scene.items.find(({ id }) => id === assetFocus!.id);
    document.body.classList.toggle('asset-focused', !!item);
    document.getElementById('asset-focus')!.hidden = !item;
    document.getElementById('asset-focus-name')!.textContent = item?.name ?? '';
  };
  shownChanged.hear(draw);
  boardLoaded.hear(draw);
}
