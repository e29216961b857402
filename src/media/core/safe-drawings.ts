// An SVG of a few lines can keep a page busy for ever: its parts name each other, and so multiply. Each is drawn once
// in a page apart before any other may see it. What passes is remembered by its content.

import { createHash } from 'node:crypto';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { Size } from '../../model/scene.ts';
import type { Host } from '../../platform/host.ts';
import { lanesOf } from '../lanes.ts';

/** In milliseconds of the processor's time. */
const most = 2000;
/** In bytes. */
const largest = 100 * 1024 * 1024;

/** Each has a processor to itself. */
const lanes = 3;

/** Without any of these, a drawing never shows anything that multiplies or takes longer than it looks. */
const risks =
  /use|pattern|mask|clip|marker|filter|image|data:|dash|opacity|blend|shadow|entity|foreign|media|@(?!font-face|keyframes)|[\\\0]|&#/i;
/** And a small one without a style sheet needn't be tried. */
const small = 64 * 1024;

/** What pages may see of a file: all as it is, a drawing that is `framed` in this size, or nothing. */
export type Sight = 'whole' | 'nothing' | Size;

/**
 * The drawing as a part of another one: there it stands still, and has the same size and light wherever it is shown. Else
 * it could show what multiplies after a while, or when somebody looks closer.
 */
export function framed(drawing: Buffer, { w, h }: Size): Buffer {
  const start = `<svg xmlns="http://www.w3.org/2000/svg" width="${w}" height="${h}" viewBox="0 0 ${w} ${h}" style="color-scheme: only light">`;
  const data = `data:image/svg+xml;base64,${drawing.toString('base64')}`;
  return Buffer.from(`${start}<image width="${w}" height="${h}" href="${data}"/></svg>`);
}

export function safeDrawings(folder: string, tryDrawing: Host['tryDrawing']): (path: string) => Promise<Sight> {
  const known = new Map<string, Promise<Sight>>();
  const inLane = lanesOf(lanes);
  const tried = (drawing: Buffer) => inLane(() => tryDrawing(drawing, 'image/svg+xml'));

  async function look(path: string): Promise<Sight> {
    const drawing = await readFile(path);
    if (drawing.length > largest) return 'nothing';
    const text = drawing.toString('latin1');
    const isPlain = !risks.test(text);
    if (isPlain && text.length <= small && !/style/i.test(text)) return 'whole';
    const mark = join(folder, createHash('sha256').update(drawing).digest('hex'));
    const [w, h] = (await readFile(mark, 'latin1').catch(() => '')).split(' ').map(Number);
    if (w && h) return isPlain ? 'whole' : { w, h };
    const { effort, ...natural } = await tried(drawing);
    if (effort > most) return 'nothing';
    // A thin line may have no height.
    const size = { w: natural.w || 1, h: natural.h || 1 };
    if (!isPlain && (await tried(framed(drawing, size))).effort > most) return 'nothing';
    await mkdir(folder, { recursive: true })
      .then(() => writeFile(mark, `${size.w} ${size.h}`))
      // It is drawn again next time.
      .catch(() => {});
    return isPlain ? 'whole' : size;
  }

  return async (path) => {
    if (extname(path).toLowerCase() !== '.svg') return 'whole';
    const { size, mtimeMs } = await stat(path);
    const key = `${path} ${size} ${mtimeMs}`;
    const answer = known.get(key) ?? look(path);
    known.set(key, answer);
    // A drive may not have answered, or the browser.
    answer.catch(() => known.delete(key));
    return answer;
  };
}
