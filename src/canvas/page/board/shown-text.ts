// A board of some kilobytes can unpack to millions of lines, which a page would lay out for minutes. On such a one, each
// text shows its beginning. Whoever writes in it has all of it.

import type { Annotation, Item } from '../../../model/scene.ts';
import { scene } from './scene.ts';

/** Lines of all texts on a board. Ten thousand printed pages have fewer. */
const most = 500_000;
/** In board pixels, about. */
const letter = 10;

let share: number | undefined;

/** So many signs each text may show: any could be a line. Those that are painted together ask once. */
function shareOfEach(): number {
  if (share === undefined) {
    queueMicrotask(() => (share = undefined));
    const records = [...scene.items, ...scene.annotations];
    let lines = 0;
    for (const record of records) if (lines <= most) lines += linesOf(record);
    share = lines > most ? Math.ceil(most / records.length) : Number.POSITIVE_INFINITY;
  }
  return share;
}

function linesOf(record: Item | Annotation): number {
  const { text = '' } = record;
  let lines = (text.length * letter) / (('w' in record ? record.w : record.textWidth) ?? Number.POSITIVE_INFINITY);
  for (let at = 0; lines <= most && at >= 0; lines++) at = text.indexOf('\n', at + 1);
  return lines;
}

export const shownText = (text = ''): string =>
  text.length > shareOfEach() ? `${text.slice(0, shareOfEach())}…` : text;
