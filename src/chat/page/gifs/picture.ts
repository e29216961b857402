// A GIF in a message or a draft.

import { make } from '../../../page/elements.ts';
import { loadable } from '../../../page/loadable.ts';
import type { Gif } from '../../messages.ts';

/** The core fetches it: pages reach no address but our own. */
export const gifSource = (address: string): string => loadable(`vqchat://gif/${encodeURIComponent(address)}`);

/** To be called with `validGif` ones alone. */
export function gifPicture({ url, title, width, height }: Gif): HTMLElement {
  // Before its source, or it would be fetched at once.
  const image = make('img', { loading: 'lazy', alt: title, width, height, draggable: false });
  image.src = gifSource(url);
  return make('figure', { className: 'bc-gif' }, image, make('figcaption', {}, 'Powered by GIPHY'));
}
