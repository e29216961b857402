// A page of a PDF with a few lines can take all memory, or keep a processor busy for ever: it is filled with patterns, or
// its parts name each other. Each is drawn once in a page apart before the board draws it. What came out of that is
// remembered by the file's content.

import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import pLimit from 'p-limit';
import type { PdfIntent } from '../media-types.ts';
import { inTries } from './tries.ts';
import type { ReadUnseen } from './unseen-reader.ts';

/** In bytes. A poster of a square metre at 300 dpi has 560 MB of pixels. */
const memory = 1.5 * 2 ** 30;
/** In milliseconds. On a busy computer a page takes many times as long as it keeps the processor busy. */
const longest = 600_000;
/** In milliseconds of that time. Such a poster takes longer than any bomb needs to be told from a usual page. */
const efforts = [1000, 10_000, 60_000];

const refusal = 'Drawing it would use up this computer’s memory or processor.';

/** Answers a function that fails with a sentence for pages that mustn't be drawn. */
export function safePdfs(
  folder: string,
  read: ReadUnseen,
): (path: string, page: number, intent: PdfIntent) => Promise<void> {
  const marks = new Map<string, Promise<string>>();
  const known = new Map<string, Promise<boolean>>();
  const inTurn = pLimit(1);

  async function isSafe(path: string, page: number, intent: PdfIntent, mark: string): Promise<boolean> {
    const before = await readFile(mark, 'latin1').catch(() => undefined);
    if (before) return before === 'yes';
    const isDrawn = await inTries(
      inTurn,
      async (effort) => {
        const isDrawn = await read(path, {
          ...{
            page: 'pdf-trial',
            work: 'tryPdfPage',
            data: [page, intent],
            costs: { memory, effort },
            longest,
            stays: 10_000,
          },
          ...{ late: 'This computer is too busy to draw it.', missing: 'It could not be read.' },
        });
        return isDrawn !== false;
      },
      efforts,
    );
    // Without room for it, the page is tried again next time.
    await mkdir(folder, { recursive: true })
      .then(() => writeFile(mark, isDrawn ? 'yes' : 'no'))
      .catch(() => {});
    return !!isDrawn;
  }

  return async (path, page, intent) => {
    const { size, mtimeMs } = await stat(path);
    const file = `${path} ${size} ${mtimeMs}`;
    const content = marks.get(file) ?? hashOf(path);
    marks.set(file, content);
    content.catch(() => marks.delete(file));
    const mark = join(folder, `${await content}-${page}-${intent}`);
    const answer = known.get(mark) ?? isSafe(path, page, intent, mark);
    known.set(mark, answer);
    answer.catch(() => known.delete(mark));
    if (!(await answer)) throw new Error(refusal);
  };
}

async function hashOf(path: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(path), hash);
  return hash.digest('hex');
}
