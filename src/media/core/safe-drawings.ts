// An SVG of a few lines can keep a page busy for ever: its parts name each other, and so multiply. Each is drawn once
// in a page apart before any other may see it. What passes is remembered by its content.

import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import pLimit from 'p-limit';
import type { Size } from '../../model/scene.ts';
import type { Host } from '../../platform/host.ts';
import { mayMove } from '../media-types.ts';
import { inTries } from './tries.ts';

/** In milliseconds of the processor's time. */
const most = 2000;
/** What takes longer shows as a still: a board of many such drawings would be slow at each zoom. */
const slow = 500;
/** What moves is drawn sixty times in a second. One whose picture takes longer stands still. */
const slowToMove = 8;
/** In bytes. */
const largest = 100 * 1024 * 1024;

/** Without any of these, a drawing never shows anything that multiplies or takes longer than it looks. */
const risks =
  /use|pattern|mask|clip|marker|filter|image|data:|dash|opacity|blend|shadow|entity|foreign|media|@(?!font-face|keyframes)|[\\\0]|&#/i;
/**
 * And one of so few signs that neither moves nor has words or a style sheet needn't be tried: plain areas take some
 * milliseconds for each kilobyte, wide lines and gradients up to 50. Thousands of letters in one place take seconds.
 */
const small = 32 * 1024;
const smallWithLines = 4 * 1024;
/** So many pictures of one that moves are drawn. */
const pictures = 10;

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
  const inTurn = pLimit(2);
  const type = 'image/svg+xml';
  /** Nothing for one that uses up the computer. */
  const tried = (drawing: Buffer, times?: number) =>
    inTries(inTurn, (effort) => drawings.try(drawing, type, effort, times));

  async function look(path: string): Promise<Sight> {
    const drawing = await readFile(path);
    if (drawing.length > largest) return 'nothing';
    const text = drawing.toString('latin1');
    const isPlain = !risks.test(text);
    const isMoving = isPlain && mayMove(text);
    const fewSigns = /stroke|gradient/i.test(text) ? smallWithLines : small;
    if (isPlain && text.length <= fewSigns && !isMoving && !/style|text/i.test(text)) return 'whole';

    const mark = join(folder, createHash('sha256').update(drawing).digest('hex'));
    const known = await readFile(`${mark}.json`, 'utf8')
      .then((text) => JSON.parse(text) as Sight)
      .catch(() => undefined);
    if (known && (typeof known === 'string' || !known.still || existsSync(known.still))) return known;
    const remember = async (sight: Sight): Promise<Sight> => {
      await keep(`${mark}.json`, JSON.stringify(sight));
      return sight;
    };

    const natural = await tried(drawing);
    if (!natural) return remember('nothing');
    if (natural.effort === Number.POSITIVE_INFINITY) return 'nothing';
    // A thin line may have no height.
    const size = { w: natural.w || 1, h: natural.h || 1 };
    const inFrame = isPlain || natural.effort > most ? natural : await tried(framed(drawing, size));
    const longest = Math.max(natural.effort, inFrame?.effort ?? Number.POSITIVE_INFINITY);
    if (longest > slow) {
      const picture = await inTries(inTurn, (effort) => drawings.still(drawing, type, effort));
      const still = `${mark}.png`;
      if (picture && (await keep(still, picture))) return remember({ ...size, still });
      if (longest > most) return picture ? 'nothing' : remember('nothing');
    }
    if (!isMoving) return remember(isPlain ? 'whole' : size);
    const film = await tried(drawing, pictures);
    const isQuick = film && (film.effort - natural.effort) / (pictures - 1) <= slowToMove;
    return remember(isQuick ? 'whole' : size);
  }

  /** Without room for it, the drawing is tried again next time. */
  async function keep(file: string, content: string | Uint8Array): Promise<boolean> {
    try {
      await mkdir(folder, { recursive: true });
      await writeFile(file, content);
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
