// A small picture of a record's media: its latest version, or the first medium that it is linked to.

import type { Item } from '../../../model/scene.ts';
import { button } from '../../../page/dialog.ts';
import { make } from '../../../page/elements.ts';
import { loadable } from '../../../page/loadable.ts';
import { run } from '../../../page/results.ts';
import type { Row } from '../../table.ts';
import { boardItem, boardMedia, itemName, stillOf } from '../board/objects.ts';
import { locateObject } from '../board/show.ts';
import type { CellKind } from '../cells/cell.ts';

/** Of a still, in pixels. */
const size = 320;

type Preview = { itemId?: string | undefined; still?: string | undefined };
/**
 * Remembers for each element what it shows. The keys are held weakly, so an entry does not keep a
 * removed element in memory.
 */
const drawn = new WeakMap<HTMLElement, Preview>();

export const thumbnail: CellKind = { draw: (element, { row }) => drawPreview(element, row) };

/**
 * Can be called at every draw: it returns early if the element already shows this medium with the
 * same still. An id that is passed in takes the place of the one found from the row.
 */
export function drawPreview(element: HTMLElement, row: Row, id = mediumOf(row)): void {
  const known = drawn.get(element);
  const item = id === undefined ? undefined : boardItem(id);
  // Changes with the asset or with the length of its thumbnail, and either one makes the picture
  // load again.
  const still = item && `${item.assetId} ${item.thumbnail?.length}`;
  if (known && known.itemId === id && known.still === still) return;
  // A new object for each load, which also serves as its token: `load` may draw only while the map
  // still holds this very object.
  const now: Preview = { itemId: id, still };
  drawn.set(element, now);
  element.classList.add('record-preview');
  element.replaceChildren();
  if (id === undefined) return;
  if (!item) element.append(make('small', {}, 'Asset unavailable'));
  else void load(element, item, () => drawn.get(element) === now);
}

/**
 * The item of the newest version wins, even if it is no longer on the board. Without one it is the
 * first link to an item that is among the board's media: of links to a frame, a text item and a
 * video item, the video's id is returned.
 */
function mediumOf({ versions, links }: Row): string | undefined {
  const latest = versions?.at(-1)?.itemId;
  if (latest || !links?.length) return latest;
  const media = new Set(boardMedia().map(({ id }) => id));
  return links.find(({ id, kind }) => kind === 'item' && media.has(id))?.id;
}

/**
 * The element may have been given to another medium by the time a wait ends, so `isWanted` is
 * asked on both the failing and the successful way before anything is replaced.
 */
async function load(element: HTMLElement, item: Item, isWanted: () => boolean): Promise<void> {
  element.replaceChildren(make('small', {}, 'Loading preview…'));
  const picture = make('img', { alt: itemName(item), draggable: false });
  try {
    const address = await stillOf(item, size);
    if (!address) throw new Error('Preview unavailable');
    picture.src = loadable(address);
    // Waits until the picture can be shown. A file that cannot be decoded rejects here and ends in
    // the same message as a missing address.
    await picture.decode();
  } catch {
    if (!isWanted()) return;
    // A retry goes on under the same token, so it too gives way once the element shows something
    // else.
    const again = button('Retry preview', () => load(element, item, isWanted), { className: 'bare' });
    element.replaceChildren(make('small', {}, 'Preview unavailable'), again);
    return;
  }
  if (!isWanted()) return;
  picture.addEventListener(
    'click',
    run(() => locateObject({ id: item.id, kind: 'item' })),
  );
  element.replaceChildren(picture);
}
