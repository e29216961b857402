// Items of a team board whose files are still on their way.

import { applyMediaUpdates, mountMediaPlaceholder } from '../../../media/page/placeholders.ts';
import type { Asset, Item } from '../../../model/scene.ts';
import { openList } from '../../../page/announcement.ts';
import { assets, scene } from '../board/scene.ts';
import { updateSelection } from '../board/selection.ts';
import { touched } from '../board/touched.ts';
import { type Kind, nodes, remake } from '../view/items.ts';
import { budget } from './budget.ts';
import { releasePdf } from './pdf-documents.ts';

/** Whoever fetches the media of the open board adds the way to try one again. */
export const downloads = openList<(assetId: string) => Promise<unknown>>();

const assetOf = ({ assetId }: Item): Asset | undefined => assets.get(assetId ?? '');

export const awaited: Kind = {
  fits(item) {
    const availability = assetOf(item)?.availability;
    return !!availability && availability !== 'ready';
  },
  madeOf: (item) => assetOf(item),
  make(item, element) {
    const retry = (assetId: string) => Promise.all([...downloads].map((again) => again(assetId)));
    mountMediaPlaceholder(element, item, assetOf(item)!, { retry });
    return {};
  },
};

/** What the core tells of the board's media, whenever it tells it. */
export function updateMedia(list: readonly Asset[]): void {
  const replace = (item: Item): void => {
    releasePdf(item.assetId ?? '');
    remake(item);
    // A folded group around it shows it too.
    touched.tell({ items: [item] });
  };
  if (!applyMediaUpdates(list, { assets, nodes, items: scene.items, replace })) return;
  updateSelection();
  budget.schedule();
}
