// The part of a large picture that is in view, in all its detail: the core cuts it out of the original. It lies over the
// picture's still, which is seen wherever the view moves until the next part has come.

import { alphaLocalPoint } from '../../../model/alpha-hit.ts';
import type { Asset, Item, Rect, Size } from '../../../model/scene.ts';
import { succeeds } from '../../../model/succeeds.ts';
import { atRest } from '../../../page/frames.ts';
import { loadable } from '../../../page/loadable.ts';
import { svgNode } from '../../../page/svg.ts';
import { around, camera } from '../board/camera.ts';
import { budget } from './budget.ts';

/** A part in the picture's pixels, and how many pixels it shows for each of them: 1 is the original. */
type Part = Rect & { readonly detail: number };

/** TypeScript doesn't know yet that these can do what others can. */
type Picture = SVGImageElement & Pick<HTMLImageElement, 'decode' | 'decoding'>;

/** Of the view's width and height: so far it may move before another part is needed. */
const margin = 0.25;

export class PartInView {
  readonly #item: Item;
  readonly #element: HTMLElement;
  readonly #url: string;
  readonly #size: Size;
  readonly #rest = atRest(() => void this.#look());
  /** Measured in the picture's pixels. An HTML image would be moved to a whole pixel of the board, which is many of these. */
  readonly #frame = svgNode('svg', { class: 'part-in-view', preserveAspectRatio: 'none', 'aria-hidden': 'true' });
  #shown: Part | undefined;
  #isLoading = false;
  /** Whatever came of it. */
  hasLooked = false;
  #hasEnded = false;

  constructor(item: Item, element: HTMLElement, { url }: Asset, size: Size) {
    this.#item = item;
    this.#element = element;
    this.#url = url;
    this.#size = size;
    this.#frame.setAttribute('viewBox', `0 0 ${size.w} ${size.h}`);
  }

  /** The view has moved. */
  follow(): void {
    this.#rest.wait();
  }

  end(): void {
    this.#hasEnded = true;
    this.#rest.cancel();
    this.#frame.remove();
    this.#element.style.removeProperty('--around-part');
  }

  async #look(): Promise<void> {
    const seen = this.#within(0);
    if (this.#isLoading || !seen || (this.#shown && serves(this.#shown, seen))) return;
    const part = this.#within(margin)!;
    const { x, y, w, h, detail } = part;
    const href = loadable(`${this.#url}?part=${x},${y},${w},${h}&fit=${Math.ceil(Math.max(w, h) * detail)}`);
    const picture = svgNode('image', { x, y, width: w, height: h, preserveAspectRatio: 'none', href }) as Picture;
    this.#isLoading = true;
    const isThere = await succeeds(picture.decode());
    this.#isLoading = false;
    if (!this.hasLooked) budget.schedule();
    this.hasLooked = true;
    // The still stays, and the next move tries again.
    if (this.#hasEnded || !isThere) return;
    this.#show(part, picture);
    // The view may have moved on.
    this.follow();
  }

  #show(part: Part, picture: Picture): void {
    // It shows in the same frame in which the other one goes.
    picture.decoding = 'sync';
    this.#frame.replaceChildren(picture);
    const still = this.#element.querySelector(':scope > .media');
    if (still) still.after(this.#frame);
    else this.#element.prepend(this.#frame);
    this.#shown = part;
    // What shines through must not do so twice.
    const percent = (length: number, of: number): string => `${(length / of) * 100}%`;
    const { w, h } = this.#size;
    const [left, right] = [percent(part.x, w), percent(part.x + part.w, w)];
    const [top, bottom] = [percent(part.y, h), percent(part.y + part.h, h)];
    const hole = `${left} ${top}, ${right} ${top}, ${right} ${bottom}, ${left} ${bottom}, ${left} ${top}`;
    this.#element.style.setProperty('--around-part', `polygon(evenodd, 0 0, 100% 0, 100% 100%, 0 100%, 0 0, ${hole})`);
  }

  /** What lies in the view and so far around it; nothing if it has moved away. */
  #within(distance: number): Part | undefined {
    const { w, h } = this.#size;
    const view = around(distance);
    const corners = [0, 1, 2, 3].map((at) =>
      alphaLocalPoint(this.#item, { x: view.x + (at % 2) * view.w, y: view.y + (at >> 1) * view.h }, w, h),
    );
    const [left, right] = span(
      corners.map(({ x }) => x),
      w,
    );
    const [top, bottom] = span(
      corners.map(({ y }) => y),
      h,
    );
    const detail = Math.max(this.#item.w / w, this.#item.h / h) * camera().z * devicePixelRatio;
    const part = { x: left, y: top, w: right - left, h: bottom - top, detail: Math.min(1, detail) };
    return part.w > 0 && part.h > 0 ? part : undefined;
  }
}

/** From the first to the last place, in whole pixels that the picture has. */
const span = (places: readonly number[], length: number): [number, number] => [
  Math.max(0, Math.floor(Math.min(...places))),
  Math.min(length, Math.ceil(Math.max(...places))),
];

/** Does a part still show all of another, neither blurred nor with far more pixels than are seen? */
const serves = (part: Part, seen: Part): boolean =>
  part.x <= seen.x &&
  part.y <= seen.y &&
  part.x + part.w >= seen.x + seen.w &&
  part.y + part.h >= seen.y + seen.h &&
  part.detail >= seen.detail * 0.9 &&
  part.detail <= seen.detail * 2;
