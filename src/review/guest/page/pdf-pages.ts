// The pages of a PDF below each other. Each is drawn when it comes near the view.

import type { PDFDocumentProxy } from 'pdfjs-dist';
import type { Size } from '../../../model/scene.ts';
import { make } from '../../../page/elements.ts';

/** Answers the first page. */
export async function showPages(
  document: PDFDocumentProxy,
  pages: HTMLElement,
): Promise<{ first: HTMLElement; size: Size }> {
  const { width, height } = (await document.getPage(1)).getViewport({ scale: 1 });
  for (let number = 1; number <= document.numPages; number++) {
    const sheet = make('div', { className: 'sheet' });
    // Until it has been read, it counts as like the first.
    sheet.style.setProperty('--ratio', String(width / height));
    pages.append(sheet);
    whenNear(sheet, pages, () => draw(document, number, sheet));
  }
  return { first: pages.firstElementChild as HTMLElement, size: { w: width, h: height } };
}

async function draw(document: PDFDocumentProxy, number: number, sheet: HTMLElement): Promise<void> {
  const page = await document.getPage(number);
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: Math.min(4, (sheet.clientWidth * devicePixelRatio) / width) });
  const canvas = make('canvas', { width: Math.round(viewport.width), height: Math.round(viewport.height) });
  sheet.style.setProperty('--ratio', String(width / height));
  await page.render({ canvas, viewport }).promise;
  sheet.prepend(canvas);
}

function whenNear(element: Element, root: Element, action: () => Promise<void>): void {
  const observer = new IntersectionObserver(
    (entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      observer.disconnect();
      void action().catch(() => {});
    },
    { root, rootMargin: '600px' },
  );
  observer.observe(element);
}
