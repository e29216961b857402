// The PDF files that are open, one document for all items that show the same file. The renderer is large, so it is
// loaded with the first of them; files are read in the parts that a page needs.

import type * as Renderer from 'pdfjs-dist';
import type { Asset, Size } from '../../../model/scene.ts';
import { loadable } from '../../../page/loadable.ts';
import { startWorker } from '../../../page/worker.ts';
import { assets } from '../board/scene.ts';

/** By asset id. */
export const pdfDocs: ReadonlyMap<string, Promise<Renderer.PDFDocumentProxy>> = new Map();
const documents = pdfDocs as Map<string, Promise<Renderer.PDFDocumentProxy>>;

/** How much of a file is asked for at a time, in bytes. */
const part = 256 * 1024;
const vendor = (path: string): string => new URL(`vendor/${path}`, location.href).href;

let renderer: Promise<{ pdfjs: typeof Renderer; worker: Renderer.PDFWorker }> | undefined;

async function loadRenderer() {
  const pdfjs = (await import(vendor('build/pdf.min.mjs'))) as typeof Renderer;
  return {
    pdfjs,
    worker: pdfjs.PDFWorker.create({ port: startWorker(vendor('build/pdf.worker.min.mjs')), verbosity: 0 }),
  };
}

export function getPdf(assetId: string | undefined): Promise<Renderer.PDFDocumentProxy> {
  const known = documents.get(assetId ?? '');
  if (known) return known;
  const asset = assets.get(assetId ?? '');
  if (!asset) return Promise.reject(new Error('PDF media is missing.'));
  const document = open(loadable(asset.url));
  documents.set(asset.id, document);
  // The next one who asks tries again.
  document.catch(() => documents.get(asset.id) === document && documents.delete(asset.id));
  return document;
}

async function open(url: string): Promise<Renderer.PDFDocumentProxy> {
  renderer ??= loadRenderer();
  const { pdfjs, worker } = await renderer;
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
    // Damaged files are told on the board.
    verbosity: 0,
  });
  return reading.promise.catch((cause: Error) => {
    throw new Error(sentences[cause.name] ?? "Its file is missing or can't be read.", { cause });
  });
}

/** What the renderer's failures mean, by their names. */
const sentences: Readonly<Record<string, string>> = {
  InvalidPDFException: 'Its file is damaged.',
  PasswordException: 'It is protected by a password.',
};

export function releasePdf(assetId: string): void {
  const document = documents.get(assetId);
  documents.delete(assetId);
  document?.then((opened) => opened.destroy()).catch(() => {});
}

/** For those that come onto the board. */
export async function pdfSize({ id, name }: Asset): Promise<Size> {
  try {
    const page = await (await getPdf(id)).getPage(1);
    const { width, height } = page.getViewport({ scale: 1 });
    return { w: width, h: height };
  } catch (cause) {
    throw new Error(`Could not read ${name}. ${(cause as Error).message}`, { cause });
  }
}
