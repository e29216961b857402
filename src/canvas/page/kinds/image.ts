// A picture on the board. While the board is budgeted it shows a still of the size that is seen, which the core makes:
// decoding large photographs is what makes a board stutter.

import type { Medium } from '../../../media/page/resource-manager.ts';
import { stillAddress } from '../../../media/page/small-stills.ts';
import type { MediaTier, ResourcePlan } from '../../../media/resource-policy.ts';
import type { Asset, Item } from '../../../model/scene.ts';
import { make } from '../../../page/elements.ts';
import { loadable } from '../../../page/loadable.ts';
import { assets } from '../board/scene.ts';
import type { Face, Kind } from '../view/items.ts';
import { budget } from './budget.ts';
import { clearMediaError, showMediaError } from './media-error.ts';
import { sayResting } from './resting.ts';

export const image: Kind = {
  fits: (item) => item.type === 'image',
  madeOf: (item) => item.assetId,
  make(item, element) {
    const asset = assets.get(item.assetId ?? '');
    if (asset) return new BoardImage(item, element, asset);
    fail(element);
    return {};
  },
};

const fail = (element: HTMLElement): void => showMediaError(element, 'This image could not be loaded.');

/** What an image shows: nothing, a still of that many pixels, or the original. */
type Shown = number;
const nothing = 0;
const original = Number.POSITIVE_INFINITY;

/** There are thousands of these, and most show nothing: then there is no picture in the page either. */
class BoardImage implements Medium, Face {
  readonly item: Item;
  readonly #element: HTMLElement;
  readonly #asset: Asset;
  #picture: HTMLImageElement | undefined;
  #shown: Shown = nothing;

  constructor(item: Item, element: HTMLElement, asset: Asset) {
    this.item = item;
    this.#element = element;
    this.#asset = asset;
    element.classList.toggle('alpha-image', !!asset.hasAlpha);
    // Heard on their way down: the picture may be replaced by another.
    element.addEventListener('load', this, true);
    element.addEventListener('error', this, true);
    budget.join(this);
  }

  get holds(): MediaTier {
    return this.#shown === original ? 'full' : this.#shown ? 'preview' : 'none';
  }

  handleEvent({ type, target }: Event): void {
    if (target !== this.#picture) return;
    sayResting(this.#element);
    if (type === 'load') clearMediaError(this.#element);
    else fail(this.#element);
  }

  draw(): void {
    if (this.#picture) this.#picture.alt = this.item.name;
  }

  show({ tier, still, optimizing, priority, pixels }: ResourcePlan): void {
    void this.#show(tier === 'full' && (priority || !optimizing) ? original : still);
    if (!this.#picture?.complete) sayResting(this.#element, 'Loading preview…', still ? pixels : 0);
  }

  end(): void {
    budget.leave(this);
    void this.#show(nothing);
  }

  async #show(next: Shown): Promise<void> {
    if (next === this.#shown) return;
    this.#shown = next;
    if (next === nothing) {
      // Else the browser would go on loading it.
      this.#picture?.removeAttribute('src');
      this.#picture?.remove();
      this.#picture = undefined;
      return;
    }
    const isWanted = (): boolean => this.#shown === next;
    const address = next === original ? this.#asset.url : await stillAddress(this.#asset, next, isWanted);
    if (!isWanted()) return;
    const picture = make('img', { className: 'media', draggable: false, decoding: 'async', alt: this.item.name });
    picture.src = loadable(address);
    if (this.#picture) void this.#replace(picture, next);
    else this.#element.prepend((this.#picture = picture));
  }

  /** What is there stays until the other has been decoded, or the picture would flicker. */
  async #replace(other: HTMLImageElement, next: Shown): Promise<void> {
    await other.decode().catch(() => {});
    if (this.#shown !== next || !other.naturalWidth) return;
    // It shows in the same frame in which the other one goes; in between there would be nothing.
    if (next === original) other.decoding = 'sync';
    this.#picture!.replaceWith(other);
    this.#picture = other;
  }
}
