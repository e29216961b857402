// The kinds of items that show a file.

import { kinds } from '../view/items.ts';
import { audio } from './audio.ts';
import { awaited } from './awaited.ts';
import { file } from './file.ts';
import { gif } from './gif.ts';
import { image } from './image.ts';
import { pdf } from './pdf.ts';
import { video } from './video.ts';

/**
 * Registers the kinds with the view's shared collection in the order of the list. Importing this
 * module doesn't yet do so.
 */
export function installMedia(): void {
  for (const kind of [image, gif, video, audio, pdf, file, awaited]) kinds.add(kind);
}
