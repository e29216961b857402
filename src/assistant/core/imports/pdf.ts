// The text of a PDF and the links in it. No file of a stranger is read in the core: a page that nobody sees does it.

import { stat } from 'node:fs/promises';
import type { ReadUnseen } from '../../../media/core/unseen-reader.ts';
import { byteLimit } from '../../../model/byte-limit.ts';
import { demand } from '../../../model/reading.ts';
import type { PdfContent } from '../../pdf-content.ts';

const largest = 64 * 1024 * 1024;

export const pdfInspector =
  (read: ReadUnseen) =>
  async (path: string): Promise<PdfContent> => {
    const { size } = await stat(path);
    demand(size <= largest, `PDF inspection exceeds${byteLimit(largest)}; links were not silently skipped.`);
    return (await read(path, {
      page: 'pdf-reader',
      work: 'inspectProjectPdf',
      longest: 120_000,
      late: 'PDF link inspection timed out.',
      missing: 'PDF inspector did not initialize.',
    })) as PdfContent;
  };
