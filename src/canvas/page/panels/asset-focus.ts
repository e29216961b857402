// The bar below an asset that is shown alone: its name, and the way back.

import { bottomBars } from '../../../page/toast.ts';
import { boardLoaded, scene } from '../board/scene.ts';
import { assetFocus, shownChanged } from '../board/shown.ts';

export function installAssetFocus(): void {
  const bar = document.getElementById('asset-focus')!;
  const draw = (): void => {
    const item = assetFocus && scene.items.find(({ id }) => id === assetFocus!.id);
    document.body.classList.toggle('asset-focused', !!item);
    bar.hidden = !item;
    document.getElementById('asset-focus-name')!.textContent = item?.name ?? '';
  };
  bottomBars.add(() => bar);
  shownChanged.hear(draw);
  boardLoaded.hear(draw);
}
