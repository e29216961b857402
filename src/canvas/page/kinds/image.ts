// A picture on the board. While the board is budgeted it shows a still of the size that is seen, which the core makes:
// decoding large photographs is what makes a board stutter. On others it is the original, unless they are too much for a page.

import type { Medium } from '../../../media/page/resource-manager.ts';
import { stillAddress } from '../../../media/page/small-stills.ts';
import { type MediaTier, mostPixels, pixelsOf, type ResourcePlan } from '../../../media/resource-policy.ts';
import { itemBounds } from '../../../model/layout.ts';
import { overlaps } from '../../../model/marquee.ts';
import type { Asset, Item, Size } from '../../../model/scene.ts';
import { make, setClass } from '../../../page/elements.ts';
import { later } from '../../../page/later.ts';
import { loadable } from '../../../page/loadable.ts';
import { busy } from '../board/busy.ts';
import { around, cameraRests } from '../board/camera.ts';
import { assets, scene } from '../board/scene.ts';
import { selected } from '../board/selection.ts';
import type { Face, Kind } from '../view/items.ts';
import { budget } from './budget.ts';
import { clearMediaError, showMediaError } from './media-error.ts';
import type { PartInView } from './part-in-view.ts';
import { sayResting } from './resting.ts';

/** In milliseconds, after the last move of the camera. */
const rest = 500;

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

/** The largest ones may have no still either. */
function fail(element: HTMLElement, large?: Size): void {
  const size = large && pixelsOf(large) > mostPixels ? ` It has ${large.w} × ${large.h} pixels.` : '';
  showMediaError(element, `This image could not be loaded.${size}`);
}

let counted: number | undefined;

/** Of all originals. Every picture asks in one go. */
function pixelsOnBoard(): number {
  if (counted === undefined) queueMicrotask(() => (counted = undefined));
  return (counted ??= scene.items.reduce((sum, { assetId }) => sum + pixelsOf(assets.get(assetId ?? '')?.large), 0));
}

const parts = later(() => import('./part-in-view.ts'));
const movingDrawings = later(() => import('./moving-drawings.ts'));

/** What an image shows: nothing, a still of that many pixels, or the original. */
type Shown = number;
const nothing = 0;
const original = Number.POSITIVE_INFINITY;
/** In place of an original that is too large. From closer by, the part in view lies over it. */
const fullStill = 2560;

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
    setClass(element, 'alpha-image', !!asset.hasAlpha);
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
    else fail(this.#element, this.#asset.large);
  }

  draw(): void {
    if (this.#picture) this.#picture.alt = this.item.name;
  }

  show(plan: ResourcePlan): void {
    const { tier, still, optimizing, priority, pixels, close } = plan;
    const isWhole = tier === 'full' && (priority || !optimizing);
    const { large } = this.#asset;
    if (isWhole && large && (optimizing ? pixelsOf(large) : pixelsOnBoard()) > mostPixels) this.#showLarge(plan, large);
    else {
      const hasPart = !isWhole && close && !!large;
      void this.#showPart(hasPart);
      // What was there stays until the part has come, or the picture would blur for a moment.
      if (!hasPart || this.#shown !== original || this.#part?.hasLooked) void this.#show(isWhole ? original : still);
    }
    if (!this.#picture?.complete) sayResting(this.#element, 'Loading preview…', still ? pixels : 0);
  }

  /** As sharp as the original would be. */
  #showLarge({ still, visible, pixels }: ResourcePlan, { w, h }: Size): void {
    const detail = pixels * devicePixelRatio;
    const isClose = detail > still || (this.#shown === fullStill && detail > fullStill / 4);
    // Out of view it stays as it is: a look at one picture must not bring larger stills of all others.
    if (visible || !this.#shown || this.#shown === original) void this.#show(isClose ? fullStill : still);
    void this.#showPart(visible && detail > fullStill && Math.max(w, h) > fullStill);
  }

  async #showPart(isWanted: boolean): Promise<void> {
    this.#showsPart = isWanted;
    if (isWanted && !this.#part) {
      const { PartInView } = await parts();
      if (this.#showsPart) this.#part ??= new PartInView(this.item, this.#element, this.#asset, this.#asset.large!);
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
    const mayWait = (): boolean =>
      (busy() || !cameraRests(rest)) && !overlaps(itemBounds(this.item), around(0)) && !selected.has(this.item.id);
    const address = next === original ? this.#asset.url : await stillAddress(this.#asset, next, { isWanted, mayWait });
    if (!isWanted()) return;
    const picture = make('img', { className: 'media', draggable: false, decoding: 'async', alt: this.item.name });
    picture.src = loadable(address);
    if (/\.svg$/i.test(this.#asset.name))
      void movingDrawings()
        .then(({ watchDrawing }) => watchDrawing(picture))
        .catch(() => {});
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
    // The one that it replaces may never have come.
    sayResting(this.#element);
    clearMediaError(this.#element);
  }
}
