// Pausing animated GIFs. Pages can't stop one, so a still of the frame that shows takes the image's place, and the image
// loses its source: nothing decodes it any more. A GIF that may not run when it comes into view isn't even loaded, but
// the core's still of it is.

import { loadable } from '../../page/loadable.ts';
import type { MediaTier } from '../resource-policy.ts';

export type GifState = {
  /** The window is in the foreground. */
  readonly active: boolean;
  readonly paused: number;
  readonly total: number;
};

type Gif = {
  readonly image: HTMLImageElement;
  readonly source: string;
  /** Nothing, a still of that size, or the animation. */
  shows: number;
  /** The size of the still that it shows while it may not run. At 0 it may not even load. */
  still: number;
  /** The frame that showed last, until the image has something else to show. */
  frame?: HTMLCanvasElement | undefined;
};
const nothing = 0;
const animation = Number.POSITIVE_INFINITY;

export class GifPlayback {
  active = true;
  /** May this GIF run now? */
  shouldAnimate: (image: HTMLImageElement, visible: HTMLElement) => boolean = () => true;

  readonly #gifs = new Map<HTMLImageElement, Gif>();
  readonly #onChange: (state: GifState) => void;

  constructor(onChange: (state: GifState) => void) {
    this.#onChange = onChange;
  }

  /** Shows a GIF in an image that is in the page by the end of the current task. */
  track(image: HTMLImageElement, source: string): void {
    const gif: Gif = { image, source, shows: nothing, still: 0 };
    image.dataset['gif'] = 'true';
    image.addEventListener('load', () => this.#loaded(gif));
    this.#gifs.set(image, gif);
    queueMicrotask(() => this.refresh());
  }

  setActive(active: boolean): void {
    this.active = active;
    this.refresh();
  }

  /** Says how large a still a GIF may show, in pixels of the longer side, or 0 to load nothing of it. */
  fit(image: HTMLImageElement, still: number): void {
    const gif = this.#gifs.get(image);
    if (gif) gif.still = still;
  }

  refresh(): void {
    let paused = 0;
    for (const gif of this.#gifs.values()) {
      const { image, still } = gif;
      const visible = gif.frame ?? image;
      if (!visible.isConnected) this.#forget(gif);
      else if (still && this.active && this.shouldAnimate(image, visible)) this.#show(gif, animation);
      else if (still && gif.shows === animation) this.#freeze(gif);
      else this.#show(gif, still);
      if (gif.shows !== nothing && gif.shows !== animation) paused++;
    }
    this.#onChange({ active: this.active, paused, total: this.#gifs.size });
  }

  /** What the page keeps of a GIF. */
  holds(image: HTMLImageElement): MediaTier {
    const shows = this.#gifs.get(image)?.shows ?? nothing;
    return shows === animation ? 'full' : shows ? 'preview' : 'none';
  }

  #show(gif: Gif, next: number): void {
    const { image, source } = gif;
    if (next === gif.shows) return;
    gif.shows = next;
    if (next !== nothing) image.src = loadable(next === animation ? source : `${source}?fit=${next}`);
    else {
      image.removeAttribute('src');
      this.#replaceFrame(gif);
    }
  }

  #loaded(gif: Gif): void {
    this.#replaceFrame(gif);
    this.refresh();
  }

  #replaceFrame(gif: Gif): void {
    gif.frame?.replaceWith(gif.image);
    gif.frame = undefined;
  }

  #forget(gif: Gif): void {
    this.#gifs.delete(gif.image);
    gif.image.removeAttribute('src');
  }

  #freeze(gif: Gif): void {
    const { image, still } = gif;
    // While it loads there is no frame; it is asked again then.
    if (!image.complete || !image.naturalWidth) return;
    const scale = Math.min(1, still / Math.max(image.naturalWidth, image.naturalHeight));
    const frame = document.createElement('canvas');
    frame.width = Math.max(1, Math.round(image.naturalWidth * scale));
    frame.height = Math.max(1, Math.round(image.naturalHeight * scale));
    const context = frame.getContext('2d');
    if (!context) return;
    context.drawImage(image, 0, 0, frame.width, frame.height);
    frame.className = image.className;
    frame.dataset['gifFrozen'] = 'true';
    frame.role = 'img';
    frame.ariaLabel = image.alt || 'Paused animated reference';
    image.replaceWith(frame);
    image.removeAttribute('src');
    gif.frame = frame;
    gif.shows = still;
  }
}
