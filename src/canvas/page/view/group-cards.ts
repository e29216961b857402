// What a folded group shows of itself: its first three members, one tile each.

import { videoThumbnail } from '../../../media/page/posters.ts';
import type { Item } from '../../../model/scene.ts';
import { make } from '../../../page/elements.ts';
import { loadable } from '../../../page/loadable.ts';
import { assets, thisBoard } from '../board/scene.ts';

/** Of the core's still for a tile, in pixels. Animated pictures rest in it. */
const tileSize = 320;

const drawn = new WeakMap<HTMLElement, string>();

/** Makes the tiles anew if they would show something else. */
export function drawTiles(place: HTMLElement, items: readonly Item[]): void {
  const shows = JSON.stringify(items.map((item) => [item.id, item.name, addressOf(item), item.thumbnail]));
  if (drawn.get(place) === shows) return;
  drawn.set(place, shows);
  place.replaceChildren(...items.map(tile));
}

/** Where the item's file is, once it is there. */
function addressOf({ assetId }: Item): string | undefined {
  const { url, availability = 'ready' } = assets.get(assetId ?? '') ?? {};
  return availability === 'ready' ? url : undefined;
}

function tile(item: Item): HTMLElement {
  const element = make('div', { className: 'group-tile muted', title: item.name });
  const address = addressOf(item);
  if (item.type === 'image' && address) {
    element.append(picture(`${address}?fit=${tileSize}`));
  } else if (item.type === 'video') {
    element.textContent = '▶';
    void posterOf(item).then((poster) => poster && element.replaceChildren(picture(poster)));
  } else {
    element.textContent = item.type === 'pdf' ? 'PDF' : '✎';
  }
  return element;
}

const picture = (address: string): HTMLImageElement =>
  make('img', { alt: '', draggable: false, loading: 'lazy', decoding: 'async', src: loadable(address) });

const posterOf = async (item: Item): Promise<string | undefined> => item.thumbnail ?? videoThumbnail(addressOf(item));

/** The address of a small picture of an image or a video; nothing if there is none now. */
export async function stillOf(item: Item, size: number): Promise<string | undefined> {
  if (item.type === 'video') return posterOf(item);
  const address = item.type === 'image' ? addressOf(item) : undefined;
  return address && `${address}?fit=${size}`;
}

/** Stills for the videos that have none yet, one after the other. */
export async function capturePosters(
  items: readonly Item[],
  keep: (item: Item, poster: string) => void,
): Promise<void> {
  const isHere = thisBoard();
  for (const item of items) {
    if (item.type !== 'video' || item.thumbnail) continue;
    const poster = await posterOf(item);
    if (!isHere()) return;
    if (poster && !item.thumbnail) keep(item, poster);
  }
}
