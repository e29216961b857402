// A file that is being written has a name of its own, beside the one whose place it takes in the end.

import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';

/** File systems take names of 255 bytes; what is added to them here has 46 at most. */
const room = 200;

export function unfinishedName(file: string, ending = 'tmp'): string {
  return `${join(dirname(file), unfinishedStem(file))}.${randomUUID()}.${ending}`;
}

/** What the names of all unfinished versions of a file begin with. */
export function unfinishedStem(file: string): string {
  const signs = [...basename(file)];
  while (Buffer.byteLength(signs.join('')) > room) signs.pop();
  return signs.join('');
}
