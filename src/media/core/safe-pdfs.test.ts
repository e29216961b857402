/*
 * Checks how trials of a PDF page are repeated and remembered, with a scripted reader in place of
 * a real one. Each row lists how the reads end, the answers after two starts and the number of
 * reads. Both starts share a folder of marks.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { safePdfs } from './safe-pdfs.ts';

const folder = mkdtempSync(join(tmpdir(), 'quillfen-'));
afterAll(() => rmSync(folder, { recursive: true }));

const refused = 'Drawing it would use up this computer’s memory or processor.';

test.each([
  ['honest', [undefined], ['fine', 'fine'], 1],
  ['slow', ['effort', undefined], ['fine', 'fine'], 2],
  ['endless', ['effort', 'effort', 'effort'], [refused, refused], 3],
  ['huge', ['memory'], [refused, refused], 1],
  // Nothing was used up: another day it shows.
  ['on a busy computer', ['nothing', undefined], ['Too busy.', 'fine'], 2],
])('a page that is %s is tried until it is known, also after a restart', async (name, ends, answers, tries) => {
  const path = join(folder, `${name}.pdf`);
  // The content is the name, so each row gets a mark of its own.
  writeFileSync(path, name);
  let tried = 0;
  const read = async () => {
    // Past the end of the list this is undefined, which counts as drawn.
    const usedUp = ends[tried++];
    if (usedUp === 'nothing') throw new Error('Too busy.');
    if (usedUp) throw Object.assign(new Error('Ended.'), { usedUp });
  };
  const starts = [];
  for (let start = 0; start < 2; start++)
    starts.push(
      await safePdfs(join(folder, 'known'), read)(path, 1, 'display').then(
        () => 'fine',
        (error: Error) => error.message,
      ),
    );
  expect([starts, tried]).toEqual([answers, tries]);
});
