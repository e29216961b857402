// The bar below an asset that is shown alone: its name, and the way back.

import { bottomBars } from '../../../page/toast.ts';
import { boardChanged } from '../board/edits.ts';
import { boardLoaded, scene } from '../board/scene.ts';
import { assetFocus, reviewId, shownChanged } from '../board/shown.ts';
import { leaveAssetFocus } from '../view/focus.ts';

export function installAssetFocus(): void {
  const bar = document.getElementById('asset-focus')!;
  const draw = (): void => {
    const item = assetFocus && scene.items.find(({ id }) => id === assetFocus!.id);
    document.body.classList.toggle('asset-focused', !!item);
    bar.hidden = !item;
    document.getElementById('asset-focus-name')!.textContent = item?.name ?? '';
  };
  bottomBars.add(() => bar);
  // An undo, or others, may take away the only thing that shows; and what the user adds would be hidden. A review ends
  // by itself.
  boardChanged.hear(({ before, after, by }) => {
    if (!assetFocus || reviewId) return;
    const isThere = after.items.some(({ id }) => id === assetFocus!.id);
    const hasMore = by === 'edit' && after.items.length > before.items.length;
    if (!isThere || hasMore) leaveAssetFocus();
  });
  shownChanged.hear(draw);
  boardLoaded.hear(draw);
}
