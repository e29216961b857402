// Draws a page of a PDF for the core, in a page that nobody sees and that may be ended.

import { drawPage, largestPage, openPdf, prepareRenderer } from './pdf-renderer.ts';

const folder = '/board/vendor/';
prepareRenderer(folder).catch(() => {});

async function tryPdfPage(file: string, number: number): Promise<void> {
  // What can't be read at all, the board says by itself.
  const pdf = await openPdf(file, folder).catch(() => undefined);
  const page = await pdf?.getPage(Math.min(number, pdf.numPages)).catch(() => undefined);
  if (page) {
    const { canvas, task } = drawPage(page, largestPage, 'print');
    await task.promise.catch(() => {});
    // Before this, the browser has only planned to draw.
    canvas.getContext('2d')!.getImageData(0, 0, 1, 1);
  }
  await pdf?.destroy();
}

Object.assign(window, { tryPdfPage });
