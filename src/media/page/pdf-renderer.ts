// Opens PDFs. The renderer is large, so it is loaded with the first of them; files are read in the parts that a page needs.

import type * as Renderer from 'pdfjs-dist';
import { make } from '../../page/elements.ts';
import { startWorker } from '../../page/worker.ts';
import type { PdfIntent } from '../media-types.ts';

/** How much of a file is asked for at a time, in bytes. */
const part = 256 * 1024;

/** Of one picture in it. */
const mostPixels = 2 ** 28;
/** In bytes. A larger one is made smaller where it is read: no page shows more of it. */
const largestPicture = 2 ** 27;

let renderer: Promise<{ pdfjs: typeof Renderer; worker: Renderer.PDFWorker }> | undefined;

/** What its worker says of a file that holds more than pdf-limits.ts allows. */
export const tooMuch = 'too much';
let cuts = 0;

/** Fails where a part of what was drawn has been too much. */
export async function whole<Drawn>(drawing: Promise<Drawn>): Promise<Drawn> {
  const before = cuts;
  const drawn = await drawing;
  if (cuts > before) throw new Error(damaged);
  return drawn;
}

/** In pixels, of the tiles that fill a page and the sheets on which its parts lie: each is kept until the page is drawn. */
const mostPixelsKept = 2 ** 28;
/** Small ones count as so many pixels: it takes time to make them. */
const leastTile = 10_000;
/** In milliseconds. Tiles may consist of others, and all these are drawn without a pause. */
const longestPause = 5000;
let kept = 0;

function keep(pixels: number, pause = 0): void {
  kept += pixels;
  if (kept > mostPixelsKept || pause > longestPause) throw new RangeError(damaged);
}

type Sheet = { canvas: HTMLCanvasElement | null; context: CanvasRenderingContext2D | null };

/** Parts that shine through lie on a sheet for each, however many lie in each other. */
class Sheets {
  create(width: number, height: number): Sheet {
    keep(width * height);
    const canvas = make('canvas', { width, height });
    return { canvas, context: canvas.getContext('2d', { willReadFrequently: true }) };
  }

  reset({ canvas }: Sheet, width: number, height: number): void {
    Object.assign(canvas!, { width, height });
  }

  destroy(sheet: Sheet): void {
    this.reset(sheet, 0, 0);
    Object.assign(sheet, { canvas: null, context: null });
  }
}

/** The renderer itself makes as many tiles as the file says. */
function limitTiles(): void {
  const { prototype } = CanvasRenderingContext2D;
  const { createPattern } = prototype;
  let begun = 0;
  prototype.createPattern = function (image, repetition) {
    const now = performance.now();
    if (!begun) queueMicrotask(() => (begun = 0));
    begun ||= now;
    const { width, height } = image as HTMLCanvasElement;
    keep(Math.max(leastTile, width * height), now - begun);
    return createPattern.call(this, image, repetition);
  };
}

export function drawPage(page: Renderer.PDFPageProxy, size: number, intent: PdfIntent) {
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: Math.min(2, size / Math.max(width, height)) });
  return drawIn(page, viewport, intent);
}

export function drawIn(page: Renderer.PDFPageProxy, viewport: Renderer.PageViewport, intent: PdfIntent) {
  const canvas = make('canvas', { width: Math.round(viewport.width), height: Math.round(viewport.height) });
  kept = 0;
  return { canvas, task: page.render({ canvas, viewport, intent }) };
}

async function loadRenderer(vendor: (path: string) => string, isForText: boolean) {
  const pdfjs = (await import(vendor('build/pdf.min.mjs'))) as typeof Renderer;
  const port = startWorker(vendor(`build/pdf-worker.js${isForText ? '?text' : ''}`));
  limitTiles();
  port.addEventListener('message', ({ data }) => {
    if (data === tooMuch) cuts++;
  });
  return { pdfjs, worker: pdfjs.PDFWorker.create({ port, verbosity: 0 }) };
}

const vendorIn =
  (folder: string) =>
  (path: string): string =>
    new URL(folder + path, location.href).href;

/** Loads it before the first file is there. */
export function prepareRenderer(folder: string, isForText = false): NonNullable<typeof renderer> {
  renderer ??= loadRenderer(vendorIn(folder), isForText).catch((cause) => {
    renderer = undefined;
    throw new Error('A part of the page could not be loaded.', { cause });
  });
  return renderer;
}

/** `folder` is where the renderer lies, seen from the page. A page that only reads text gets by with less memory. */
export async function openPdf(url: string, folder = 'vendor/', isForText = false): Promise<Renderer.PDFDocumentProxy> {
  const vendor = vendorIn(folder);
  const { pdfjs, worker } = await prepareRenderer(folder, isForText);
  const reading = pdfjs.getDocument({
    url,
    worker,
    rangeChunkSize: part,
    disableAutoFetch: true,
    disableStream: true,
    cMapUrl: vendor('cmaps/'),
    cMapPacked: true,
    standardFontDataUrl: vendor('standard_fonts/'),
    wasmUrl: vendor('wasm/'),
    iccUrl: vendor('iccs/'),
    isEvalSupported: false,
    CanvasFactory: Sheets,
    maxImageSize: mostPixels,
    canvasMaxAreaInBytes: largestPicture,
    isImageDecoderSupported: 'ImageDecoder' in window,
    // Damaged files are told where they show.
    verbosity: 0,
  });
  return reading.promise.catch((cause: Error) => {
    throw new Error(sentences[cause.name] ?? "Its file is missing or can't be read.", { cause });
  });
}

const damaged = 'Its file is damaged.';
/** Was it stopped, since it would have taken all there is? */
export const isTooMuch = ({ message }: Error): boolean => message === damaged;
/** What the renderer's failures mean, by their names. */
const sentences: Readonly<Record<string, string>> = {
  InvalidPDFException: damaged,
  PasswordException: 'It is protected by a password.',
};
