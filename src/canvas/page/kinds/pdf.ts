// A PDF on the board shows one of its pages, as sharp as the budget lets it.

import pLimit from 'p-limit';
import type { RenderTask } from 'pdfjs-dist';
import { largestPage } from '../../../media/media-types.ts';
import type { Medium } from '../../../media/page/resource-manager.ts';
import type { MediaTier, ResourcePlan } from '../../../media/resource-policy.ts';
import type { Item } from '../../../model/scene.ts';
import { make } from '../../../page/elements.ts';
import { markView } from '../board/edits.ts';
import { renderAnnotations } from '../view/drawings.ts';
import type { Face, Kind } from '../view/items.ts';
import { budget } from './budget.ts';
import { clearMediaError, showMediaError } from './media-error.ts';
import { getPdf, intentFor, releasePdf, renderer } from './pdf-documents.ts';
import { sayResting } from './resting.ts';

export const pdf: Kind = {
  fits: (item) => item.type === 'pdf',
  madeOf: (item) => item.assetId,
  make: (item, element) => new BoardPdf(item, element),
};

/** The longer side of a page among many, in pixels. */
const largestStill = 800;
/** So long the view rests before a page is drawn for another zoom, in milliseconds. */
const pause = 200;

/** Pages are drawn one after the other: side by side they would hold up every frame. */
const inTurn = pLimit(1);
/** Those whose file is open. */
const reading = new Set<BoardPdf>();

class BoardPdf implements Medium, Face {
  readonly item: Item;
  readonly #element: HTMLElement;
  readonly #previous = make('button', { type: 'button', title: 'Previous page', ariaLabel: 'Previous page' }, '‹');
  readonly #next = make('button', { type: 'button', title: 'Next page', ariaLabel: 'Next page' }, '›');
  readonly #place = make('span', {}, 'Loading PDF…');
  #surface: HTMLCanvasElement | undefined;
  #pages = 1;
  #drawing: RenderTask | undefined;
  /** Also while it waits for its turn. */
  #isDrawing = false;
  #request = 0;
  /** The longer side last asked for, in pixels; 0 while there is nothing to see. */
  #size = 0;
  /** The file needn't stay open. */
  #rests = false;

  constructor(item: Item, element: HTMLElement) {
    this.item = item;
    this.#element = element;
    element.append(make('div', { className: 'pdf-controls' }, this.#previous, this.#place, this.#next));
    // Until the file is open nobody knows how many pages there are.
    this.#previous.disabled = this.#next.disabled = true;
    this.#previous.addEventListener('click', () => this.#turn(-1));
    this.#next.addEventListener('click', () => this.#turn(1));
    budget.join(this);
  }

  get holds(): MediaTier {
    return this.#size ? 'full' : 'none';
  }

  show({ tier, still, optimizing, priority, visible, pixels }: ResourcePlan): void {
    this.#rests = tier === 'none';
    const most = priority || !optimizing ? largestPage : Math.min(largestStill, still);
    // Small letters are only sharp in the very size in which they are seen.
    const size = Math.min(most, Math.ceil(pixels * devicePixelRatio));
    if (!still) this.#letGo();
    else if (size === this.#size || (this.#rests && !visible)) this.#closeAtRest();
    else void this.renderPdf(size);
    if (!this.#surface) sayResting(this.#element, 'Loading preview…', visible ? pixels : 0);
  }

  #letGo(): void {
    if (!this.#size) return;
    this.#size = 0;
    this.#request++;
    this.#drawing?.cancel();
    this.#isDrawing = false;
    this.#showSurface();
    this.#close();
  }

  /** The page that shows stays; for another one the file is read again. */
  #closeAtRest(): void {
    if (this.#rests && !this.#isDrawing) this.#close();
  }

  #close(): void {
    if (!reading.delete(this)) return;
    const { assetId } = this.item;
    if (assetId && ![...reading].some(({ item }) => item.assetId === assetId)) releasePdf(assetId);
  }

  end(): void {
    budget.leave(this);
    this.#letGo();
  }

  /** Draws the item's page, unless another request comes before it is done. */
  async renderPdf(size = this.#size): Promise<void> {
    const isOtherZoom = size !== this.#size && !!this.#surface;
    this.#size = size;
    reading.add(this);
    this.#drawing?.cancel();
    this.#isDrawing = true;
    const request = ++this.#request;
    if (isOtherZoom) await new Promise((rest) => setTimeout(rest, pause));
    const failure = await this.#drawInTurn(() => request !== this.#request).then(
      () => undefined,
      (error: Error) => error,
    );
    if (request !== this.#request) return;
    this.#isDrawing = false;
    this.#closeAtRest();
    sayResting(this.#element);
    if (!failure) return;
    this.#place.textContent = '';
    showMediaError(this.#element, `Could not display this PDF.\n${failure.message}`);
  }

  async #drawInTurn(isLate: () => boolean): Promise<void> {
    // A stranger's file may take long to try, and holds up no other.
    await intentFor(this.item.assetId, this.item.page);
    await inTurn(async () => {
      if (!isLate()) await this.#draw(isLate);
    });
  }

  async #draw(isLate: () => boolean): Promise<void> {
    const { item } = this;
    const document = await getPdf(item.assetId);
    if (isLate()) return;
    this.#pages = document.numPages;
    item.page = this.#within(item.page);
    const page = await document.getPage(item.page);
    if (isLate()) return;
    const intent = await intentFor(item.assetId, item.page);
    const { drawPage, whole } = await renderer();
    if (isLate()) return;
    const { canvas, task } = drawPage(page, this.#size, intent);
    Object.assign(canvas, { className: 'media', role: 'img', ariaLabel: item.name });
    this.#drawing = task;
    await whole(this.#drawing.promise);
    if (isLate()) return;
    this.#showSurface(canvas);
    clearMediaError(this.#element);
    this.#showPlace();
    // Each page has drawings of its own.
    renderAnnotations();
  }

  #showSurface(canvas?: HTMLCanvasElement): void {
    const old = this.#surface;
    if (canvas) this.#element.prepend(canvas);
    this.#surface = canvas;
    old?.remove();
    // Frees its memory now, not some time later.
    if (old) old.width = old.height = 1;
  }

  #showPlace(): void {
    const { page = 1 } = this.item;
    this.#place.textContent = `${page} / ${this.#pages}`;
    this.#previous.disabled = page <= 1;
    this.#next.disabled = page >= this.#pages;
  }

  #turn(by: number): void {
    const page = this.#within((this.item.page ?? 1) + by);
    if (page === this.item.page) return;
    this.item.page = page;
    this.#showPlace();
    markView();
    if (this.#size) void this.renderPdf();
  }

  #within(page = 1): number {
    return Math.min(this.#pages, Math.max(1, page));
  }
}
