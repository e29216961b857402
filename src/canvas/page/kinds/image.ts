// A picture on the board. While the board is budgeted it shows a still of the size that is seen, which the core makes:
// decoding large photographs is what makes a board stutter. Of a vast picture it never shows more than stills and parts.

import type { Medium } from '../../../media/page/resource-manager.ts';
import { stillAddress } from '../../../media/page/small-stills.ts';
import type { MediaTier, ResourcePlan } from '../../../media/resource-policy.ts';
import type { Asset, Item, Size } from '../../../model/scene.ts';
import { make } from '../../../page/elements.ts';
import { later } from '../../../page/later.ts';
import { loadable } from '../../../page/loadable.ts';
import { assets } from '../board/scene.ts';
import type { Face, Kind } from '../view/items.ts';
import { budget } from './budget.ts';
import { clearMediaError, showMediaError } from './media-error.ts';
import type { PartInView } from './part-in-view.ts';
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

const fail = (element: HTMLElement, vast?: Size): void =>
  showMediaError(
    element,
    vast ? `This image could not be loaded. It has ${vast.w} × ${vast.h} pixels.` : 'This image could not be loaded.',
  );

const parts = later(() => import('./part-in-view.ts'));

/** What an image shows: nothing, a still of that many pixels, or the original. */
type Shown = number;
const nothing = 0;
const original = Number.POSITIVE_INFINITY;
/** Of a vast picture, in place of the original. */
const largestStill = 2560;

/** There are thousands of these, and most show nothing: then there is no picture in the page either. */
class BoardImage implements Medium, Face {
  readonly item: Item;
  readonly #element: HTMLElement;
  readonly #asset: Asset;
  #picture: HTMLImageElement | undefined;
  #shown: Shown = nothing;
  #part: PartInView | undefined;
  #showsPart = false;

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
    else fail(this.#element, this.#asset.vast);
  }

  draw(): void {
    if (this.#picture) this.#picture.alt = this.item.name;
  }

  show(plan: ResourcePlan): void {
    const { tier, still, optimizing, priority, pixels } = plan;
    const isWhole = tier === 'full' && (priority || !optimizing);
    if (this.#asset.vast) this.#showVast(plan, isWhole);
    else void this.#show(isWhole ? original : still);
    if (!this.#picture?.complete) sayResting(this.#element, 'Loading preview…', still ? pixels : 0);
  }

  #showVast({ still, visible, pixels }: ResourcePlan, isWhole: boolean): void {
    const detail = pixels * devicePixelRatio;
    const isLarge = isWhole && (detail > still || (this.#shown === largestStill && detail > largestStill / 4));
    // Out of view it stays as it is: a look at one picture must not bring larger ones of all others.
    if (!isWhole || visible || !this.#shown) void this.#show(isLarge ? largestStill : still);
    void this.#showPart(isWhole && visible && detail > largestStill);
  }

  async #showPart(isWanted: boolean): Promise<void> {
    this.#showsPart = isWanted;
    if (isWanted && !this.#part) {
      const { PartInView } = await parts();
      if (this.#showsPart) this.#part ??= new PartInView(this.item, this.#element, this.#asset, this.#asset.vast!);
    }
    if (this.#showsPart) this.#part?.follow();
    else {
      this.#part?.end();
      this.#part = undefined;
    }
  }

  end(): void {
    budget.leave(this);
    void this.#showPart(false);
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
