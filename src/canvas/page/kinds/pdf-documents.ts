// The PDF files that are open, one document for all items that show the same file.

import type * as Renderer from 'pdfjs-dist';
import type { PdfIntent } from '../../../media/media-types.ts';
import { isolated } from '../../../model/isolated.ts';
import type { Asset, Size } from '../../../model/scene.ts';
import { later } from '../../../page/later.ts';
import { loadable } from '../../../page/loadable.ts';
import { call } from '../../../page/results.ts';
import { assets } from '../board/scene.ts';

export const renderer = later(() => import('../../../media/page/pdf-renderer.ts'));

/** By asset id. */
const documents = new Map<string, Promise<Renderer.PDFDocumentProxy>>();

/** Pages that may be drawn. */
const tried = new Set<string>();

/**
 * How a page has to be drawn now, each of which may show something else. It fails for one that would hold up the board for
 * ever: only what is drawn can do so, not the size of a page.
 */
export async function intentFor(assetId: string | undefined, page = 1): Promise<PdfIntent> {
  // Drawing for the screen waits for frames, which a hidden page doesn't get.
  const intent = document.hidden ? 'print' : 'display';
  const wanted = `${assetId} ${page} ${intent}`;
  if (assets.has(assetId ?? '') && !tried.has(wanted)) {
    await call(board.tryPdf(assetId!, page, intent));
    tried.add(wanted);
  }
  return intent;
}

export function getPdf(assetId: string | undefined): Promise<Renderer.PDFDocumentProxy> {
  const known = documents.get(assetId ?? '');
  if (known) return known;
  const asset = assets.get(assetId ?? '');
  if (!asset) return Promise.reject(new Error('PDF media is missing.'));
  const document = renderer().then(({ openPdf }) => openPdf(loadable(asset.url)));
  documents.set(asset.id, document);
  // The next one who asks tries again.
  document.catch(() => documents.get(asset.id) === document && documents.delete(asset.id));
  return document;
}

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
    throw new Error(`Could not read ${isolated(name)}. ${(cause as Error).message}`, { cause });
  }
}
