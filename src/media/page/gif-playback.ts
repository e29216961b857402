// Pausing animated GIFs. Pages can't stop one, so a still of the frame that shows takes the image's place, and the image
// loses its source: nothing decodes it any more. A GIF that may not run when it comes into view isn't even loaded, but
// the core's still of it is.

import pLimit from 'p-limit';
import { unload } from '../../page/elements.ts';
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
  /** When it last began to run, and how long it had run when it stopped, in milliseconds. */
  began: number;
  stopped: number;
  /** Its last frame is on its way. */
  stops: boolean;
  /** The frame that showed last, until the image has something else to show. */
  frame?: HTMLImageElement | undefined;
};
const nothing = 0;
const animation = Number.POSITIVE_INFINITY;

const shown = ({ frame, image }: Gif): HTMLImageElement => frame ?? image;
/** A still of a late frame takes a while to make, and meanwhile others run on. */
const inLane = pLimit(3);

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
    const gif: Gif = { image, source, shows: nothing, still: 0, began: 0, stopped: 0, stops: false };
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
      const { still } = gif;
      if (!shown(gif).isConnected) this.#forget(gif);
      else if (this.#mayRun(gif)) this.#show(gif, animation);
      else if (still && gif.shows === animation) void this.#freeze(gif);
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

  #mayRun(gif: Gif): boolean {
    return !!gif.still && this.active && this.shouldAnimate(gif.image, shown(gif));
  }

  #show(gif: Gif, next: number): void {
    const { image } = gif;
    if (next === gif.shows) return;
    gif.shows = next;
    if (next === animation) gif.stopped = 0;
    if (next !== nothing) image.src = loadable(next === animation ? gif.source : stillOf(gif));
    else {
      image.removeAttribute('src');
      this.#replaceFrame(gif);
    }
  }

  #loaded(gif: Gif): void {
    gif.began = performance.now();
    this.#replaceFrame(gif);
    this.refresh();
  }

  #replaceFrame(gif: Gif): void {
    gif.frame?.replaceWith(gif.image);
    gif.frame = undefined;
  }

  #forget(gif: Gif): void {
    this.#gifs.delete(gif.image);
    unload(gif.image);
  }

  /** It runs on until there is a still of the frame that shows. */
  async #freeze(gif: Gif): Promise<void> {
    const { image } = gif;
    // While it loads there is no frame; it is asked again then.
    if (gif.stops || !image.complete || !image.naturalWidth) return;
    gif.stops = true;
    const frame = image.cloneNode() as HTMLImageElement;
    await inLane(async () => {
      gif.stopped = performance.now() - gif.began;
      frame.src = loadable(stillOf(gif));
      await frame.decode().catch(() => {});
    });
    gif.stops = false;
    if (gif.shows !== animation || !image.isConnected || this.#mayRun(gif)) return;
    frame.dataset['gifFrozen'] = 'true';
    frame.alt ||= 'Paused animated reference';
    image.removeAttribute('src');
    image.replaceWith(frame);
    gif.frame = frame;
    gif.shows = gif.still;
    this.refresh();
  }
}

/** Of the frame at which it stopped: a canvas would only ever get the first one. */
const stillOf = ({ source, still, stopped }: Gif): string =>
  `${source}?fit=${still}${stopped ? `&time=${Math.round(stopped)}` : ''}`;
