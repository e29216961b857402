// Items of a shared board whose files are still on their way.

import { applyMediaUpdates, mountMediaPlaceholder } from '../../../media/page/placeholders.ts';
import { itemBounds } from '../../../model/layout.ts';
import { overlaps } from '../../../model/marquee.ts';
import type { Asset, Item } from '../../../model/scene.ts';
import { openList } from '../../../page/announcement.ts';
import { around, cameraMoved } from '../board/camera.ts';
import { assets, isAwaited, scene } from '../board/scene.ts';
import { isHidden } from '../board/shown.ts';
import { touched } from '../board/touched.ts';
import { type Kind, nodes, remake } from '../view/items.ts';
import { budget } from './budget.ts';
import { releasePdf } from './pdf-documents.ts';

/** Whoever fetches the media of the open board hears which to try again, and which of them the user looks at. */
export const downloads = openList<{ retry(assetId: string): Promise<unknown>; look(assetIds: string[]): unknown }>();

const assetOf = ({ assetId }: Item): Asset | undefined => assets.get(assetId ?? '');

export const awaited: Kind = {
  fits: isAwaited,
  madeOf: (item) => assetOf(item),
  make(item, element) {
    const retry = (assetId: string) => Promise.all([...downloads].map((each) => each.retry(assetId)));
    mountMediaPlaceholder(element, item, assetOf(item)!, { retry });
    return {};
  },
};

/** In milliseconds, after the last move. */
const rest = 200;
let looked = '';
let timer = 0;

function look(): void {
  clearTimeout(timer);
  timer = window.setTimeout(() => {
    const view = around(0);
    const isSeen = (item: Item): boolean => isAwaited(item) && overlaps(itemBounds(item), view) && !isHidden(item);
    const ids = scene.items.filter(isSeen).map(({ assetId }) => assetId!);
    if (looked === (looked = ids.join())) return;
    for (const each of downloads) each.look(ids);
  }, rest);
}
cameraMoved.hear(look);

/** What the core tells of the board's media, whenever it tells it. */
export function updateMedia(list: readonly Asset[]): void {
  const replace = (item: Item): void => {
    releasePdf(item.assetId ?? '');
    remake(item);
    // A folded group around it shows it too.
    touched.tell({ items: [item] });
  };
  if (!applyMediaUpdates(list, { assets, nodes, items: scene.items, replace })) return;
  look();
  budget.schedule();
}
