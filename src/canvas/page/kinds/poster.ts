// The stills that stand for videos until they are played. The user may choose one; otherwise this computer makes it.

import type { Item } from '../../../model/scene.ts';
import { sceneAccess } from '../board/access.ts';
import { complete } from '../board/edits.ts';
import { scene } from '../board/scene.ts';

/** Of the thumbnail maker: older posters are made again. */
export const posterVersion = 2;

/** Those that this page has made. */
const made = new WeakMap<Item, string>();

/** Others who changed the board may have sent word of a poster, but never its picture. */
export const hasPoster = (item: Item): boolean =>
  !!item.thumbnail && (item.thumbnailVersion === posterVersion || made.get(item) === item.thumbnail);

/** Gives an item on the board the poster that was made for it. */
export function keepPoster(item: Item, thumbnail: string): void {
  if (!scene.items.includes(item)) return;
  made.set(item, thumbnail);
  // Everybody on a team board makes their own, so there is nothing to tell. Nor is there anything to save for it alone.
  complete(item, sceneAccess ? { thumbnail } : { thumbnail, thumbnailVersion: posterVersion });
}
