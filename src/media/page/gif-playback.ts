// Pausing animated GIFs. Pages can't stop one, so a still takes the image's place and the image loses its
// source: nothing decodes it any more. Giving the source back starts the animation again.

import { loadable } from '../../page/loadable.ts';

export type GifState = {
  /** The window is in the foreground. */
  readonly active: boolean;
  readonly paused: number;
  readonly total: number;
};

type Still = { readonly canvas: HTMLCanvasElement; readonly source: string; tiny: boolean };

export class GifPlayback {
  active = true;
  /** May this GIF run now? Also marks the image with `saverOffscreen` and `saverPaused`, which size its still. */
  shouldAnimate: (image: HTMLImageElement, visible: HTMLElement) => boolean = () => true;

  readonly #images = new Set<HTMLImageElement>();
  readonly #stills = new Map<HTMLImageElement, Still>();
  readonly #onChange: (state: GifState) => void;

  constructor(onChange: (state: GifState) => void) {
    this.#onChange = onChange;
  }

  /** Follows an image that is in the page by the end of the current task. */
  track(image: HTMLImageElement, source: string): void {
    image.dataset['gif'] = 'true';
    image.dataset['gifSource'] = source;
    if (!this.#images.has(image)) image.addEventListener('load', () => this.#loaded(image));
    this.#images.add(image);
    queueMicrotask(() => this.refresh());
  }

  setActive(active: boolean): void {
    this.active = active;
    this.refresh();
  }

  refresh(): void {
    // All are measured before any is changed, or each change would lay out the page anew.
    const running = [...this.#images].map((image) => {
      const visible = this.#stills.get(image)?.canvas ?? image;
      return {
        image,
        gone: !visible.isConnected,
        width: visible.getBoundingClientRect().width,
        // Not asked in the background: the test would mark every GIF as off screen, and one pixel would be left
        // of each beside the window that the user works in.
        run: this.active && this.shouldAnimate(image, visible) && visible.getClientRects().length > 0,
      };
    });
    for (const { image, gone, width, run } of running) {
      const still = this.#stills.get(image);
      if (gone) this.#forget(image);
      // One pixel is too little for a GIF that came into view: it loads, and pauses again as a better still.
      else if (run || (still?.tiny && image.dataset['saverOffscreen'] !== 'yes')) this.#thaw(image);
      else if (still) this.#rest(image, still);
      else if (image.naturalWidth && image.hasAttribute('src')) this.#freeze(image, width);
    }
    this.#onChange({ active: this.active, paused: this.#stills.size, total: this.#images.size });
  }

  /** Gives a paused image its source again. It takes its place back once it has loaded, or it would flicker. */
  #thaw(image: HTMLImageElement): void {
    const still = this.#stills.get(image);
    if (still && !image.hasAttribute('src')) image.src = loadable(still.source);
  }

  #loaded(image: HTMLImageElement): void {
    this.#stills.get(image)?.canvas.replaceWith(image);
    this.#stills.delete(image);
    this.refresh();
  }

  #forget(image: HTMLImageElement): void {
    this.#images.delete(image);
    this.#stills.delete(image);
    image.removeAttribute('src');
  }

  #freeze(image: HTMLImageElement, width: number): void {
    const tiny = image.dataset['saverOffscreen'] === 'yes';
    const small = Math.min(256, Math.max(32, width * devicePixelRatio));
    const longest = tiny ? 1 : image.dataset['saverPaused'] === 'yes' ? small : 2048;
    const scale = Math.min(1, longest / Math.max(image.naturalWidth, image.naturalHeight));
    const canvas = document.createElement('canvas');
    canvas.width = Math.max(1, Math.round(image.naturalWidth * scale));
    canvas.height = Math.max(1, Math.round(image.naturalHeight * scale));
    const context = canvas.getContext('2d');
    if (!context) return;
    context.drawImage(image, 0, 0, canvas.width, canvas.height);
    canvas.className = image.className;
    canvas.dataset['gifFrozen'] = 'true';
    canvas.role = 'img';
    canvas.ariaLabel = image.alt || 'Paused animated reference';
    this.#stills.set(image, { canvas, source: image.dataset['gifSource'] ?? image.src, tiny });
    image.replaceWith(canvas);
    image.removeAttribute('src');
  }

  /** Of a GIF far outside the view one pixel is kept, in its average colour. */
  #rest(image: HTMLImageElement, still: Still): void {
    image.removeAttribute('src');
    const { canvas } = still;
    if (image.dataset['saverOffscreen'] !== 'yes' || still.tiny) return;
    const pixel = new OffscreenCanvas(1, 1);
    pixel.getContext('2d')?.drawImage(canvas, 0, 0, 1, 1);
    canvas.width = 1;
    canvas.height = 1;
    canvas.getContext('2d')?.drawImage(pixel, 0, 0);
    still.tiny = true;
  }
}
