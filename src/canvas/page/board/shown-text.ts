// A board of some kilobytes can unpack to millions of lines, which a page would lay out for minutes. On such a one, each
// text shows its beginning. Whoever writes in it has all of it.

import type { Annotation, Item } from '../../../model/scene.ts';
import { scene } from './scene.ts';

/** Lines of all texts on a board. Ten thousand printed pages have fewer. */
const most = 500_000;
/** In board pixels, about. */
const letter = 10;

let isOver: boolean | undefined;

/** Has the board more lines than that? Texts that are painted together ask once. */
function hasTooMany(): boolean {
  if (isOver === undefined) {
    queueMicrotask(() => (isOver = undefined));
    let lines = 0;
    for (const records of [scene.items, scene.annotations])
      for (const record of records) if (lines <= most) lines += linesOf(record);
    isOver = lines > most;
  }
  return isOver;
}

function linesOf(record: Item | Annotation): number {
  const { text = '' } = record;
  let lines = (text.length * letter) / (('w' in record ? record.w : record.textWidth) ?? Number.POSITIVE_INFINITY);
  for (let at = 0; lines <= most && at >= 0; lines++) at = text.indexOf('\n', at + 1);
  return lines;
}

export function shownText(text = ''): string {
  // Any sign could be a line. What is no longer than its share never is too long, and most texts aren't.
  const share = Math.ceil(most / (scene.items.length + scene.annotations.length));
  return text.length > share && hasTooMany() ? `${text.slice(0, share)}…` : text;
}
