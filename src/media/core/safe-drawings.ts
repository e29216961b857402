// An SVG of a few lines can keep a page busy for ever: its parts name each other, and so multiply. Each is drawn once
// in a page apart before any other may see it. What passes is remembered by its content.

import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { Size } from '../../model/scene.ts';
import type { Host } from '../../platform/host.ts';
import { lanesOf } from '../lanes.ts';

/** In milliseconds of the processor's time. */
const most = 2000;
/** What takes longer shows as a still: a board of many such drawings would be slow at each zoom. */
const slow = 500;
/** In bytes. */
const largest = 100 * 1024 * 1024;

/** Each has a processor to itself. */
const lanes = 3;

/** Without any of these, a drawing never shows anything that multiplies or takes longer than it looks. */
const risks =
  /use|pattern|mask|clip|marker|filter|image|data:|dash|opacity|blend|shadow|entity|foreign|media|@(?!font-face|keyframes)|[\\\0]|&#/i;
/** And a small one without a style sheet needn't be tried. */
const small = 64 * 1024;

/** What pages may see of a file: all as it is, a drawing or the still of one that is `framed` in this size, or nothing. */
export type Sight = 'whole' | 'nothing' | (Size & { readonly still?: string });

/**
 * The drawing as a part of another one: there it stands still, and has the same size and light wherever it is shown. Else
 * it could show what multiplies after a while, or when somebody looks closer.
 */
export function framed(drawing: Buffer, { w, h }: Size, type = 'image/svg+xml'): Buffer {
  const start = `<svg xmlns="http://www.w3.org/2000/svg" width="${w}" height="${h}" viewBox="0 0 ${w} ${h}" style="color-scheme: only light">`;
  const data = `data:${type};base64,${drawing.toString('base64')}`;
  return Buffer.from(`${start}<image width="${w}" height="${h}" href="${data}"/></svg>`);
}

/** The picture that pages get of a file which they may not see as it is. */
export const shownOf = async (path: string, sight: Size & { readonly still?: string }): Promise<Buffer> =>
  framed(await readFile(sight.still ?? path), sight, sight.still && 'image/png');

export function safeDrawings(folder: string, drawings: Host['drawings']): (path: string) => Promise<Sight> {
  const known = new Map<string, Promise<Sight>>();
  const inLane = lanesOf(lanes);
  const tried = (drawing: Buffer) => inLane(() => drawings.try(drawing, 'image/svg+xml'));

  async function look(path: string): Promise<Sight> {
    const drawing = await readFile(path);
    if (drawing.length > largest) return 'nothing';
    const text = drawing.toString('latin1');
    const isPlain = !risks.test(text);
    if (isPlain && text.length <= small && !/style/i.test(text)) return 'whole';
    const mark = join(folder, createHash('sha256').update(drawing).digest('hex'));
    const still = `${mark}.png`;
    const [w, h, isSlow] = (await readFile(mark, 'latin1').catch(() => '')).split(' ').map(Number);
    if (w && h && isSlow) {
      if (existsSync(still)) return { w, h, still };
    } else if (w && h) return isPlain ? 'whole' : { w, h };
    const { effort, ...natural } = await tried(drawing);
    if (effort === Number.POSITIVE_INFINITY) return 'nothing';
    // A thin line may have no height.
    const size = { w: natural.w || 1, h: natural.h || 1 };
    const inFrame = isPlain || effort > most ? 0 : (await tried(framed(drawing, size))).effort;
    const longest = Math.max(effort, inFrame);
    const picture = longest > slow && (await inLane(() => drawings.still(drawing, 'image/svg+xml')));
    if (longest > most && !picture) return 'nothing';
    const isKept = await keep(mark, size, picture || undefined);
    if (picture && isKept) return { ...size, still };
    return longest > most ? 'nothing' : isPlain ? 'whole' : size;
  }

  /** Without room for it, the drawing is tried again next time. */
  async function keep(mark: string, { w, h }: Size, picture?: Uint8Array): Promise<boolean> {
    try {
      await mkdir(folder, { recursive: true });
      if (picture) await writeFile(`${mark}.png`, picture);
      await writeFile(mark, `${w} ${h}${picture ? ' 1' : ''}`);
      return true;
    } catch {
      return false;
    }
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
