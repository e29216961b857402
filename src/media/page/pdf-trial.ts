// Draws a page of a PDF for the core, in a page that nobody sees and that may be ended.

import { largestPage, type PdfIntent } from '../media-types.ts';
import { drawPage, isTooMuch, openPdf, prepareRenderer, whole } from './pdf-renderer.ts';

const folder = '/board/vendor/';
prepareRenderer(folder).catch(() => {});

// No frame ever comes to a page that isn't seen.
window.requestAnimationFrame = (draw) => {
  queueMicrotask(() => draw(performance.now()));
  return 0;
};

async function tryPdfPage(file: string, number: number, intent: PdfIntent): Promise<boolean> {
  // What can't be read at all, the board says by itself.
  const pdf = await openPdf(file, folder).catch(() => undefined);
  let isDrawn = true;
  const page = await pdf?.getPage(Math.min(number, pdf.numPages)).catch(() => undefined);
  if (page) {
    const { canvas, task } = drawPage(page, largestPage, intent);
    await whole(task.promise).catch((error) => (isDrawn = !isTooMuch(error)));
    // Before this, the browser has only planned to draw.
    canvas.getContext('2d')!.getImageData(0, 0, 1, 1);
  }
  await pdf?.destroy();
  return isDrawn;
}

Object.assign(window, { tryPdfPage });
