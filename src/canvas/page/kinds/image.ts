// A picture on the board. While the board is budgeted it shows a still of the size that is seen, which the core makes:
// decoding large photographs is what makes a board stutter.

import type { Medium } from '../../../media/page/resource-manager.ts';
import { type MediaTier, stillSize } from '../../../media/resource-policy.ts';
import type { Item } from '../../../model/scene.ts';
import { make } from '../../../page/elements.ts';
import { loadable } from '../../../page/loadable.ts';
import { assets } from '../board/scene.ts';
import type { Face, Kind } from '../view/items.ts';
import { budget } from './budget.ts';
import { clearMediaError, showMediaError } from './media-error.ts';
import { restingLabel } from './resting.ts';

export const image: Kind = {
  fits: (item) => item.type === 'image',
  madeOf: (item) => item.assetId,
  make: makeImage,
};

/** What an image shows: nothing, a still of that many pixels, or the original. */
type Shown = number;
const nothing = 0;
const original = Number.POSITIVE_INFINITY;
/** Of a picture that was shown in full and has left the view. */
const restingSize = 320;

function makeImage(item: Item, element: HTMLElement): Face {
  const asset = assets.get(item.assetId ?? '');
  let picture = make('img', { className: 'media', draggable: false, decoding: 'async', alt: item.name });
  element.classList.toggle('alpha-image', !!asset?.hasAlpha);
  element.prepend(picture);
  const fail = (): void => showMediaError(element, 'This image could not be loaded.');
  if (!asset) {
    fail();
    return {};
  }

  let shown: Shown = nothing;
  const label = restingLabel(element);
  // Heard on their way down: the picture may be replaced by another.
  for (const news of ['load', 'error'])
    element.addEventListener(
      news,
      ({ target }) => {
        if (target !== picture) return;
        label();
        if (news === 'load') clearMediaError(element);
        else fail();
      },
      true,
    );

  function show(next: Shown): void {
    if (next === shown) return;
    shown = next;
    if (next === nothing) {
      picture.removeAttribute('src');
      return;
    }
    const source = loadable(next === original ? asset!.url : `${asset!.url}?fit=${next}`);
    if (!picture.hasAttribute('src')) picture.src = source;
    else void replace(source, next);
  }

  /** What is there stays until the other has been decoded, or the picture would flicker. */
  async function replace(source: string, next: Shown): Promise<void> {
    const other = picture.cloneNode() as HTMLImageElement;
    other.src = source;
    await other.decode().catch(() => {});
    if (shown !== next || !other.naturalWidth) return;
    picture.replaceWith(other);
    picture = other;
  }

  const medium: Medium = {
    item,
    get holds(): MediaTier {
      return shown === original ? 'full' : shown ? 'preview' : 'none';
    },
    show(tier, detail, { optimizing, priority, visible }) {
      if (tier === 'full' && (priority || !optimizing)) show(original);
      else if (tier !== 'none') show(stillSize(detail, shown));
      else if (shown === original) show(visible ? stillSize(detail) : restingSize);
      if (shown === nothing) label('Image resting', detail);
      else if (!picture.complete) label('Loading preview…', detail);
    },
    rest: () => show(nothing),
  };
  const leave = budget.join(medium);
  return {
    draw: () => (picture.alt = item.name),
    end() {
      leave();
      picture.removeAttribute('src');
    },
  };
}
