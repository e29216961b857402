// The pages of a PDF below each other. Each is drawn when it comes near the view.

import type { PDFDocumentProxy } from 'pdfjs-dist';
import { drawIn, whole } from '../../../media/page/pdf-renderer.ts';
import type { Size } from '../../../model/scene.ts';
import { make } from '../../../page/elements.ts';

/** A few bytes can claim to have a billion. */
const mostPages = 2000;
/** How long one may be drawn, in milliseconds. Meanwhile everything else on the page is slow. */
const longest = 60_000;

/** Answers the first page. */
export async function showPages(
  document: PDFDocumentProxy,
  pages: HTMLElement,
): Promise<{ first: HTMLElement; size: Size }> {
  const { width, height } = (await document.getPage(1)).getViewport({ scale: 1 });
  for (let number = 1; number <= Math.min(document.numPages, mostPages); number++) {
    const sheet = make('div', { className: 'sheet' });
    // Until it has been read, it counts as like the first.
    sheet.style.setProperty('--ratio', String(width / height));
    pages.append(sheet);
    whenNear(sheet, pages, () =>
      draw(document, number, sheet).catch(() => {
        sheet.prepend(make('p', { className: 'failure', role: 'alert' }, 'This page can’t be shown here.'));
      }),
    );
  }
  if (document.numPages > mostPages)
    pages.append(make('p', { className: 'failure' }, `The first ${mostPages} pages are shown.`));
  return { first: pages.firstElementChild as HTMLElement, size: { w: width, h: height } };
}

async function draw(document: PDFDocumentProxy, number: number, sheet: HTMLElement): Promise<void> {
  const page = await document.getPage(number);
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: Math.min(4, (sheet.clientWidth * devicePixelRatio) / width) });
  sheet.style.setProperty('--ratio', String(width / height));
  const { canvas, task } = drawIn(page, viewport, 'display');
  const late = setTimeout(() => task.cancel(), longest);
  await whole(task.promise).finally(() => clearTimeout(late));
  sheet.prepend(canvas);
}

function whenNear(element: Element, root: Element, action: () => Promise<void>): void {
  const observer = new IntersectionObserver(
    (entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      observer.disconnect();
      void action();
    },
    { root, rootMargin: '600px' },
  );
  observer.observe(element);
}
