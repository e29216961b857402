// An SVG of a few lines can keep a page busy for ever: its parts name each other, and so multiply. Each is drawn once
// in a page apart before any other may see it. What passes is remembered by its content.

import { createHash } from 'node:crypto';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { Host } from '../../platform/host.ts';
import { lanesOf } from '../lanes.ts';

/** In milliseconds of the processor's time. */
const most = 2000;
/** In bytes. */
const largest = 100 * 1024 * 1024;

/** Each has a processor to itself. */
const lanes = 3;

/** A small drawing without any of these has nothing that multiplies, or takes longer than it looks. */
const small = 64 * 1024;
const risks =
  /use|pattern|mask|clip|marker|filter|image|data:|dash|opacity|blend|animat|<set|entity|foreign|[\\\0]|&#/i;

/** Answers whether pages may be shown a file. */
export function safeDrawings(folder: string, effortOf: Host['effortOf']): (path: string) => Promise<boolean> {
  const known = new Map<string, Promise<boolean>>();
  const inLane = lanesOf(lanes);

  async function isSafe(path: string): Promise<boolean> {
    const drawing = await readFile(path);
    if (drawing.length <= small && !risks.test(drawing.toString('latin1'))) return true;
    const mark = join(folder, createHash('sha256').update(drawing).digest('hex'));
    if (await isThere(mark)) return true;
    if (drawing.length > largest || (await inLane(() => effortOf(drawing, 'image/svg+xml'))) > most) return false;
    await mkdir(folder, { recursive: true })
      .then(() => writeFile(mark, ''))
      // It is drawn again next time.
      .catch(() => {});
    return true;
  }

  return async (path) => {
    if (extname(path).toLowerCase() !== '.svg') return true;
    const { size, mtimeMs } = await stat(path);
    const key = `${path} ${size} ${mtimeMs}`;
    const answer = known.get(key) ?? isSafe(path);
    known.set(key, answer);
    // A drive may not have answered, or the browser.
    answer.catch(() => known.delete(key));
    return answer;
  };
}

const isThere = (path: string): Promise<boolean> =>
  stat(path).then(
    () => true,
    () => false,
  );
